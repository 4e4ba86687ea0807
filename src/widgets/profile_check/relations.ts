/*
 * Turns what is known about a player into a list of labelled entries with an icon and a tone. The
 * friend list and the user's own id are enough for the first entries; spouse, faction, company and
 * bounty need the loaded profile. The order of the checks is the order of the list, with the
 * bounty last.
 */
import { mdiAccountGroup, mdiAccountMultiple, mdiBriefcase, mdiBullseyeArrow, mdiHeart } from "@mdi/js";
import { find, the } from "../../config/registry.ts";
import { OtherProfileKuvo } from "../../models/profile/other_profile_kuvo.ts";
import { HtmlParser } from "../../utils/html_parser.ts";

/** What another player is to the user, such as a friend or a colleague. */
export interface Relation {
  icon: string;
  tone: "green" | "brown" | "orange";
  text: string;
  /** Text shown instead when the user is about to attack the player. */
  attackWarning?: string;
}

/**
 * Other values of `gender` fall back to "partner" without a suffix, so that warning ends in "Are
 * you really that mad?".
 */
const spouseTextsByGender: Record<string, readonly [word: string, warningSuffix: string]> = {
  Male: ["husband", " at him"],
  Female: ["wife", " at her"],
};

/**
 * Returns one entry at most. The user's own faction is checked first, so it wins if it is also on
 * the friendly list.
 */
function createFactionRelationTexts(profile: OtherProfileKuvo): Relation[] {
  const { factionId, factionName, factionPosition } = profile;
  const iconAndTone = { icon: mdiAccountGroup, tone: "green" } as const;
  if (OtherProfileKuvo.isInMyFaction(profile, the("UserController").factionId)) {
    const position = factionPosition ? ` (${HtmlParser.fix(factionPosition)})` : "";
    const attackWarning = "CAUTION: this is a fellow faction member!";
    return [{ ...iconAndTone, text: `This is a fellow faction member${position}!`, attackWarning }];
  }
  const isAlliedFaction =
    factionId !== null && the("SettingsProvider").friendlyFactions.some(({ id }) => id === factionId);
  if (!isAlliedFaction) return [];
  const text = `This is an allied faction member (${HtmlParser.fix(factionName ?? "")})!`;
  return [
    { ...iconAndTone, icon: mdiAccountMultiple, text, attackWarning: "CAUTION: this is an allied faction member!" },
  ];
}

/**
 * Lists what a player is to the user, and the player's bounty. `profile` is null while it loads; what the app knows by
 * itself is listed at once.
 */
export function getRelationsAndBounty(playerId: number, profile: OtherProfileKuvo | null): Relation[] {
  const { playerId: userId, companyId } = the("UserController");
  const isUser = playerId === userId;
  const relations: Relation[] = [];
  if (profile && OtherProfileKuvo.isMySpouse(profile, userId)) {
    const [word, warningSuffix] = spouseTextsByGender[profile.gender] ?? ["partner", ""];
    relations.push({
      icon: mdiHeart,
      tone: "green",
      text: `This is your lovely ${word}!`,
      attackWarning: `CAUTION: this is your ${word}! Are you really that mad${warningSuffix}?`,
    });
  }
  if (find("FriendsProvider")?.friendList.getPlayer(playerId)) {
    const [text, caution] = ["This is a friend of yours!", "CAUTION: this is a friend of yours!"];
    relations.push({ icon: mdiAccountMultiple, tone: "green", text, attackWarning: caution });
  }
  // Has no separate warning, so this text also serves before an attack. The faction and company
  // checks below skip the user, who would match both.
  if (isUser) relations.push({ icon: mdiHeart, tone: "green", text: "This is you, you're beautiful!" });
  if (!profile) return relations;
  if (!isUser) relations.push(...createFactionRelationTexts(profile));
  // Without the null check, two players without a company would count as colleagues.
  if (!isUser && profile.companyId !== null && profile.companyId === companyId) {
    const attackWarning = "CAUTION: this is a work colleague!";
    relations.push({ icon: mdiBriefcase, tone: "brown", text: "This is a work colleague!", attackWarning });
  }
  if (profile.hasBounty && the("SettingsProvider").bountyAlertEnabled) {
    // `||` also replaces an empty text, so a bounty without details still gets a message.
    const text = HtmlParser.fix(profile.bountyText ?? "") || "This player has an active bounty!";
    relations.push({ icon: mdiBullseyeArrow, tone: "orange", text });
  }
  return relations;
}
