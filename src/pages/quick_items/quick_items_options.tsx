/*
 * Renders the options page of one quick item list, personal or faction, from a
 * `QuickItemsOptionsState` that is created when the page mounts. The sections are MobX observers
 * of this shared state and its provider, so an item added in one appears in the other. They are
 * shown once the list's setting is on and its provider has loaded. Rows and buttons don't render
 * dialogs themselves: they set `openedDialog`, and `OpenedDialogView` shows the matching one.
 */
import "./quick_items_options.css";
import { mdiDelete, mdiMagnify } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import { the } from "../../config/registry.ts";
import { getQuickItemKey } from "../../models/items/quick_item.ts";
import type { QuickItemOwner } from "../../providers/quick_items/quick_item_lists.ts";
import { analytics } from "../../services/analytics.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { AddButtonKeepingPosition } from "../../widgets/common/add_button.tsx";
import { ConfirmDialog } from "../../widgets/common/confirm_dialog.tsx";
import { FormSection, SwitchRow } from "../../widgets/common/form.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { PageDialog } from "../../widgets/common/page_dialog.tsx";
import { SearchField } from "../../widgets/common/search_field.tsx";
import { SettingSwitchRow } from "../../widgets/common/setting_switch_row.tsx";
import { SortableList } from "../../widgets/common/sortable_list.tsx";
import { CardErrorMessage, EmptyMessage, LoadingMessage } from "../../widgets/common/status_messages.tsx";
import { EnableLongPressToAddDialog } from "./enable_long_press_dialog.tsx";
import { ActiveItemRow, ItemRow } from "./item_row.tsx";
import { LoadoutNameDialog } from "./loadout_name_dialog.tsx";
import { QuickItemsOptionsState } from "./quick_items_options_state.ts";

/**
 * `as const` keeps the values as literal setting names, so that they can index the settings and be
 * passed as `settingName`.
 */
const onOffSettingKeysByOwner = { own: "quickItemsEnabled", faction: "quickItemsFactionEnabled" } as const;

/** Chooses and sorts the quick items shown above the game's items page or faction armoury. */
const QuickItemsOptions = observer(({ owner }: { owner: QuickItemOwner }) => {
  // The initializer runs once per mount, which keeps the search text and the keys of added items
  // across renders. A changed `owner` on a mounted page wouldn't create a new state.
  const [state] = useState(() => new QuickItemsOptionsState(owner));
  // `state` keeps its identity, so the screen view is logged and the items are requested when the
  // page opens, not on later renders. For the personal list the load returns at once.
  useEffect(() => {
    analytics.logScreenView("quick_items");
    unawaited(state.loadGameItemsForFactionList(), "quick items");
  }, [state]);
  const settings = the("SettingsProvider");
  const areQuickItemsEnabled = settings[onOffSettingKeysByOwner[owner]];
  // The provider loads on its own schedule. Until it is done, the page shows a loading message and
  // hides the delete button, so the list can't be edited from here before its saved items are
  // known.
  const { isLoaded } = state.quickItemsProvider;
  return (
    <PageDialog
      title={owner === "own" ? "Quick items" : "Quick faction items"}
      appBarButtons={
        areQuickItemsEnabled &&
        isLoaded && <IconButton icon={mdiDelete} label="Remove all quick items" onTap={state.openRemoveAllDialog} />
      }
    >
      <div className="k-form">
        <SettingSwitchRow settingName={onOffSettingKeysByOwner[owner]} label="Enable quick items" />
        {areQuickItemsEnabled && !isLoaded && <LoadingMessage />}
        {areQuickItemsEnabled && isLoaded && (
          <>
            {owner === "own" && <PersonalItemOptions state={state} />}
            <hr />
            <ActiveItems state={state} />
            <hr />
            <AvailableItems state={state} />
          </>
        )}
      </div>
      <OpenedDialogView state={state} />
    </PageDialog>
  );
});

type PageStateProps = { state: QuickItemsOptionsState };

/**
 * Settings that exist for the personal list alone. The switch for hiding counts depends on the
 * inventory check, without which it isn't offered.
 */
const PersonalItemOptions = observer(({ state }: PageStateProps) => {
  const settings = the("SettingsProvider");
  return (
    <>
      {settings.quickItemsInventoryCheckEnabled && (
        <SettingSwitchRow
          settingName="quickItemsHideCount"
          label="Hide inventory count"
          help="Hide item quantities from the quick items chips."
        />
      )}
      <SwitchRow
        label="Long-press to add items"
        help="Replace the (+) button with a long-press gesture anywhere on the widget. Tap or long-press again to exit add mode."
        value={settings.quickItemsHoldToAdd}
        onChange={(on) => {
          // Switching on just opens the dialog. The setting, and with it the switch, stays off
          // until the hold is completed, so cancelling needs no rollback. Switching off takes
          // effect at once.
          if (on) state.setOpenedDialog("longPressMode");
          else settings.quickItemsHoldToAdd = false;
        }}
      />
    </>
  );
});

const ActiveItems = observer(({ state }: PageStateProps) => {
  // These methods can be taken off `state` and used as plain callbacks because its constructor
  // sets `autoBind`; otherwise they would lose `this`.
  const { quickItemsProvider, itemOwner, setOpenedDialog, removeItemWithUndo } = state;
  // The ids for `SortableList` and the rows below are both mapped from this array, which keeps
  // them in the same order. `moveItem` receives the row indexes, so they have to match positions
  // in `quickItems`.
  const { quickItems, moveItem } = quickItemsProvider;
  const { quickItemsHoldToAdd } = the("SettingsProvider");
  return (
    <FormSection title="ACTIVE QUICK ITEMS">
      {quickItems.length === 0 ? (
        <p className="k-orange" style={{ textAlign: "center", fontStyle: "italic", padding: "12px 0" }}>
          {itemOwner === "faction"
            ? "No quick items active, add some below!"
            : `No quick items yet. Add them from Items with ${quickItemsHoldToAdd ? "a long press on the quick items bar" : 'the "+" button'}, or pick loadouts below.`}
        </p>
      ) : (
        <p className="k-t11 k-quiet" style={{ textAlign: "center", margin: "4px 0 8px" }}>
          LONG-PRESS TO SORT
        </p>
      )}
      <SortableList ids={quickItems.map(getQuickItemKey)} onRowIndexChange={moveItem}>
        {quickItems.map((item) => (
          <ActiveItemRow
            key={getQuickItemKey(item)}
            item={item}
            onRemove={() => removeItemWithUndo(item)}
            onRenameTap={() => setOpenedDialog({ loadout: item })}
          />
        ))}
      </SortableList>
    </FormSection>
  );
});

/**
 * Lists what can be added: loadouts for the personal list, or the game's items with a search field
 * for the faction. A row stays after its item is added, and its button then shows the added state.
 * The message about no matches needs a non-empty search and waits until loading has ended without
 * an error, so it doesn't appear next to the loading or error message.
 */
const AvailableItems = observer(({ state }: PageStateProps) => {
  const {
    itemOwner,
    quickItemsProvider,
    addableItemsMatchingSearch,
    searchText,
    setSearchText,
    areItemsLoading,
    loadError,
  } = state;
  return (
    <FormSection title={itemOwner === "own" ? "LOADOUTS" : "ALL AVAILABLE ITEMS"}>
      {itemOwner === "faction" && <SearchField placeholder="Search" value={searchText} onChange={setSearchText} />}
      {addableItemsMatchingSearch.map((item) => (
        <ItemRow key={getQuickItemKey(item)} item={item} name={item.name}>
          <AddButtonKeepingPosition
            name={item.name ?? ""}
            isAdded={quickItemsProvider.hasItem(item)}
            onAdd={() => state.addItem(item)}
          />
        </ItemRow>
      ))}
      {areItemsLoading && <LoadingMessage />}
      {addableItemsMatchingSearch.length === 0 && searchText !== "" && !areItemsLoading && loadError === null && (
        <EmptyMessage icon={mdiMagnify} text="No items match your search" />
      )}
      {loadError !== null && (
        <>
          <CardErrorMessage text={`The game's items can't be loaded: ${loadError}`} />
          <Button onClick={() => unawaited(state.loadGameItemsForFactionList(), "quick items")}>Try again</Button>
        </>
      )}
    </FormSection>
  );
});

/**
 * Maps `openedDialog` to a dialog. Both string values are handled first, which leaves the object
 * with a `loadout` as the remaining case for TypeScript and at run time.
 */
const OpenedDialogView = observer(({ state }: PageStateProps) => {
  const { openedDialog, closeDialog, removeAllItems, quickItemsProvider } = state;
  if (openedDialog === null) return null;
  if (openedDialog === "removeAll") {
    return (
      <ConfirmDialog
        isDestructive
        confirmLabel="Reset!"
        cancelLabel="Oh no!"
        onConfirm={removeAllItems}
        onCancel={closeDialog}
      >
        This will reset all your quick items and order, are you sure?
      </ConfirmDialog>
    );
  }
  if (openedDialog === "longPressMode") {
    // Called when the hold is complete. Closing is part of the job here: it unmounts the dialog,
    // whose effect would otherwise call this again when the button is released.
    const enableLongPressMode = () => {
      the("SettingsProvider").quickItemsHoldToAdd = true;
      closeDialog();
    };
    return <EnableLongPressToAddDialog onEnable={enableLongPressMode} onClose={closeDialog} />;
  }
  // Rename buttons are rendered for loadouts alone, which is why `loadoutNumber` is asserted to be
  // present below. `onSave` doesn't close anything, since `LoadoutNameDialog` calls `onClose`
  // itself after saving.
  const { loadout } = openedDialog;
  return (
    <LoadoutNameDialog
      loadout={loadout}
      onSave={(name) => quickItemsProvider.renameLoadout(loadout.loadoutNumber!, name)}
      onClose={closeDialog}
    />
  );
});

export default QuickItemsOptions;
