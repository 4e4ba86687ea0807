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
import { CountryHelper, type CountryName } from "../../models/travel/country_name.ts";
import hawaii from "./hawaii.svg";

const flagUrlByCountry: Partial<Record<CountryName, string>> = {
  ARGENTINA: argentina,
  CANADA: canada,
  CAYMAN_ISLANDS: caymanIslands,
  CHINA: china,
  HAWAII: hawaii,
  JAPAN: japan,
  MEXICO: mexico,
  SOUTH_AFRICA: southAfrica,
  SWITZERLAND: switzerland,
  UAE: uae,
  UNITED_KINGDOM: unitedKingdom,
};
const getFlagUrl = (country: string) => flagUrlByCountry[CountryHelper.fromName(country)];

interface Props {
  /** Name of the country, in any form that the game uses. */
  country: string;
  /** Diameter in px, for a round flag. */
  roundDiameter?: number;
  /** Width in px of a rectangular flag. Its height is three quarters of the width. */
  width?: number;
}

export const hasFlag = (country: string): boolean => getFlagUrl(country) !== undefined;

/** Shows a country's flag, or nothing for places without a flag. */
export function Flag({ country, roundDiameter, width = 40 }: Props) {
  const src = getFlagUrl(country);
  if (!src) return null;
  const style = roundDiameter
    ? { width: roundDiameter, height: roundDiameter, borderRadius: roundDiameter / 2, objectFit: "cover" as const }
    : { width, height: width * 0.75, borderRadius: width / 20 };
  return (
    <img
      src={src}
      alt={country}
      style={{ display: "block", flex: "none", boxShadow: "0 0 0 1px var(--line)", ...style }}
    />
  );
}
