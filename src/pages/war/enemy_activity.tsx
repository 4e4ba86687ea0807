/*
 * Shows a collapsible section with the usual online hours of each visible enemy faction and its
 * most active strong members. Opening it mounts a member list per faction, which picks the
 * strongest members once, requests their activity in parallel and then ranks them by it. Members
 * come from the war controller, and responses go through the shared activity cache. Both the
 * selection and the loaded activity live in component state, so they last until the section closes
 * or the faction disappears.
 */
import { mdiChartBar, mdiChevronDown, mdiChevronUp, mdiClockOutline, mdiFire } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import { the } from "../../config/registry.ts";
import type { FactionModel } from "../../models/faction/faction_model.ts";
import { canUseFFScouter } from "../../providers/ffscouter/ffscouter_access.ts";
import type { MemberData } from "../../providers/war/member_data.ts";
import { UserHelper } from "../../services/user_helper.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import { formatBigNumbers } from "../../utils/numbers.ts";
import { ColoredLabel, type ThemeColorName } from "../../widgets/common/badge.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { LoadingSkeleton } from "../../widgets/common/status_messages.tsx";
import { FactionActiveHours } from "../../widgets/ffscouter/faction_activity.tsx";
import { FFScouterActivityBadge } from "../../widgets/ffscouter/ffscouter_activity_badge.tsx";

/** Number of a faction's strongest members whose activity is requested. The most active of them are shown. */
const maxActivityRequestsPerFaction = 15;
/**
 * Smaller than the number of requests, so that activity decides which of the strong members
 * appear.
 */
const maxShownMembersPerFaction = 8;

/**
 * The text serves as the React key when this is rendered, so it must be unique. The color can't be
 * used for that, as red occurs twice.
 */
const activityLegend: readonly (readonly [ThemeColorName, icon: string, text: string])[] = [
  ["green", mdiChartBar, "rarely"],
  ["orange", mdiChartBar, "sometimes"],
  ["red", mdiChartBar, "usually"],
  ["red", mdiFire, "usually + strong"],
];

/** Shows at which hours enemy factions are usually online, according to FFScouter. Collapsed at first. */
export const EnemyActiveHours = observer(() => {
  // While this is false, the faction lists aren't mounted and request nothing. Closing and
  // reopening the section selects the members anew.
  const [isSectionOpen, setIsSectionOpen] = useState(false);
  const visibleFactions = the("WarController").factions.filter(({ hidden }) => !hidden);
  // Comes after the hook above, since React needs the same hooks on each render.
  if (visibleFactions.length === 0 || !canUseFFScouter()) return null;
  return (
    <section className="w-activity">
      <button
        type="button"
        className="k-tap"
        aria-expanded={isSectionOpen}
        onClick={() => setIsSectionOpen(!isSectionOpen)}
      >
        <Icon path={mdiClockOutline} />
        <span className="k-grow">Enemy activity</span>
        <Icon path={isSectionOpen ? mdiChevronUp : mdiChevronDown} />
      </button>
      {isSectionOpen && (
        <div>
          <p className="k-t12 k-quiet">Likely online right now (from their usual daily pattern)</p>
          <p className="w-legend">
            {activityLegend.map(([tone, icon, text]) => (
              <span key={text} className="k-line" style={{ gap: 4 }}>
                <ColoredLabel tone={tone}>
                  <Icon path={icon} />
                </ColoredLabel>
                {text}
              </span>
            ))}
          </p>
          {visibleFactions.map((faction) => (
            <section key={faction.ID}>
              <h3>{HtmlParser.fix(faction.name ?? "") || `Faction ${faction.ID}`}</h3>
              <FactionActiveHours factionId={faction.ID!} />
              <MostActiveStrongMembers faction={faction} />
            </section>
          ))}
          <p className="k-t11 k-quiet">Provided by FFScouter</p>
        </div>
      )}
    </section>
  );
});

/**
 * Picks the faction's members with a known score above zero, strongest first. With 20 such
 * members, the five weakest are cut off and their activity is never requested. Filtering creates a
 * new array, so sorting it doesn't reorder the controller's data. The member map is keyed by text,
 * hence the conversion of the ID.
 */
const getStrongestMembers = ({ members }: FactionModel): MemberData[] =>
  the("WarController")
    .allMemberData.filter(
      ({ member, spiedTotalOrBattleScore }) => spiedTotalOrBattleScore > 0 && members.has(String(member.memberId)),
    )
    .sort((a, b) => b.spiedTotalOrBattleScore - a.spiedTotalOrBattleScore)
    .slice(0, maxActivityRequestsPerFaction);

/** Lists the most active among a faction's strongest members. */
const MostActiveStrongMembers = observer(({ faction }: { faction: FactionModel }) => {
  const { playerActivityCache } = the("FFScouterActivityController");
  // Keeps the members selected at first, so that refreshing the roster doesn't trigger more requests.
  const [strongestMembers] = useState(() => getStrongestMembers(faction));
  // Holds the responses itself, as those in the cache expire while the section stays open.
  const [activityByMemberId, setActivityByMemberId] = useState<ReadonlyMap<number, number>>();
  useEffect(() => {
    let isMounted = true;
    const loadActivity = async ({ member: { memberId } }: MemberData) => {
      // A failed request counts as activity 0. Without this catch, one failure would reject
      // Promise.all and the loading skeleton would stay forever.
      const pattern = await playerActivityCache.fetchResponse(memberId).catch(() => null);
      return [memberId, pattern?.overallActivity ?? 0] as const;
    };
    // The state is set once, after all requests have settled, so rows don't jump around as
    // responses arrive. Without any strong members this yields an empty map, which ends the
    // loading state too.
    void Promise.all(strongestMembers.map(loadActivity)).then(
      (activities) => isMounted && setActivityByMemberId(new Map(activities)),
    );
    // Keeps responses that arrive after the section was closed from updating a component that is
    // gone.
    return () => {
      isMounted = false;
    };
  }, [playerActivityCache, strongestMembers]);
  // Undefined means still loading, while an empty map means loaded without results.
  if (!activityByMemberId) return <LoadingSkeleton rows={1} />;
  // The lookup can't miss: the map was built from this same member list, and failed requests have
  // an entry of 0.
  const getActivity = ({ member }: MemberData) => activityByMemberId.get(member.memberId)!;
  // Drops members without known activity, then ranks the rest. If 4 of 15 have activity 0, the 8
  // most active of the remaining 11 are shown. Equal activity keeps the order by strength, as
  // sorting is stable. The filter's copy also protects the array held in state from being
  // reordered.
  const mostActiveMembers = strongestMembers
    .filter((memberData) => getActivity(memberData) > 0)
    .sort((a, b) => getActivity(b) - getActivity(a))
    .slice(0, maxShownMembersPerFaction);
  // Omits the heading as well, so no empty "Most active" list appears.
  if (mostActiveMembers.length === 0) return null;
  return (
    <>
      <h4>Most active</h4>
      {mostActiveMembers.map(({ member: { memberId, name }, spiedTotalOrBattleScore, strengthAndSource }) => (
        <p key={memberId} className="k-row">
          <FFScouterActivityBadge
            playerId={memberId}
            name={name ?? undefined}
            isStronger={spiedTotalOrBattleScore > UserHelper.totalStats}
          />
          <span className="k-grow k-cut">{name ?? memberId}</span>
          <ColoredLabel tone={strengthAndSource.tone ?? "quiet"}>
            {formatBigNumbers(spiedTotalOrBattleScore)}
          </ColoredLabel>
        </p>
      ))}
    </>
  );
});
