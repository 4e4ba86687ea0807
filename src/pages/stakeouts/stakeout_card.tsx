import { mdiCctv, mdiDelete } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { the } from "../../config/registry.ts";
import type { Stakeout } from "../../models/stakeouts/stakeout.ts";
import { getEnabledKinds, type StakeoutKind, stakeoutKinds } from "../../providers/stakeouts/stakeout_kinds.ts";
import { openLink } from "../../services/open_link.ts";
import { clock } from "../../utils/clock.ts";
import { showToast, toastColors } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { ExpandableCard } from "../../widgets/common/expandable_card.tsx";
import { SwitchRow } from "../../widgets/common/form.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { LinkButton } from "../../widgets/common/link_button.tsx";
import { CardMenu, SwipeCard } from "../../widgets/common/swipe_card.tsx";
import { useClockValue } from "../../widgets/common/use_clock_value.ts";
import { removePlayer } from "../../widgets/kept_players/remove_player.ts";
import { LocationMark } from "../../widgets/player_card/location_mark.tsx";
import { LastActionMark, NoteButton } from "../../widgets/player_card/marks.tsx";
import { CardRow } from "../../widgets/player_card/player_card.tsx";
import { kindLooks } from "./kind_looks.ts";
import { LimitDialog } from "./limit_dialog.tsx";

const maxStatusAgeMs = 600_000;

interface Props {
  stakeout: Stakeout;
  isOpen: boolean;
  onToggle(): void;
}

/** Card of a watched player, with the conditions that trigger an alert. */
export const StakeoutCard = observer(({ stakeout, isOpen, onToggle }: Props) => {
  const { list } = the("StakeoutsController");
  const name = stakeout.name ?? `[${stakeout.id}]`;
  const removeAction = { path: mdiDelete, label: "Delete", color: "#C62828", run: () => removePlayer(list, stakeout) };
  const isRecent = useClockValue(() => clock.since(stakeout.lastFetch ?? 0) < maxStatusAgeMs);
  const enabled = getEnabledKinds(stakeout);
  return (
    <SwipeCard name={name} startActions={[removeAction]}>
      <ExpandableCard
        name={name}
        isOpen={isOpen}
        onToggle={onToggle}
        className="st-card"
        head={
          <div className="k-grow">
            <CardRow position="first">
              <LinkButton
                path={`profiles.php?XID=${stakeout.id}`}
                className="pc-name"
                openLink={({ url }) => openLink(url)}
              >
                <Icon path={mdiCctv} label="Profile of" />
                <span className="k-cut">{name}</span>
              </LinkButton>
              <span className="pc-end">
                {isRecent ? (
                  <>
                    <LocationMark status={stakeout.status} />
                    <LastActionMark lastAction={stakeout.lastAction} />
                  </>
                ) : (
                  <i className="k-quiet">no recent update</i>
                )}
              </span>
            </CardRow>
            <CardRow>
              {enabled.map((kind) => (
                <EnabledKindIcon key={kind.name} kind={kind} stakeout={stakeout} />
              ))}
              {enabled.length === 0 && <i className="k-orange">Nothing enabled, expand the card for options!</i>}
            </CardRow>
            <CardRow position="last">
              <NoteButton playerId={Number(stakeout.id)} name={name} />
              <CardMenu name={name} actions={[removeAction]} />
            </CardRow>
          </div>
        }
      >
        {stakeoutKinds.map((kind) => (
          <KindSettingRow key={kind.name} kind={kind} stakeout={stakeout} />
        ))}
      </ExpandableCard>
    </SwipeCard>
  );
});

interface KindProps {
  kind: StakeoutKind;
  stakeout: Stakeout;
}

/** Icon of an enabled condition. A tap shows the condition as text. */
function EnabledKindIcon({ kind, stakeout }: KindProps) {
  const { icon, tone, getDescription, limit } = kindLooks[kind.name];
  const text = getDescription(stakeout);
  return (
    <button
      type="button"
      className={`k-tap k-hit st-kind ${tone}`}
      aria-label={text}
      title={text}
      onClick={() => showToast({ text, color: toastColors.blue, seconds: 2 })}
    >
      <Icon path={icon} size="s" />
      {limit && `${stakeout[limit.field]}${limit.unit}`}
    </button>
  );
}

function KindSettingRow({ kind, stakeout }: KindProps) {
  const stakeouts = the("StakeoutsController");
  const [isLimitDialogOpen, setIsLimitDialogOpen] = useState(false);
  const { icon, tone, label, limit } = kindLooks[kind.name];
  const isOn = stakeout[kind.enabledField];
  return (
    <>
      <SwitchRow
        label={
          <span className={`k-line ${isOn ? "" : "k-quiet"}`}>
            <Icon path={icon} className={isOn ? tone : ""} />
            {label}
          </span>
        }
        labelButtons={
          isOn &&
          limit && (
            <span className="st-limit">
              <span className="k-quiet">{limit.label}</span>
              <button
                type="button"
                className="k-tap"
                aria-label={`${limit.label}: ${stakeout[limit.field]}`}
                onClick={() => setIsLimitDialogOpen(true)}
              >
                {stakeout[limit.field]}
                {limit.unit}
              </button>
            </span>
          )
        }
        value={isOn}
        onChange={(on) => unawaited(stakeouts.setEnabled(stakeout, kind, on), "stakeout")}
      />
      {isLimitDialogOpen && limit && (
        <LimitDialog
          icon={icon}
          limit={limit}
          value={stakeout[limit.field]}
          onSet={(value) => unawaited(stakeouts.setLimit(stakeout, limit.field, value), "stakeout")}
          onClose={() => setIsLimitDialogOpen(false)}
        />
      )}
    </>
  );
}
