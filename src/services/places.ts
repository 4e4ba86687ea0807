/** Where the game's status texts say that a player is. */
import { errorText, log } from "../utils/log.ts";

export type TravelDirection = "none" | "outbound" | "returning";

/** The city where everybody starts from. */
export const home = "Zendra";

/** Hospitals abroad by the word that names them: "In a Swiss hospital for 5 minutes". */
const hospitals: Record<string, string> = {
  Swiss: "Switzerland",
  Emirati: "UAE",
  British: "United Kingdom",
  Chinese: "China",
  "South African": "South Africa",
  Argentinian: "Argentina",
  Caymanian: "Cayman Islands",
  Canadian: "Canada",
  Mexican: "Mexico",
  Japanese: "Japan",
  Hawaiian: "Hawaii",
};

/** The place that a status names; the home city when it names none, "error" when it can't be read. */
export function countryCheck(description: string | null, state: string | null): string {
  try {
    const text = description!;
    if (state === "Abroad") return after(text, "In ");
    if (state === "Traveling") return text.includes(`Returning to ${home}`) ? home : after(text, " to ");
    if (state !== "Hospital") return home;
    const hospital = Object.keys(hospitals).find((word) => text.includes(`${word} hospital`));
    return hospital ? hospitals[hospital]! : home;
  } catch (error) {
    log(`Place of a status: ${errorText(error)}`);
    return "error";
  }
}

function after(text: string, mark: string): string {
  const place = text.lastIndexOf(mark);
  if (place < 0) throw new Error(`"${text}" has no "${mark}"`);
  return text.slice(place + mark.length);
}

/** Why nobody can attack them any more; undefined: they can be attacked. */
export const lostTo = (state: string | null | undefined) =>
  state?.includes("Federal") ? "in federal jail" : state?.includes("Fallen") ? "fallen" : undefined;

export function getTravelDirection(description: string | null | undefined): TravelDirection {
  if (description?.includes("Returning ")) return "returning";
  return description?.includes("Traveling ") ? "outbound" : "none";
}

export const isAtLocation = (description: string | null | undefined): boolean => description?.includes("In ") ?? false;

export const isTraveling = (state: unknown): boolean => state === "Traveling";
