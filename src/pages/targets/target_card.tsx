import { mdiAlphaPCircleOutline, mdiBullseyeArrow, mdiDelete, mdiInformationOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { hasPage } from "../../config/pages.ts";
import { the } from "../../config/registry.ts";
import type { TargetModel } from "../../models/chaining/target_model.ts";
import { attackInTurn } from "../../providers/chain/attack_series.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { FFScouterActivityBadge } from "../../widgets/ffscouter/ffscouter_activity_badge.tsx";
import { FFScouterFlightInfo } from "../../widgets/ffscouter/ffscouter_flight_info.tsx";
import { LifeBar } from "../../widgets/player_card/life_bar.tsx";
import {
  AttackName,
  FactionMark,
  LastActionMark,
  NoteLine,
  ReadingAge,
  RefreshButton,
  RespectLine,
} from "../../widgets/player_card/marks.tsx";
import { PlaceMark } from "../../widgets/player_card/place_mark.tsx";
import { CardRow, PlayerCard } from "../../widgets/player_card/player_card.tsx";
import { type CardAction, CardMenu, SwipeCard } from "../../widgets/player_card/swipe_card.tsx";

const mostPanicTargets = 10;

interface Props {
  target: TargetModel;
  /** In the whole list, whatever the filters show: "3/64". */
  place: string;
  onRemove(target: TargetModel): void;
}

export const TargetCard = observer(({ target, place, onRemove }: Props) => {
  const targets = the("TargetsProvider");
  const playerId = target.playerId!;
  const name = target.name ?? `[${playerId}]`;
  const { status, life, faction, hasFaction, basicicons } = target;
  const isPanic = the("ChainStatusController").panicTargets.some(({ id }) => id === playerId);
  const mark = targets.refresh.markOf(playerId);
  const bounty = basicicons?.icon13;

  const remove = { path: mdiDelete, label: "Remove", color: "#C62828", run: () => onRemove(target) };
  const panic: CardAction = {
    path: mdiAlphaPCircleOutline,
    label: isPanic ? "PANIC TARGET" : "Add to panic!",
    color: "#1565C0",
    run: () => (isPanic ? endPanic(target) : addToPanic(target)),
  };
  const actions = hasPage("WebViewPanic") ? [remove, panic] : [remove];
  const refresh = async () => {
    if (!(await targets.updateTarget(playerId))) showToast({ text: `Error updating ${name}!`, color: toastColors.red });
  };
  return (
    <SwipeCard start={remove} end={actions[1]}>
      <PlayerCard name={name} mark={mark} isPanic={isPanic}>
        <CardRow place="first">
          <AttackName
            name={name}
            state={status?.state}
            onAttack={(tap) => unawaited(attackFrom(playerId, tap), "attack")}
          />
          <span className="pc-end pc-tight">
            <IconButton
              path={mdiInformationOutline}
              label={`Details of ${name}`}
              onTap={() => unawaited(the("Navigation").open("TargetDetailsPage", { playerId }), "target")}
            />
            {hasFaction && faction && <FactionMark name={name} faction={faction} />}
            <span className="pc-level">Lvl {target.level}</span>
            <RefreshButton name={name} isRunning={mark === "running"} onTap={() => unawaited(refresh, "target")} />
          </span>
        </CardRow>
        <CardRow>
          <RespectLine
            respectGain={target.respectGain}
            fairFight={targets.getEffectiveFairFight(target)}
            userWonOrDefended={target.userWonOrDefended}
          />
          <LifeBar current={life?.current} maximum={life?.maximum} release={target.hospitalSort} />
        </CardRow>
        <CardRow>
          <FFScouterFlightInfo playerId={playerId} isTraveling={status?.state === "Traveling"} />
          <PlaceMark status={status} />
          <LastActionMark lastAction={target.lastAction} />
          <FFScouterActivityBadge playerId={playerId} name={name} />
          <span className="pc-end">
            <ReadingAge at={target.lastUpdated} />
          </span>
        </CardRow>
        <CardRow place="last">
          <NoteLine playerId={playerId} name={name} />
          <span className="pc-end">
            {bounty && (
              <IconButton
                small
                path={mdiBullseyeArrow}
                label={bounty}
                className="k-orange"
                onTap={() => showToast({ text: bounty, color: toastColors.blue })}
              />
            )}
            <span className="k-t11 k-brown">{place}</span>
            <CardMenu name={name} actions={actions} />
          </span>
        </CardRow>
      </PlayerCard>
    </SwipeCard>
  );
});

/** Whoever follows in the list is next, also those whom the filters hide. */
function attackFrom(playerId: number, tap: "chainShort" | "chainLong") {
  const { targets } = the("TargetsProvider");
  const first = targets.findIndex((target) => target.playerId === playerId);
  const series = targets
    .slice(Math.max(0, first))
    .map(({ playerId, name }) => ({ playerId: playerId!, name: name ?? "" }));
  return attackInTurn(series, { tap });
}

function addToPanic({ playerId, name, level, faction }: TargetModel) {
  const chain = the("ChainStatusController");
  if (chain.panicTargets.length >= mostPanicTargets) {
    const text = `There are already ${mostPanicTargets} targets in the Panic Mode list, remove some!`;
    showToast({ text, color: toastColors.orange, seconds: 5 });
    return;
  }
  chain.addPanicTarget({ name, id: playerId, level, factionName: faction?.factionName ?? null });
  showToast({ text: `Added ${name} as a Panic Mode target!`, color: toastColors.green, seconds: 5 });
}

function endPanic({ playerId, name }: TargetModel) {
  the("ChainStatusController").removePanicTargetById(playerId);
  showToast({ text: `Removed ${name} as a Panic Mode target!`, color: toastColors.green, seconds: 5 });
}
