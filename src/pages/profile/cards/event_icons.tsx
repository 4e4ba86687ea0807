/*
 * Picks an icon for an event by searching its text for known phrases. A table pairs each icon and
 * colour name with one or more phrases; the component walks it from the top and stops at the first
 * row that matches. The order of the rows is therefore part of the logic: a text with both "trade"
 * and "has given you" gets the currency icon, because that row stands above the gift card. The
 * colour name becomes a CSS variable, "green" for example `var(--green)`, so a new one needs a
 * variable of that name.
 */
import {
  mdiAlert,
  mdiBook,
  mdiBriefcase,
  mdiBug,
  mdiCash100,
  mdiCurrencyUsd,
  mdiDumbbell,
  mdiFencing,
  mdiFingerprint,
  mdiGauge,
  mdiHandcuffs,
  mdiHeartBroken,
  mdiHomeOutline,
  mdiHospitalBox,
  mdiRadioactive,
  mdiRing,
  mdiShieldSword,
  mdiStore,
  mdiSwordCross,
  mdiTargetAccount,
  mdiThoughtBubble,
  mdiTrendingDown,
  mdiTrendingUp,
  mdiUpload,
  mdiVirusOutline,
  mdiWalletGiftcard,
} from "@mdi/js";
import { Icon } from "../../../widgets/common/icon.tsx";

/** Icon, colour and phrases. The first row with a phrase that occurs in the event's text is used. */
const eventIcons: [path: string, tone: string, ...phrases: string[]][] = [
  [mdiHospitalBox, "green", "revive"],
  [
    mdiBriefcase,
    "brown",
    "the director of",
    "You have been fired from",
    // Matches the game's own typo "You application".
    "You application to join the company",
  ],
  [mdiRadioactive, "amber", "After becoming very ill, you decide to head"],
  [mdiFencing, "text", "The territorial was between", "has initiated an assault on", "successfully assaulted"],
  [mdiThoughtBubble, "text", "You are now known in the city as"],
  [mdiHandcuffs, "quiet", "jail", "arrested you"],
  [mdiCurrencyUsd, "green", "trade", "A stock dividend from", "Stock dividends from"],
  [mdiWalletGiftcard, "green", "has given you", "You were sent", "You have been credited with", "on your doorstep"],
  [mdiAlert, "red", "Get out of my education", "You must have overdosed"],
  [mdiDumbbell, "text", "purchased membership"],
  [mdiUpload, "green", "You upgraded your level"],
  [mdiBook, "brown", "The education course you were taking has"],
  [mdiRing, "amber", "your proposal, you are now engaged"],
  [mdiHeartBroken, "red", "You divorced"],
  [
    mdiCash100,
    "green",
    "won",
    "lottery",
    "check has been credited to your",
    "withdraw your check from the bank",
    "Your bank investment has ended",
    "You were given $",
  ],
  [mdiTargetAccount, "red", "attacked you", "mugged you and stole", "attacked and hospitalized"],
  [mdiFingerprint, "quiet", "You and your team", "You have been selected", "canceled the"],
  [
    mdiShieldSword,
    "text",
    "You left your faction",
    "Your application to join the faction",
    "has applied to join your faction",
  ],
  [mdiGauge, "red", "You came", "race.", "race and have received", "Your best lap was"],
  [mdiBug, "red", "Your bug report"],
  [mdiVirusOutline, "red", "You can begin programming a new virus"],
  [mdiStore, "green", "from your bazaar for"],
  [
    mdiHomeOutline,
    "orange",
    "Your period of renting the",
    "has sent an offer for you to rent",
    "extension offer on the rental",
    "finished renting",
    "started renting",
    "Your rental agreement with",
  ],
  [mdiTrendingUp, "green", "ranked up from"],
  [mdiTrendingDown, "orange", "ranked down from"],
  [mdiSwordCross, "brown", "ranked war"],
];

/** Shows the icon that matches an event's wording, or the game's logo letter. */
export function EventIcons({ text }: { text: string }) {
  // Skips path and tone and gathers the rest of the row as its phrases. The search is
  // case-sensitive and also matches inside words, so "trade" is found in "traded" but not in
  // "Trade". If no row matches, the empty array leaves `path` undefined, which selects the logo
  // letter.
  const [path, tone] = eventIcons.find(([, , ...phrases]) => phrases.some((phrase) => text.includes(phrase))) ?? [];
  return path ? <Icon path={path} color={`var(--${tone})`} /> : <GameLogoLetter />;
}

/** The game's logo letter, for events and messages from the game itself. */
export const GameLogoLetter = () => <b className="k-mark">Z</b>;
