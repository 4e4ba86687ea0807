/*
 * Shows one enemy member as a card that can be swiped, with buttons to attack, refresh, share,
 * hide, pin and set reminders. The member's data arrives as a prop, while refresh state, reminders
 * and the visible roster come from the war controller, which also carries out the changes.
 * Functions below the component build the card actions, the list of targets for an attack series
 * and the profile data for the stats line. Work that takes time is started without waiting, and a
 * refresh reports its result in a toast.
 */
import { mdiEyeOffOutline, mdiInformationOutline, mdiPin, mdiPinOff, mdiShareVariant } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import type { Member } from "../../models/faction/faction_model.ts";
import { startAttackSeries } from "../../providers/chain/attack_series.ts";
import { showDialog } from "../../providers/navigation.ts";
import { getExactOrEstimatedFairFight, getPlayerStrength } from "../../providers/strength/strength.ts";
import { compareTraining, type ProfileSummary } from "../../providers/strength/training.ts";
import { getHospitalOrJailEndSeconds } from "../../providers/war/release_reminders.ts";
import { UserHelper } from "../../services/user_helper.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { type CardAction, CardMenuForMouse, SwipeCard } from "../../widgets/common/swipe_card.tsx";
import { FFScouterActivityBadge } from "../../widgets/ffscouter/ffscouter_activity_badge.tsx";
import { FFScouterFlightInfo } from "../../widgets/ffscouter/ffscouter_flight_info.tsx";
import { ReminderButton } from "../../widgets/notifications/reminder_button.tsx";
import { LifeOrReleaseTimeBar } from "../../widgets/player_card/life_bar.tsx";
import { AbroadOrFlyingMark } from "../../widgets/player_card/location_mark.tsx";
import { createPanicTargetToggleAction, isPanicTarget } from "../../widgets/player_card/panic_target_actions.ts";
import { CardRow, PlayerCard } from "../../widgets/player_card/player_card.tsx";
import {
  AttackPlayerButton,
  BountyMark,
  DataAge,
  FactionNameWithToast,
  LastActionAgeAndStatus,
  LastRespectGainAndFairFight,
  NoteTextButton,
  RefreshButton,
} from "../../widgets/player_card/player_card_elements.tsx";
import { ProfileCheckAddButton } from "../../widgets/player_lists/profile_check_add_button.tsx";
import { StatsLine } from "../../widgets/stats/stats_line.tsx";

interface Props {
  member: Member;
  /** Position in the visible list, e.g. "3/64". */
  listPositionText: string;
  /** Whether the card shows the faction's name, since the list contains several factions. */
  showsFaction: boolean;
}

/** Card of an enemy member: status, strength, last attack and notes. */
export const WarCard = observer(({ member, listPositionText, showsFaction }: Props) => {
  const warController = the("WarController");
  const { memberId: playerId, status, level, factionName, pinned, bounty, respectGain } = member;
  // Members without a name are shown by ID, e.g. "[11]", so that labels and toasts are never
  // blank.
  const name = member.name ?? `[${playerId}]`;
  const refreshResult = warController.playerRefresher.getStatus(playerId);
  // Carries the name as stored, possibly missing, instead of the display fallback, so the strength
  // lookups don't get "[11]" as if it were a real name.
  const knownPlayer = { playerId, playerName: member.name };
  const leaderRole = getLeadershipRole(member);

  // Both lists are used twice: as swipe actions, and joined together in the menu for mouse users,
  // who therefore get the same choices.
  const startActions = [createHideAction(playerId, name), createPinToggleAction(playerId, pinned)];
  const endActions = [createPanicTargetToggleAction({ id: playerId, name, level, factionName })];
  // The updater reports failure through its result, which selects the text and color. The toast's
  // subject contains the player ID, so refreshes of different members have different subjects.
  const refreshMember = async () => {
    const isMemberUpdated = await warController.memberUpdater.updateMember(playerId);
    const [text, color] = isMemberUpdated
      ? [`Updated ${name}!`, toastPalette.green]
      : [`Error updating ${name}!`, toastPalette.orange];
    showToast({ text, color, subject: `refresh of ${playerId}` });
  };
  // The faction name also appears in a list with a single faction if the member is a leader or
  // co-leader, because the role is shown with it. A current life of -1 stands for unknown and is
  // passed on as null, so the bar doesn't treat it as a number. The activity badge is told whether
  // the member's total stats exceed the user's.
  return (
    <SwipeCard name={name} startActions={startActions} endActions={endActions}>
      <PlayerCard name={name} refreshResult={refreshResult} isPinned={pinned} isPanicTarget={isPanicTarget(playerId)}>
        <CardRow position="first">
          <AttackPlayerButton
            name={name}
            playerState={status.state}
            onAttack={(tap) => unawaited(startAttackSeriesFrom(playerId, name, tap), "attack")}
          />
          {(showsFaction || leaderRole) && (
            <FactionNameWithToast
              playerName={name}
              factionName={factionName}
              position={member.position}
              leaderRole={leaderRole}
            />
          )}
          <span className="pc-end pc-tight">
            <IconButton
              icon={mdiInformationOutline}
              label={`Details of ${name}`}
              onTap={() => unawaited(the("Navigation").openPage("MemberDetailsPage", { playerId }), "member")}
            />
            <span className="pc-level">L{level}</span>
            <ProfileCheckAddButton isOnPlayerCard playerId={playerId} playerName={name} />
            <RefreshButton
              name={name}
              isRefreshing={refreshResult === "running"}
              onTap={() => unawaited(refreshMember, "member")}
            />
          </span>
        </CardRow>
        <CardRow>
          <LastRespectGainAndFairFight
            respectGain={respectGain}
            fairFight={getExactOrEstimatedFairFight(playerId, member.fairFight)}
            userWonOrDefended={member.userWonOrDefended}
          />
          <LifeOrReleaseTimeBar
            currentLife={member.lifeCurrent === -1 ? null : member.lifeCurrent}
            maximumLife={member.lifeMaximum}
            releaseEpochSeconds={getHospitalOrJailEndSeconds(member)}
            isJailed={status.state === "Jail"}
            isAbroad={status.state === "Traveling" || status.state === "Abroad"}
            isOnlyStatusKnown={!member.overrideEasyLife}
            releaseReminderButton={
              <ReminderButton
                reminders={warController.memberReleaseReminders}
                eventId={playerId}
                eventName={`release of ${name}`}
              />
            }
          />
        </CardRow>
        <CardRow>
          <StatsLine player={knownPlayer} profileSummary={getMemberProfileSummary(member)} />
          <span className="pc-end">
            <FFScouterFlightInfo playerId={playerId} status={status} />
            <AbroadOrFlyingMark status={status} />
          </span>
          <span className="pc-end pc-news">
            <span>
              <LastActionAgeAndStatus isBrief lastAction={member.lastAction} />
            </span>
            <span>
              <FFScouterActivityBadge
                playerId={playerId}
                name={name}
                isStronger={getPlayerStrength(knownPlayer).totalStats > UserHelper.totalStats}
              />
            </span>
            <DataAge isBrief at={member.lastUpdated} />
          </span>
        </CardRow>
        <CardRow position="last">
          <NoteTextButton playerId={playerId} name={name} />
          <span className="pc-end">
            <BountyMark bounty={bounty} />
            <IconButton
              isSmall
              icon={mdiShareVariant}
              label={`Share ${name}`}
              onTap={() =>
                showDialog("ShareAttackDialog", {
                  targetId: playerId,
                  targetName: name,
                  estimate: member.statsEstimated,
                })
              }
            />
            <span className="k-t11 k-brown">{listPositionText}</span>
            <CardMenuForMouse name={name} actions={[...startActions, ...endActions]} />
          </span>
        </CardRow>
      </PlayerCard>
    </SwipeCard>
  );
});

/**
 * Compares the member's ID with the faction's leader and co-leader IDs stored on the same record.
 * Returns undefined for everyone else, which hides the role. The leader is checked first and wins
 * if both IDs match.
 */
function getLeadershipRole({ memberId, factionLeader, factionColeader }: Member) {
  if (memberId === factionLeader) return "leader";
  return memberId === factionColeader ? "coLeader" : undefined;
}

/**
 * Hides the member at once, without asking, and offers to undo it in a toast for 5 seconds. The
 * undo calls the same function with false and needs just the ID, so it doesn't depend on the card
 * still being shown.
 */
function createHideAction(playerId: number, name: string): CardAction {
  const { hideMember } = the("WarController");
  const hideTappedMember = () => {
    hideMember(playerId, true);
    const showMemberAgain = () => hideMember(playerId, false);
    showToast({ text: `${name} is hidden`, seconds: 5, action: { text: "Undo", run: showMemberAgain } });
  };
  return { icon: mdiEyeOffOutline, label: "Hide", color: "#616161", run: hideTappedMember };
}

/**
 * The new state is the opposite of the one passed in at render time, so icon, label and effect
 * always agree with each other. The card has to render again after a change for the next tap to
 * reverse it.
 */
function createPinToggleAction(playerId: number, isPinned: boolean): CardAction {
  const togglePin = () => the("WarController").pinMember(playerId, !isPinned);
  return { icon: isPinned ? mdiPinOff : mdiPin, label: isPinned ? "Unpin" : "Pin", color: "#2E7D32", run: togglePin };
}

/** Starts an attack series with this player and all visible members below in the roster. */
function startAttackSeriesFrom(playerId: number, name: string, tapKind: "chainShort" | "chainLong") {
  // Uses the filtered roster in its current order, so the series follows the order that the roster
  // has at the moment of the tap. Missing names become empty strings here.
  const visiblePlayers = the("WarController").filteredMembers.map(({ member }) => ({
    playerId: member.memberId,
    name: member.name ?? "",
  }));
  // Gives -1 if the player is no longer in the filtered roster. That case needs its own branch,
  // since slice(-1) would start the series with the last player of the roster instead of the
  // tapped one.
  const startIndex = visiblePlayers.findIndex((player) => player.playerId === playerId);
  // The tapped player comes first and the ones above are left out: index 2 in a roster of 5 gives
  // a series of 3. Otherwise the series has just the tapped player.
  return startAttackSeries(startIndex === -1 ? [{ playerId, name }] : visiblePlayers.slice(startIndex), {
    tapKind,
    warMembers: true,
  });
}

/** Returns the profile data that a member's card shows, from the data of the faction, without another request. */
function getMemberProfileSummary(member: Member): ProfileSummary {
  const { factionName, lastAction, statsEstimated: estimate, statsComparisonSuccess: hasItemCounts } = member;
  // The member's side of the training comparison. The award count is null because no such count is
  // taken from the member record.
  const memberUses = {
    xanax: member.memberXanax,
    refills: member.memberRefill,
    statEnhancers: member.memberEnhancement,
    energyDrinks: member.memberCans,
    ecstasy: member.memberEcstasy,
    lsd: member.memberLsd,
    totalAwardCount: null,
  };
  // The user's side starts as a copy of the member's numbers and replaces the four counts that are
  // read from the user's own fields. Ecstasy, LSD and the award count are therefore equal on both
  // sides.
  const userUses = {
    ...memberUses,
    xanax: member.myXanax,
    refills: member.myRefill,
    statEnhancers: member.myEnhancement,
    energyDrinks: member.myCans,
  };
  // Without a successful comparison of item counts the result is null, so that counts which
  // weren't retrieved aren't presented as a real difference. A missing last action becomes an
  // empty string.
  return {
    factionName: HtmlParser.fix(factionName),
    lastActionRelative: lastAction.relative ?? "",
    estimate,
    trainingComparison: hasItemCounts ? compareTraining(memberUses, userUses) : null,
  };
}
