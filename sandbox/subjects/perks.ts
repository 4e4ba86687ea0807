/*
 * Builds the perk lists of a player for version 1 of the API, as texts sorted by where each perk
 * comes from.
 */
import { requireOwnPlayer } from "../api_call.ts";
import type { Subject } from "../subject.ts";
import { escapeHtml } from "../texts.ts";
import { getPlayerCompany } from "./companies.ts";
import { getHomePropertyKind, propertyKinds } from "./housing.ts";
import { getStockPerks } from "./stocks.ts";

export const perksSubject: Subject = {
  v1Selections: {
    user: {
      // Employment switches two lists at once: with a company `job_perks` is empty and
      // `company_perks` has a line, otherwise it is the reverse. Earlier courses give 1% battle
      // stats apiece up to 20%, so 7 courses give 7% and 35 give 20%.
      perks(call) {
        const player = requireOwnPlayer(call);
        const company = getPlayerCompany(player);
        return {
          job_perks: company ? [] : [`+ 5% ${player.job} pay`],
          property_perks: [`+ ${propertyKinds[getHomePropertyKind(call.world, player)]![1]} maximum happiness`],
          stock_perks: getStockPerks(player),
          merit_perks: ["+ 3% crime experience"],
          education_perks: player.earlierCourseIds.length
            ? [`+ ${Math.min(20, player.earlierCourseIds.length)}% battle stats`, "+ 1% gym gains"]
            : [],
          enhancer_perks: [],
          company_perks: company ? [`+ Free lunch (${escapeHtml(company.kind)})`] : [],
          faction_perks: player.faction
            ? ["+ 8% strength gym gains", "+ 5% speed gym gains", "+ 10% maximum life"]
            : [],
          book_perks: [],
        };
      },
    },
  },
};
