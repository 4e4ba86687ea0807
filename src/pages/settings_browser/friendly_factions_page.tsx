/*
 * Lists the friendly factions from SettingsProvider and lets the user add one, remove one or clear
 * the list. The page is an observer, so it renders again once setFriendlyFactions has replaced the
 * list. Its only own state is which dialog is open; both dialogs get a callback that closes them
 * and write their results to the settings, not back to the page. Adding goes through an ID field
 * that accepts a faction's number or a player's, and hands it to addFriendlyFactionAndGetToast.
 */
import { mdiAccount, mdiAccountGroup, mdiDeleteOutline } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { the } from "../../config/registry.ts";
import type { FriendlyFaction } from "../../models/friendly_faction.ts";
import { HtmlParser } from "../../utils/html_parser.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { ConfirmDialog } from "../../widgets/common/confirm_dialog.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { TextWithMoreButton } from "../../widgets/common/long_text.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { PlayerIdField, usePlayerIdField } from "../../widgets/common/player_id_field.tsx";
import { EmptyMessage } from "../../widgets/common/status_messages.tsx";
import { addFriendlyFactionAndGetToast } from "../../widgets/player_lists/add_friendly_faction.ts";

function removeFriendlyFaction({ id, name }: FriendlyFaction) {
  const settings = the("SettingsProvider");
  // Matches by ID and not by position, so one tap removes every entry of a faction that is listed
  // twice. With IDs 5, 7, 5, removing 5 leaves just 7.
  settings.setFriendlyFactions(settings.friendlyFactions.filter((faction) => faction.id !== id));
  // The name can be absent, and HtmlParser.fix then gets an empty string.
  const text = `Removed ${HtmlParser.fix(name ?? "")}!`;
  showToast({ text, subject: `friendly faction ${id}`, color: toastPalette.green });
}

/** Edits the list of factions whose members are marked as allies on the game's pages. */
const FriendlyFactionsPage = observer(() => {
  const friendlyFactions = the("SettingsProvider").friendlyFactions;
  // One value stands for both dialogs, so they can't be open at the same time; null means neither
  // is.
  const [openedDialog, setOpenedDialog] = useState<"add" | "wipe" | null>(null);
  const closeDialog = () => setOpenedDialog(null);
  return (
    <PageFrame title="Friendly factions">
      <div className="k-form">
        <div className="k-line" style={{ justifyContent: "center", margin: "8px 0" }}>
          <Button variant="contained" onClick={() => setOpenedDialog("add")}>
            Add
          </Button>
          <Button color="error" disabled={friendlyFactions.length === 0} onClick={() => setOpenedDialog("wipe")}>
            Remove all
          </Button>
        </div>
        <p className="k-help">
          <TextWithMoreButton text="Use the 'Add' button to add new friendly factions to the list. Players in said factions will be flagged as allied when you visit their profiles or try to attack them." />
        </p>
        {friendlyFactions.length === 0 && <EmptyMessage icon={mdiAccountGroup} text="No friendly factions yet" />}
        {friendlyFactions.map((faction, factionIndex) => (
          // Uses keys that count from the end, so that the next row doesn't reuse the removed row's button. A second
          // tap then can't remove another faction by accident.
          <div
            // biome-ignore lint/suspicious/noArrayIndexKey: older lists may contain a faction twice
            key={friendlyFactions.length - factionIndex}
            className="k-card k-row"
            style={{ padding: "4px 0 4px 12px", marginBottom: 8 }}
          >
            <div className="k-grow" style={{ overflowWrap: "anywhere" }}>
              {HtmlParser.fix(faction.name ?? "")}
              <p className="k-t12 k-quiet">[{faction.id}]</p>
            </div>
            <IconButton
              icon={mdiDeleteOutline}
              label={`Remove ${HtmlParser.fix(faction.name ?? "")}`}
              className="k-red"
              onTap={() => removeFriendlyFaction(faction)}
            />
          </div>
        ))}
      </div>
      {openedDialog === "add" && <AddFriendlyFactionDialog onClose={closeDialog} />}
      {openedDialog === "wipe" && <RemoveAllFactionsDialog onClose={closeDialog} />}
    </PageFrame>
  );
});

export default FriendlyFactionsPage;

/**
 * Asks before clearing the list, since the removed factions are not kept anywhere here for an
 * undo. As a function declaration it is hoisted, so the page above can use it.
 */
function RemoveAllFactionsDialog({ onClose }: { onClose(): void }) {
  const removeAll = () => {
    // Stores the empty list before closing. Cancelling calls onClose alone and leaves the list as
    // it was.
    the("SettingsProvider").setFriendlyFactions([]);
    onClose();
  };
  return (
    <ConfirmDialog
      isDestructive
      title={<span className="k-red">CAUTION</span>}
      confirmLabel="Do it!"
      cancelLabel="Oh no!"
      onConfirm={removeAll}
      onCancel={onClose}
    >
      <p style={{ textAlign: "center" }}>
        This will remove all friendly factions!
        <br />
        Are you sure?
      </p>
    </ConfirmDialog>
  );
}

function AddFriendlyFactionDialog({ onClose }: { onClose(): void }) {
  // Decides whether the typed number is taken as a player's ID or a faction's. The icon button
  // flips only this flag, which changes the label and the lookup but doesn't itself touch the
  // typed digits. The dialog is mounted anew each time it opens, so it starts with faction IDs.
  const [isPlayerId, setIsPlayerId] = useState(false);
  // The first callback receives the submitted ID, the second returns an error text or an empty
  // string. Number("") is 0, so an empty field is refused just like "0" or "000", while "123"
  // passes. The field's onChange strips everything but digits, turning "12a3" into "123", so
  // Number never yields NaN for text that came through it. The "Add" button closes the dialog only
  // if submitId returns a truthy value; otherwise it stays open for a correction.
  const { fieldProps, submitId } = usePlayerIdField(
    (id) => addFriendlyFactionAndGetToast(Number(id), isPlayerId),
    (text) => (Number(text) === 0 ? "Enter a valid ID!" : ""),
  );
  return (
    <KuvoDialog
      isForTyping
      name="Add a friendly faction"
      badge={{ icon: mdiAccountGroup }}
      onClose={onClose}
      actions={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button onClick={() => submitId() && onClose()}>Add</Button>
        </>
      }
    >
      <p className="k-help">
        You can find the faction ID in the browser address bar when visiting another faction. If in doubt, press the
        icon to the right to switch between faction ID and player ID input
      </p>
      <div className="k-line" style={{ alignItems: "start", marginTop: 16 }}>
        <PlayerIdField
          label={isPlayerId ? "Insert user ID" : "Insert faction ID"}
          {...fieldProps}
          maxLength={8}
          onChange={(text) => fieldProps.onChange(text.replace(/\D/g, ""))}
        />
        <IconButton
          icon={isPlayerId ? mdiAccountGroup : mdiAccount}
          label={isPlayerId ? "Use a faction's ID" : "Use a player's ID"}
          onTap={() => setIsPlayerId(!isPlayerId)}
        />
      </div>
    </KuvoDialog>
  );
}
