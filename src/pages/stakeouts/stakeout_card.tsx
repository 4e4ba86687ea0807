/*
 * Draws one watched player as a card that can be swiped and expanded. The header shows the name, a
 * recent status and an icon for each enabled condition; the expanded part has a switch for each
 * known condition and, where there is one, its limit. Changes go to StakeoutsController, not into
 * the stakeout directly, and the cards are observers so that they follow the stored data. Whether
 * a card is open is decided by the parent.
 */
import { mdiCctv, mdiDelete } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { the } from "../../config/registry.ts";
import type { Stakeout } from "../../models/stakeouts/stakeout.ts";
import { getEnabledKinds, type StakeoutKind, stakeoutKinds } from "../../providers/stakeouts/stakeout_kinds.ts";
import { openLink } from "../../services/open_link.ts";
import { clock } from "../../utils/clock.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ExpandableCard } from "../../widgets/common/expandable_card.tsx";
import { SwitchRow } from "../../widgets/common/form.tsx";
import { GameLinkButton } from "../../widgets/common/game_link_button.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { CardMenuForMouse, SwipeCard } from "../../widgets/common/swipe_card.tsx";
import { useClockValue } from "../../widgets/common/use_clock_value.ts";
import { removePlayerWithUndo } from "../../widgets/kept_players/remove_player.ts";
import { AbroadOrFlyingMark } from "../../widgets/player_card/location_mark.tsx";
import { CardRow } from "../../widgets/player_card/player_card.tsx";
import { LastActionAgeAndStatus, NoteTextButton } from "../../widgets/player_card/player_card_elements.tsx";
import { conditionAppearances } from "./condition_appearances.ts";
import { ConditionLimitDialog } from "./limit_dialog.tsx";

/** An older status is hidden, and the card says "no recent update". */
const maxShownStatusAgeMs = 600_000;

/**
 * The card holds no open state of its own: it shows isOpen and reports a tap through onToggleOpen.
 */
interface Props {
  stakeout: Stakeout;
  isOpen: boolean;
  onToggleOpen(): void;
}

/** Card of a watched player, with the conditions that trigger an alert. */
export const StakeoutCard = observer(({ stakeout, isOpen, onToggleOpen }: Props) => {
  const { stakeoutList } = the("StakeoutsController");
  // A stakeout without a name shows its id in brackets, e.g. [7]. This name is also used for the
  // accessible names and the note button.
  const name = stakeout.name ?? `[${stakeout.id}]`;
  // One action object for two places: the swipe reveals it, and the menu for mouse users lists it,
  // so both delete in the same way.
  const removeAction = {
    icon: mdiDelete,
    label: "Delete",
    color: "#C62828",
    run: () => removePlayerWithUndo(stakeoutList, stakeout),
  };
  // A missing lastFetch counts as time 0, which makes the age huge and the status not recent.
  // Otherwise the age decides: 9 minutes are 540,000 ms and pass, while exactly 10 minutes are
  // 600,000 ms and don't. Going through useClockValue ties the result to the clock, as a status
  // can grow old without any change in the stakeout.
  const isStatusRecent = useClockValue(() => clock.getMsSince(stakeout.lastFetch ?? 0) < maxShownStatusAgeMs);
  // Feeds the icon row in the header; when it is empty, a hint to expand the card takes the place
  // of the icons. The expanded part goes through stakeoutKinds instead, because disabled
  // conditions must be listed there to be switched on.
  const enabledKinds = getEnabledKinds(stakeout);
  return (
    <SwipeCard name={name} startActions={[removeAction]}>
      <ExpandableCard
        accessibleName={name}
        isOpen={isOpen}
        onToggle={onToggleOpen}
        className="st-card"
        header={
          <div className="k-grow">
            <CardRow position="first">
              <GameLinkButton
                gamePath={`profiles.php?XID=${stakeout.id}`}
                className="pc-name"
                openLink={({ url }) => openLink(url)}
              >
                <Icon path={mdiCctv} accessibleName="Profile of" />
                <span className="k-cut">{name}</span>
              </GameLinkButton>
              <span className="pc-end">
                {isStatusRecent ? (
                  <>
                    <AbroadOrFlyingMark status={stakeout.status} />
                    <LastActionAgeAndStatus lastAction={stakeout.lastAction} />
                  </>
                ) : (
                  <i className="k-quiet">no recent update</i>
                )}
              </span>
            </CardRow>
            <CardRow>
              {enabledKinds.map((kind) => (
                <EnabledConditionIcon key={kind.id} kind={kind} stakeout={stakeout} />
              ))}
              {enabledKinds.length === 0 && <i className="k-orange">Nothing enabled, expand the card for options!</i>}
            </CardRow>
            <CardRow position="last">
              <NoteTextButton playerId={Number(stakeout.id)} name={name} />
              <CardMenuForMouse name={name} actions={[removeAction]} />
            </CardRow>
          </div>
        }
      >
        {stakeoutKinds.map((kind) => (
          <ConditionSettingRow key={kind.id} kind={kind} stakeout={stakeout} />
        ))}
      </ExpandableCard>
    </SwipeCard>
  );
});

/**
 * Shared by the header icon and the settings row: both take a kind and read its state from the
 * stakeout.
 */
interface ConditionProps {
  kind: StakeoutKind;
  stakeout: Stakeout;
}

/** Icon of an enabled condition. A tap shows the condition as text. */
function EnabledConditionIcon({ kind, stakeout }: ConditionProps) {
  // For a kind without a limit, limitConfig is undefined and the button shows just the icon. For
  // life with a limit of 20, the text "20%" follows the icon.
  const { icon, colorClass, getDescription, limitConfig } = conditionAppearances[kind.id];
  // The same text is the accessible name, the tooltip and the toast, since the icon alone doesn't
  // say what the condition is.
  const text = getDescription(stakeout);
  return (
    <button
      type="button"
      className={`k-tap k-hit st-kind ${colorClass}`}
      aria-label={text}
      title={text}
      onClick={() => showToast({ text, color: toastPalette.blue, seconds: 2 })}
    >
      <Icon path={icon} size="s" />
      {limitConfig && `${stakeout[limitConfig.stakeoutField]}${limitConfig.unit}`}
    </button>
  );
}

/**
 * Switch for one condition, with a button for its limit. The button appears only while the
 * condition is enabled and has a limit; it opens the dialog, whose result goes to the controller
 * along with the name of the field to change. That name is what lets one row component save both
 * life percentages and offline hours.
 */
function ConditionSettingRow({ kind, stakeout }: ConditionProps) {
  const stakeoutsController = the("StakeoutsController");
  // Kept per row, so opening the limit of one condition doesn't affect the others. The dialog is
  // mounted only while this is true, so its field starts anew from the stored limit at each
  // opening.
  const [isLimitDialogOpen, setIsLimitDialogOpen] = useState(false);
  const { icon, colorClass, label, limitConfig } = conditionAppearances[kind.id];
  // The kind names the stakeout field that holds its on/off state, so the row needs no list of
  // conditions. The value sets the switch, dims the label when off and decides about the limit
  // button.
  const isConditionEnabled = stakeout[kind.enabledField];
  return (
    <>
      <SwitchRow
        label={
          <span className={`k-line ${isConditionEnabled ? "" : "k-quiet"}`}>
            <Icon path={icon} className={isConditionEnabled ? colorClass : ""} />
            {label}
          </span>
        }
        buttonsAfterLabel={
          isConditionEnabled &&
          limitConfig && (
            <span className="st-limit">
              <span className="k-quiet">{limitConfig.limitLabelOnCard}</span>
              <button
                type="button"
                className="k-tap"
                aria-label={`${limitConfig.limitLabelOnCard}: ${stakeout[limitConfig.stakeoutField]}`}
                onClick={() => setIsLimitDialogOpen(true)}
              >
                {stakeout[limitConfig.stakeoutField]}
                {limitConfig.unit}
              </button>
            </span>
          )
        }
        value={isConditionEnabled}
        onChange={(on) => unawaited(stakeoutsController.setAlertEnabled(stakeout, kind, on), "stakeout")}
      />
      {isLimitDialogOpen && limitConfig && (
        <ConditionLimitDialog
          icon={icon}
          limitConfig={limitConfig}
          value={stakeout[limitConfig.stakeoutField]}
          onSet={(value) =>
            unawaited(stakeoutsController.setAlertThreshold(stakeout, limitConfig.stakeoutField, value), "stakeout")
          }
          onClose={() => setIsLimitDialogOpen(false)}
        />
      )}
    </>
  );
}
