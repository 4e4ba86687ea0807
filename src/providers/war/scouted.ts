import { find } from "../../config/registry.ts";
import type { Member } from "../../models/faction/faction_model.ts";
import { countryCheck, home } from "../../services/places.ts";
import { TravelTimes } from "../../services/travel/travel_times.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import type { PlayerNote } from "../notes/player_note.ts";
import type { Spy } from "../spies/spy.ts";
import { type Beholder, estimateValue, fairFightOf, type Strength, strengthOf } from "../strength/strength.ts";
import { compareUses, type PublicFigures } from "../strength/training.ts";

/** A member with all that orders, filters and score look at. It is put together once a change, not once a comparison. */
export interface Scouted {
  member: Member;
  strength: Strength;
  /** All battle stats together, as seen or scored; 0: neither. One that was seen alone says nothing of the others. */
  total: number;
  /** The app's own estimate, or else the score for those who prefer it; 0: neither. */
  estimated: number;
  spy: Spy | undefined;
  /** -1: unknown. */
  fairFight: number;
  note: PlayerNote | undefined;
  place: string;
}

export function scout(member: Member, by: Beholder): Scouted {
  const { memberId: playerId, name: playerName, statsEstimated: estimate, status } = member;
  const strength = strengthOf({ playerId, playerName, estimate }, by);
  const score = (by.prefersScores && find("FFScouterCacheController")?.get(playerId)?.estimate) || 0;
  const spy = find("SpiesController")?.find(String(playerId), playerName ?? undefined);
  const isSeen = strength.from === "spy" && (!strength.isPartial || spy!.total.value > 0);
  return {
    member,
    strength,
    total: isSeen ? strength.value : score,
    estimated: estimateValue(estimate) || score,
    spy,
    fairFight: fairFightOf(playerId, member.fairFight, by),
    note: find("PlayerNotesController")?.getNoteForPlayer(String(playerId)),
    place: countryCheck(status.description, status.state),
  };
}

/** Seconds until they leave; 0: not in hospital. */
export const hospitalSeconds = ({ status: { state, until } }: Member, now: number): number =>
  state === "Hospital" ? Math.max(0, (until ?? 0) - now) : 0;

/** Longer than any flight: nobody knows where they are. */
const unknownMinutes = 9999;

export const tripMinutes = ({ place }: Scouted): number =>
  place === home ? 0 : TravelTimes.travelTimeMinutesOneWay("standard", { countryName: place }) || unknownMinutes;

/** What their card can say of them without asking the game. */
export function memberFigures(member: Member): PublicFigures {
  const { factionName, lastAction, statsEstimated: estimate, statsComparisonSuccess: hasCounts } = member;
  const theirs = {
    xanax: member.memberXanax,
    refills: member.memberRefill,
    enhancers: member.memberEnhancement,
    cans: member.memberCans,
    ecstasy: member.memberEcstasy,
    lsd: member.memberLsd,
    awards: null,
  };
  const own = {
    ...theirs,
    xanax: member.myXanax,
    refills: member.myRefill,
    enhancers: member.myEnhancement,
    cans: member.myCans,
  };
  return {
    factionName: HtmlParser.fix(factionName),
    lastAction: lastAction.relative ?? "",
    estimate,
    training: hasCounts ? compareUses(theirs, own) : null,
  };
}
