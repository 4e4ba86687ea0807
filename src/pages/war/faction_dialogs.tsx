import {
  mdiAccount,
  mdiDeleteForeverOutline,
  mdiEyeOffOutline,
  mdiEyeOutline,
  mdiShieldAccount,
  mdiShieldPlus,
  mdiUndo,
} from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useEffect } from "react";
import { the } from "../../config/registry.ts";
import type { FactionModel } from "../../models/faction/faction_model.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import { getLayoutPartAttribute } from "../../utils/layout_parts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { PlayerIdField, usePlayerIdField } from "../../widgets/common/player_id_field.tsx";
import { addFactionOfPlayerToWarAndGetToast, addFactionToWarAndGetToast } from "../../widgets/war/add_faction.ts";
import { removeFactionWithUndo } from "../../widgets/war/remove_faction.ts";

interface AddFactionProps {
  /** Whether the typed id is a player's instead of a faction's. Kept by the page, so that it outlives the dialog. */
  usesPlayerId: boolean;
  setUsesPlayerId(usesPlayerId: boolean): void;
  onClose(): void;
}

/** Adds enemy factions to the war roster, and hides or removes them. */
export const AddFactionDialog = observer(({ usesPlayerId, setUsesPlayerId, onClose }: AddFactionProps) => {
  const { fieldProps, submitId } = usePlayerIdField(
    usesPlayerId ? addFactionOfPlayerToWarAndGetToast : addFactionToWarAndGetToast,
  );
  const { factions } = the("WarController");
  return (
    <KuvoDialog
      isForTyping
      badge={{ icon: mdiShieldPlus }}
      title="Add Faction to War"
      closesOnOutsideTap={false}
      onClose={onClose}
      actions={
        <>
          <Button onClick={submitId}>Add</Button>
          <Button onClick={onClose}>Close</Button>
        </>
      }
    >
      <p className="k-help">Press the icon to the right to switch between faction ID or player ID input</p>
      <div className="k-line" style={{ alignItems: "flex-start", marginTop: 16 }}>
        <PlayerIdField label={usesPlayerId ? "Insert user ID" : "Insert faction ID"} {...fieldProps} />
        <IconButton
          icon={usesPlayerId ? mdiShieldAccount : mdiAccount}
          label={usesPlayerId ? "Insert a faction's ID instead" : "Insert a member's ID instead"}
          onTap={() => setUsesPlayerId(!usesPlayerId)}
        />
      </div>
      <div className="w-list" {...getLayoutPartAttribute("movingItems")}>
        {factions.map((faction) => (
          <AddedFactionRow key={faction.ID} faction={faction} />
        ))}
      </div>
    </KuvoDialog>
  );
});

function AddedFactionRow({ faction }: { faction: FactionModel }) {
  const { ID: id, hidden } = faction;
  const name = HtmlParser.fix(faction.name ?? "");
  return (
    <div>
      <IconButton
        icon={hidden ? mdiEyeOffOutline : mdiEyeOutline}
        label={hidden ? `Show ${name}` : `Hide ${name}`}
        className={hidden ? "k-red" : ""}
        onTap={() => unawaited(the("WarController").filterFaction(id!), "hide faction")}
      />
      <p className="k-grow" style={{ textAlign: "center", overflowWrap: "anywhere" }}>
        {name} <span className="k-t11 k-quiet">[{id}]</span>
      </p>
      <IconButton
        icon={mdiDeleteForeverOutline}
        label={`Remove ${name}`}
        className="k-red"
        onTap={() => removeFactionWithUndo(faction)}
      />
    </div>
  );
}

/** Lists hidden members, each with a button to show them again. Closes when none are left. */
export const HiddenMembersDialog = observer(({ onClose }: { onClose(): void }) => {
  const { hiddenMembers, hideMember } = the("WarController");
  const isListEmpty = hiddenMembers.length === 0;
  useEffect(() => {
    if (isListEmpty) onClose();
  }, [isListEmpty, onClose]);
  return (
    <KuvoDialog title="Reset hidden targets" onClose={onClose} actions={<Button onClick={onClose}>Close</Button>}>
      <div className="w-list">
        {hiddenMembers.map(({ memberId, name, level, factionName }) => (
          <div key={memberId}>
            <IconButton icon={mdiUndo} label={`Show ${name} again`} onTap={() => hideMember(memberId, false)} />
            <p className="k-grow">
              {name}
              <br />
              <span className="k-t12 k-quiet">{HtmlParser.fix(factionName)}</span>
            </p>
            <span style={{ padding: "0 12px" }}>Level {level}</span>
          </div>
        ))}
      </div>
    </KuvoDialog>
  );
});
