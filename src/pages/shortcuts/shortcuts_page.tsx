/*
 * Shows the page on which the user picks shortcuts: the active ones on top, to be sorted, edited
 * or removed, and below them those that can be added. One state object, created by the page, is
 * passed to all parts and holds the swiped row and the open dialog, while the shared provider
 * holds the active list itself. Each part is an observer of its own, so a change redraws the parts
 * that read it. Dialogs are drawn from the state, next to the lists and not inside the row that
 * asked for them.
 */
import "../../widgets/shortcuts/shortcuts.css";
import { mdiDelete, mdiInformationOutline } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import { the } from "../../config/registry.ts";
import { kuvoIconPath } from "../../models/shortcuts/shortcut_icon_option.ts";
import { analytics } from "../../services/analytics.ts";
import { AddButtonKeepingPosition } from "../../widgets/common/add_button.tsx";
import { ConfirmDialog } from "../../widgets/common/confirm_dialog.tsx";
import { FormSection } from "../../widgets/common/form.tsx";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { SortableList } from "../../widgets/common/sortable_list.tsx";
import { ShortcutDialog } from "../../widgets/shortcuts/shortcut_dialog.tsx";
import { getShortcutReactKey } from "../../widgets/shortcuts/shortcut_react_key.ts";
import { ActiveShortcutRow, ShortcutRow } from "./shortcut_rows.tsx";
import { ShortcutsPageState } from "./shortcuts_page_state.ts";

/**
 * Serves as the help for the address field both when adding and when editing.
 */
const copyUrlTip =
  "Tip: tap the page's title in the browser, or long-press CLOSE, and choose 'Copy URL'. Then paste it here.";

/** Chooses the shortcuts for the dashboard, browser and home-screen widget, and their order and look. */
const ShortcutsPage = observer(() => {
  // The function form creates the state once per mounted page. Which rows were just added is
  // therefore remembered across redraws and forgotten when the page is opened again.
  const [state] = useState(() => new ShortcutsPageState());
  // The empty dependency list logs the view on mounting and not on each redraw.
  useEffect(() => analytics.logScreenView("shortcuts"), []);
  return (
    <PageFrame
      title="Shortcuts"
      appBarButtons={
        <IconButton icon={mdiDelete} label="Reset all shortcuts" captionIfRoom="Reset" onTap={state.openWipeDialog} />
      }
    >
      <div className="k-form">
        <FormSection title="ACTIVE SHORTCUTS">
          <ActiveShortcuts state={state} />
        </FormSection>
        <hr />
        <FormSection title="ALL SHORTCUTS">
          <ShortcutRow iconUrl={kuvoIconPath} color={0xffff9800} name="Custom shortcut">
            <Button color="success" aria-label="Add a custom shortcut" onClick={state.openCustomDialog}>
              ADD
            </Button>
          </ShortcutRow>
          <AvailableShortcuts state={state} />
        </FormSection>
      </div>
      <ShortcutsPageDialogs state={state} />
    </PageFrame>
  );
});

type PageStateProps = { state: ShortcutsPageState };

const ActiveShortcuts = observer(({ state }: PageStateProps) => {
  // reorderShortcut is called without its object, so the provider has to keep it bound.
  const { activeShortcuts, reorderShortcut } = the("ShortcutsProvider");
  if (activeShortcuts.length === 0) {
    return (
      <p className="k-orange" style={{ textAlign: "center", fontStyle: "italic", padding: "12px 0" }}>
        No active shortcuts, add some below!
      </p>
    );
  }
  // The ids of the sortable list and the React keys come from the same function and the same
  // array, and must stay in step. The list reports a move as two indexes, and the first is used to
  // look up the shortcut, so it has to be a place in activeShortcuts.
  return (
    <>
      <p className="k-line k-t11 k-quiet" style={{ justifyContent: "center", margin: "4px 0 8px" }}>
        <Icon path={mdiInformationOutline} />
        <span>
          SWIPE RIGHT TO REMOVE, LEFT TO EDIT
          <br />
          LONG-PRESS TO SORT
        </span>
      </p>
      <SortableList
        ids={activeShortcuts.map(getShortcutReactKey)}
        onRowIndexChange={(from, to) => reorderShortcut(activeShortcuts[from]!, from, to)}
      >
        {activeShortcuts.map((shortcut) => (
          <ActiveShortcutRow key={getShortcutReactKey(shortcut)} state={state} shortcut={shortcut} />
        ))}
      </SortableList>
    </>
  );
});

/**
 * A shortcut that was just added stays in this list with its button disabled, so the rows below
 * don't jump up under the finger; a second tap would otherwise hit the next one. The key is the
 * original name because the user can change the other one.
 */
const AvailableShortcuts = observer(({ state }: PageStateProps) =>
  state.inactiveOrNewlyAddedShortcuts.map((shortcut) => (
    <ShortcutRow key={shortcut.originalName} {...shortcut}>
      <AddButtonKeepingPosition
        name={shortcut.name}
        isAdded={shortcut.active}
        onAdd={() => state.addShortcut(shortcut)}
      />
    </ShortcutRow>
  )),
);

const ShortcutsPageDialogs = observer(({ state }: PageStateProps) => {
  // These methods are passed on as bare callbacks, so they rely on the state binding them.
  const { openedDialog, initialDialogValues, saveShortcut, closeDialog, removeAllShortcuts } = state;
  if (!openedDialog) return null;
  // Anything but the reset shares one form. Editing differs from adding only in the button's text,
  // the allowed name length and the initial values, which come from the state.
  if (openedDialog.is !== "removeAll") {
    const dialogProps =
      openedDialog.is === "edit"
        ? ({ submitLabel: "Save", maxNameLength: 20 } as const)
        : ({ submitLabel: "Add", maxNameLength: 30 } as const);
    return (
      <ShortcutDialog
        initialValues={initialDialogValues}
        {...dialogProps}
        urlHelp={copyUrlTip}
        onSubmit={saveShortcut}
        onClose={closeDialog}
      />
    );
  }
  // Reached only for the reset, which wipes the order along with the shortcuts and so asks first.
  return (
    <ConfirmDialog
      isDestructive
      confirmLabel="Reset!"
      cancelLabel="Oh no!"
      onConfirm={removeAllShortcuts}
      onCancel={closeDialog}
    >
      This will reset all your active shortcuts and order, are you sure?
    </ConfirmDialog>
  );
});

/**
 * The feature's page table loads this module through a dynamic import, so the page has to remain
 * an export of the module.
 */
export default ShortcutsPage;
