/** Reads a player's location from the game's status texts. */
import { errorText, log } from "../utils/log.ts";

export type TravelDirection = "none" | "outbound" | "returning";

/** The city where all players live. */
export const homeCity = "Zendra";

/** Countries by the adjective that the game uses for their hospitals: "In a Swiss hospital for 5 minutes". */
const countriesByHospitalAdjective: Record<string, string> = {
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

/**
 * Returns the country where a player is or to which they are flying, "Zendra" for home, or "error" if the status can't
 * be read.
 */
export function countryCheck(description: string | null, state: string | null): string {
  try {
    const statusText = description!;
    if (state === "Abroad") return getTextAfterLast(statusText, "In ");
    if (state === "Traveling")
      return statusText.includes(`Returning to ${homeCity}`) ? homeCity : getTextAfterLast(statusText, " to ");
    if (state !== "Hospital") return homeCity;
    const hospitalAdjective = Object.keys(countriesByHospitalAdjective).find((word) =>
      statusText.includes(`${word} hospital`),
    );
    return hospitalAdjective ? countriesByHospitalAdjective[hospitalAdjective]! : homeCity;
  } catch (error) {
    log(`Place of a status: ${errorText(error)}`);
    return "error";
  }
}

function getTextAfterLast(text: string, precedingText: string): string {
  const index = text.lastIndexOf(precedingText);
  if (index < 0) throw new Error(`"${text}" has no "${precedingText}"`);
  return text.slice(index + precedingText.length);
}

/** Returns why nobody can attack a player any more ("in federal jail" or "fallen"), or undefined if that isn't so. */
export const getNeverAttackableReason = (state: string | null | undefined) =>
  state?.includes("Federal") ? "in federal jail" : state?.includes("Fallen") ? "fallen" : undefined;

export function getTravelDirection(description: string | null | undefined): TravelDirection {
  if (description?.includes("Returning ")) return "returning";
  return description?.includes("Traveling ") ? "outbound" : "none";
}

/** Whether a status text names a place, e.g. "In Japan" or "In hospital for 5 mins". */
export const isAtLocation = (description: string | null | undefined): boolean => description?.includes("In ") ?? false;

export const isTraveling = (state: unknown): boolean => state === "Traveling";
