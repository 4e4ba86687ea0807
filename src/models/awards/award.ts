import { type JsonObject, type JsonValue, RealNumber, textOrUndefined } from "../../utils/exact_json.ts";
import { HtmlParser } from "../../utils/html_parser.ts";

/** An honor or medal of the game, with the user's progress. */
export interface Award {
  id: string;
  /** The heading under which the awards site lists this award. */
  group: string;
  name: string;
  description: string;
  category: string;
  isMedal: boolean;
  /** Progress from 0 to 1; 1 means achieved. */
  achieve: number;
  current: number;
  goal: number;
  /** Number of players who have this award. */
  circulation: number;
  rarity: string;
  /** Score for the rarity, in percent. */
  rScore: number;
  /** When the user got the award, in epoch seconds. */
  awardedTime: number;
  /** Estimated days until the user gets the award. Infinity means never, null means unknown. */
  daysLeft: number | null;
  comment: string;
  /** Why the award is highlighted: the next one to get in its group, or one that gives two or three merits. */
  highlightReason: "next" | "triple" | "double" | null;
}

/** Reads a number that the site may send as text. */
function readNumberOrNumericText(json: JsonObject, key: string): number | null {
  const value: JsonValue | undefined = json.get(key);
  if (value === undefined || value === null) return null;
  const number = value instanceof RealNumber ? value.value : Number(textOrUndefined(value) || value);
  if (!Number.isFinite(number)) throw new Error(`${json.getPathForErrors(key)}: not a number`);
  return number;
}

/** Reads an award. Returns null for types other than honors and medals; throws if the data is invalid. */
export function honorOrMedalFromJson(id: string, group: string, json: JsonObject): Award | null {
  const type = json.text("awardType", "");
  if (type !== "Honor" && type !== "Medal") return null;
  const daysLeft = readNumberOrNumericText(json, "left");
  return {
    id,
    group,
    name: HtmlParser.fix(json.text("name", "")).trim(),
    description: HtmlParser.fix(json.text("description", "")),
    category: json.text("category", ""),
    isMedal: type === "Medal",
    achieve: json.number("achieve"),
    current: readNumberOrNumericText(json, "current") ?? 0,
    goal: json.number("goal", 0),
    circulation: json.number("circulation", 0),
    rarity: json.text("rarity", ""),
    rScore: json.number("rScore", 0),
    awardedTime: json.number("awarded_time", 0),
    daysLeft: daysLeft === -1 ? Number.POSITIVE_INFINITY : daysLeft,
    comment: textOrUndefined(json.get("comment") ?? "") ?? "",
    highlightReason: json.hasValue("next")
      ? "next"
      : json.hasValue("triple")
        ? "triple"
        : json.hasValue("double")
          ? "double"
          : null,
  };
}
