/*
 * Draws one target as a swipeable card of four rows and connects its buttons to the providers.
 * What it shows comes from the target model, except the refresh state, the fair fight value and
 * the panic state, which are looked up on each render. A tap on the name starts an attack series
 * from `TargetsProvider`'s own list, so the card needs no knowledge of its neighbours. Removal is
 * handed to the owner through `onRemove`. As a MobX observer, the card renders again when
 * observable data that it has read changes.
 */
import { mdiDelete, mdiInformationOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import type { TargetModel } from "../../models/chaining/target_model.ts";
import { startAttackSeries } from "../../providers/chain/attack_series.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { CardMenuForMouse, SwipeCard } from "../../widgets/common/swipe_card.tsx";
import { FFScouterActivityBadge } from "../../widgets/ffscouter/ffscouter_activity_badge.tsx";
import { FFScouterFlightInfo } from "../../widgets/ffscouter/ffscouter_flight_info.tsx";
import { LifeOrReleaseTimeBar } from "../../widgets/player_card/life_bar.tsx";
import { AbroadOrFlyingMark } from "../../widgets/player_card/location_mark.tsx";
import { createPanicTargetToggleAction, isPanicTarget } from "../../widgets/player_card/panic_target_actions.ts";
import { CardRow, PlayerCard } from "../../widgets/player_card/player_card.tsx";
import {
  AttackPlayerButton,
  BountyMark,
  DataAge,
  FactionIconWithToast,
  LastActionAgeAndStatus,
  LastRespectGainAndFairFight,
  NoteTextButton,
  RefreshButton,
} from "../../widgets/player_card/player_card_elements.tsx";

interface Props {
  target: TargetModel;
  /** Position in the unfiltered list, e.g. "3/64". */
  positionInFullListText: string;
  /**
   * Called by the swipe action and the menu. The card doesn't touch the list itself, so the owner
   * can ask about an attached note first.
   */
  onRemove(target: TargetModel): void;
}

export const TargetCard = observer(({ target, positionInFullListText, onRemove }: Props) => {
  const targetsProvider = the("TargetsProvider");
  // A target on a card must have an ID: the refresh state, the panic state, the details page and
  // the attack series all go by it.
  const playerId = target.playerId!;
  // Without a stored name, player 7 appears as "[7]", so labels and toasts still tell who is
  // meant.
  const name = target.name ?? `[${playerId}]`;
  const { status, life, faction, hasFaction, basicicons } = target;
  // Kept per player in the provider and not in the card, so it survives the card being unmounted,
  // for instance while scrolled or filtered out.
  const refreshResult = targetsProvider.playerRefresher.getStatus(playerId);

  // One object serves both the swipe gesture and the mouse menu, which keeps the two in step. The
  // same holds for `panicAction`.
  const removeAction = { icon: mdiDelete, label: "Remove", color: "#C62828", run: () => onRemove(target) };
  const factionName = faction?.factionName ?? null;
  const panicAction = createPanicTargetToggleAction({ id: playerId, name, level: target.level, factionName });
  // `updateTarget` reports failure by a falsy result, which leads to the toast. Success needs
  // none, as the card shows the new data.
  const refreshTarget = async () => {
    if (!(await targetsProvider.updateTarget(playerId)))
      showToast({ text: `Error updating ${name}!`, color: toastPalette.red });
  };
  // The faction icon needs both `hasFaction` and the faction data, since either may be lacking.
  // The details button, the refresh button and the attack all run unawaited, because tap handlers
  // have nobody to wait for them.
  return (
    <SwipeCard name={name} startActions={[removeAction]} endActions={[panicAction]}>
      <PlayerCard name={name} refreshResult={refreshResult} isPanicTarget={isPanicTarget(playerId)}>
        <CardRow position="first">
          <AttackPlayerButton
            name={name}
            playerState={status?.state}
            onAttack={(tap) => unawaited(startAttackSeriesFrom(playerId, tap), "attack")}
          />
          <span className="pc-end pc-tight">
            <IconButton
              icon={mdiInformationOutline}
              label={`Details of ${name}`}
              onTap={() => unawaited(the("Navigation").openPage("TargetDetailsPage", { playerId }), "target")}
            />
            {hasFaction && faction && <FactionIconWithToast playerName={name} faction={faction} />}
            <span className="pc-level">Lvl {target.level}</span>
            <RefreshButton
              name={name}
              isRefreshing={refreshResult === "running"}
              onTap={() => unawaited(refreshTarget, "target")}
            />
          </span>
        </CardRow>
        <CardRow>
          <LastRespectGainAndFairFight
            respectGain={target.respectGain}
            fairFight={targetsProvider.getEffectiveFairFight(target)}
            userWonOrDefended={target.userWonOrDefended}
          />
          <LifeOrReleaseTimeBar
            currentLife={life?.current}
            maximumLife={life?.maximum}
            releaseEpochSeconds={target.hospitalSort}
          />
        </CardRow>
        <CardRow>
          <FFScouterFlightInfo playerId={playerId} status={status} />
          <AbroadOrFlyingMark status={status} />
          <LastActionAgeAndStatus lastAction={target.lastAction} />
          <FFScouterActivityBadge playerId={playerId} name={name} />
          <span className="pc-end pc-optional">
            <DataAge at={target.lastUpdated} />
          </span>
        </CardRow>
        <CardRow position="last">
          <NoteTextButton playerId={playerId} name={name} />
          <span className="pc-end">
            <BountyMark bounty={basicicons?.icon13} />
            <span className="k-t11 k-brown">{positionInFullListText}</span>
            <CardMenuForMouse name={name} actions={[removeAction, panicAction]} />
          </span>
        </CardRow>
      </PlayerCard>
    </SwipeCard>
  );
});

/** Starts an attack series with this player and all targets below in the list, including those hidden by filters. */
function startAttackSeriesFrom(playerId: number, tapKind: "chainShort" | "chainLong") {
  const { targets } = the("TargetsProvider");
  // With players 1 to 4 in the list, ID 3 is at index 2 and the series becomes 3, 4. An ID that
  // isn't in the list gives -1, which is raised to 0 below, so the series then covers the whole
  // list; `slice(-1)` would take just the last target.
  const startIndex = targets.findIndex((target) => target.playerId === playerId);
  // A missing name is passed on as an empty text here, not as the bracketed ID that the card
  // displays.
  const seriesTargets = targets
    .slice(Math.max(0, startIndex))
    .map(({ playerId, name }) => ({ playerId: playerId!, name: name ?? "" }));
  return startAttackSeries(seriesTargets, { tapKind });
}
