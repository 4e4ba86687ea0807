import { asText, type JsonObject, type JsonValue, Real } from "../../utils/exact_json.ts";
import { HtmlParser } from "../../utils/html_parser.ts";

/** One honor or medal, and how far the player is. */
export interface Award {
  id: string;
  /** What it stands under at the site. */
  group: string;
  name: string;
  description: string;
  category: string;
  isMedal: boolean;
  /** 0 to 1: achieved. */
  achieve: number;
  current: number;
  goal: number;
  /** How many players have it. */
  circulation: number;
  rarity: string;
  rScore: number;
  /** Unix seconds. */
  awardedTime: number;
  /** Infinity: there is no end; null: nobody says. */
  daysLeft: number | null;
  comment: string;
  merit: "next" | "triple" | "double" | null;
}

/** The site writes some numbers as texts. */
function numberIn(json: JsonObject, key: string): number | null {
  const value: JsonValue | undefined = json.get(key);
  if (value === undefined || value === null) return null;
  const number = value instanceof Real ? value.value : Number(asText(value) || value);
  if (!Number.isFinite(number)) throw new Error(`${json.path(key)}: not a number`);
  return number;
}

/** Null: it is of a kind that nobody shows. Throws when it can't be read. */
export function awardFromJson(id: string, group: string, json: JsonObject): Award | null {
  const type = json.text("awardType", "");
  if (type !== "Honor" && type !== "Medal") return null;
  const left = numberIn(json, "left");
  return {
    id,
    group,
    name: HtmlParser.fix(json.text("name", "")).trim(),
    description: HtmlParser.fix(json.text("description", "")),
    category: json.text("category", ""),
    isMedal: type === "Medal",
    achieve: json.number("achieve"),
    current: numberIn(json, "current") ?? 0,
    goal: json.number("goal", 0),
    circulation: json.number("circulation", 0),
    rarity: json.text("rarity", ""),
    rScore: json.number("rScore", 0),
    awardedTime: json.number("awarded_time", 0),
    daysLeft: left === -1 ? Number.POSITIVE_INFINITY : left,
    comment: asText(json.get("comment") ?? "") ?? "",
    merit: json.has("next") ? "next" : json.has("triple") ? "triple" : json.has("double") ? "double" : null,
  };
}
