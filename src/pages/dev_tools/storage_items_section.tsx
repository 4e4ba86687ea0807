/*
 * Shows one kind of web storage as a collapsible table with a form for new entries and dialogs for
 * a tapped entry. Items, sort order and all changes go through the shared `state`; the component
 * itself remembers only which item is opened and whether it is being edited. A tap on a row opens
 * the details, whose edit button replaces them with the edit dialog for the same item.
 */
import { mdiDeleteOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import type { StorageItem } from "../../platform/web_views.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { LoadingMessage } from "../../widgets/common/status_messages.tsx";
import { formatBytes } from "./resources.ts";
import { SortHeader } from "./sort_header.tsx";
import {
  CollapsibleSection,
  EditStorageEntryDialog,
  NewStorageEntryForm,
  StorageEntryDetailsDialog,
  StorageEntryRow,
} from "./storage_parts.tsx";
import { getItemSize, type LocalOrSession, type WebPageStorageState } from "./storage_state.ts";

interface Props {
  state: WebPageStorageState;
  /**
   * Selects both the items and their sort order, and goes along with each change sent to `state`.
   */
  kind: LocalOrSession;
  capitalizedKind: string;
}

/**
 * The form starts with these texts and returns to them after a successful add. Its keys must match
 * the field names passed to the form.
 */
const emptyStorageItem = { key: "", value: "" };

/** Lists the entries of the web page's local or session storage, with buttons to add, edit and delete them. */
export const StorageItemsSection = observer(({ state, kind, capitalizedKind }: Props) => {
  // Each opening creates a new object, also when switching from details to editing. `closeDialog`
  // relies on this identity: a delete that ends late can't close an edit dialog opened in the
  // meantime, even for the same item.
  const [opened, setOpened] = useState<{ item: StorageItem; isEdited: boolean } | null>(null);
  // Closes only the dialog that sent the request: before its response arrives, the user may have opened another one.
  const closeDialog = () => setOpened((now) => (now === opened ? null : now));
  // Missing items show the loading message, whereas an empty array counts as loaded and shows the
  // text about empty storage.
  const items = state.localAndSessionItems[kind];
  const sort = state.itemTableSorts[kind];
  // "Loading..." means that the URL isn't known yet, "N/A" that it is known but has no origin.
  const origin = state.url === undefined ? "Loading..." : (state.origin ?? "N/A");
  // Items that aren't loaded add up to 0, shown as "0 B". Sizes of 1000 and 536 would give 1536,
  // shown as "1.50 KB".
  const totalSize = formatBytes((items ?? []).reduce((sum, item) => sum + getItemSize(item), 0));
  return (
    <CollapsibleSection title={`${capitalizedKind} Storage`} subtitle={`Origin: ${origin} - Size: ${totalSize}`}>
      {items ? (
        <div className="dt-items">
          <SortHeader
            sort={sort}
            columns={[
              ["key", "Key"],
              ["value", "Value"],
              ["size", "Size"],
            ]}
            rowButtonsHeading="Del"
          />
          {items.length === 0 && <p className="dt-none">{capitalizedKind} Storage is empty.</p>}
          {sort.sortRows(items).map((item) => (
            <StorageEntryRow
              key={item.key}
              cellTexts={[item.key, item.value, formatBytes(getItemSize(item))]}
              onOpen={() => setOpened({ item, isEdited: false })}
            >
              <IconButton
                icon={mdiDeleteOutline}
                color="var(--red)"
                label={`Delete ${item.key}`}
                onTap={() => unawaited(state.removeItem(kind, item.key), "delete item")}
              />
            </StorageEntryRow>
          ))}
          <NewStorageEntryForm
            fields={[
              ["key", `${capitalizedKind} Item Key`],
              ["value", `${capitalizedKind} Item Value`],
            ]}
            initialTexts={emptyStorageItem}
            buttonLabel="Add Item"
            onAdd={({ key, value }) => state.setItem(kind, key, value)}
          />
        </div>
      ) : (
        <LoadingMessage />
      )}
      {opened && !opened.isEdited && (
        <StorageEntryDetailsDialog
          title={opened.item.key}
          value={opened.item.value}
          onEditButtonTap={() => setOpened({ ...opened, isEdited: true })}
          onDelete={() => state.removeItem(kind, opened.item.key)}
          onClose={closeDialog}
        />
      )}
      {opened?.isEdited && (
        <EditStorageEntryDialog
          name={opened.item.key}
          value={opened.item.value}
          onSave={(value) => state.setItem(kind, opened.item.key, value)}
          onClose={closeDialog}
        />
      )}
    </CollapsibleSection>
  );
});
