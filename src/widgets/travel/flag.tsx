import uae from "flag-icons/flags/4x3/ae.svg";
import argentina from "flag-icons/flags/4x3/ar.svg";
import canada from "flag-icons/flags/4x3/ca.svg";
import switzerland from "flag-icons/flags/4x3/ch.svg";
import china from "flag-icons/flags/4x3/cn.svg";
import unitedKingdom from "flag-icons/flags/4x3/gb.svg";
import japan from "flag-icons/flags/4x3/jp.svg";
import caymanIslands from "flag-icons/flags/4x3/ky.svg";
import mexico from "flag-icons/flags/4x3/mx.svg";
import southAfrica from "flag-icons/flags/4x3/za.svg";
import hawaii from "./hawaii.svg";

/** By the game's own name of the country. */
const flags: Record<string, string> = {
  Argentina: argentina,
  Canada: canada,
  "Cayman Islands": caymanIslands,
  China: china,
  Hawaii: hawaii,
  Japan: japan,
  Mexico: mexico,
  "South Africa": southAfrica,
  Switzerland: switzerland,
  UAE: uae,
  "United Kingdom": unitedKingdom,
};

interface Props {
  country: string;
  /** A round one of that many pixels. */
  ball?: number;
  /** Else it is three quarters as high. */
  width?: number;
}

export const hasFlag = (country: string): boolean => Object.hasOwn(flags, country);

/** The country's flag; nothing for a place without one. */
export function Flag({ country, ball, width = 40 }: Props) {
  const src = hasFlag(country) ? flags[country] : undefined;
  if (!src) return null;
  const style = ball
    ? { width: ball, height: ball, borderRadius: ball / 2, objectFit: "cover" as const }
    : { width, height: width * 0.75, borderRadius: width / 20 };
  return (
    <img
      src={src}
      alt={country}
      style={{ display: "block", flex: "none", boxShadow: "0 0 0 1px var(--line)", ...style }}
    />
  );
}

/** The country that a flight home comes from, by the status text: "Returning to Zendra from Japan". */
export const flownFrom = (description: string): string =>
  Object.keys(flags).find((country) => description.includes(`to Zendra from ${country}`)) ?? "";
