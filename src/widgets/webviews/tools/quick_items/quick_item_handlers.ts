import { find, the } from "../../../../config/registry.ts";
import { ApiError } from "../../../../providers/api/api_error.ts";
import type { WebPageCallHandler } from "../../../../providers/web_view/view_handlers.ts";
import { recordGameAction } from "../../../../services/game_actions.ts";
import { isNonArrayObject } from "../../../../utils/is_plain_object.ts";
import { showBrowserToast, toastPalette } from "../../../../utils/toasts.ts";
import { unawaited } from "../../../../utils/unawaited.ts";
import { createLoggedErrorReply, type UncheckedFields } from "../../handlers/arguments.ts";

interface ItemCountUpdaterMethods {
  /** Whether the amounts of the quick items are shown. */
  readonly areCountsEnabled: boolean;
  requestCounts(names: readonly string[]): void;
}

const toTextOrEmpty = (value: unknown) => (typeof value === "string" || typeof value === "number" ? String(value) : "");
const toNullUnlessNumber = (value: unknown) => (typeof value === "number" ? value : null);
function toUnsignedIntegerOrNull(value: unknown): number | null {
  const integer = Number.parseInt(toTextOrEmpty(value), 10);
  return Number.isSafeInteger(integer) && integer >= 0 ? integer : null;
}

async function addPickedItem(fields: UncheckedFields, itemCounter: ItemCountUpdaterMethods) {
  const number = toUnsignedIntegerOrNull(fields.item);
  if (!number) return createLoggedErrorReply("Missing item number");
  const name = toTextOrEmpty(fields.name) || "Item";
  const quantity = toUnsignedIntegerOrNull(fields.qty);
  const rowKey = toTextOrEmpty(fields.rowKey);
  const result = await the("QuickItemsProvider").addPickedItem({
    itemId: number,
    instanceId: toTextOrEmpty(fields.instanceId),
    armoryId: toTextOrEmpty(fields.armoryId) || null,
    rowKey,
    quantity,
    damage: toNullUnlessNumber(fields.damage),
    accuracy: toNullUnlessNumber(fields.accuracy),
    defense: toNullUnlessNumber(fields.defense),
  });
  if (result instanceof ApiError) {
    const text = `${name} was not added: the game's list of items can't be read (${result.zendraErrorDetails})`;
    showBrowserToast({ text, color: toastPalette.red, seconds: 5 });
    return createLoggedErrorReply(text);
  }
  if (result === "missing") {
    showBrowserToast({ text: "Item not in Zendra catalog, not added", color: toastPalette.red });
  } else if (result === "duplicate") {
    showBrowserToast({ text: `${name} is already in quick items`, color: toastPalette.orange });
  } else {
    showBrowserToast({ text: `${name} added to quick items`, color: toastPalette.green });
    // Counts the item if the page didn't report its amount, or the row's key, which tells whether the row stands for
    // several equal items. The amount is only shown for such rows.
    if (quantity === null || rowKey === "") itemCounter.requestCounts([name]);
  }
  return { status: result === "added" ? "success" : result };
}

/** Time from the game's response about an item to the request for the status, which all items in that time share. */
const statusRefreshDelayMs = 1000;
let isStatusRefreshScheduled = false;

/**
 * Refreshes the user's status after they have used an item, e.g. for the dashboard beside the game. In hospital,
 * `OwnStatusController` already does so at once.
 */
function refreshStatusSoon() {
  if (isStatusRefreshScheduled) return;
  isStatusRefreshScheduled = true;
  setTimeout(() => {
    isStatusRefreshScheduled = false;
    unawaited(async () => find("OwnStatusController")?.refreshAfterGameAction(), "own status");
  }, statusRefreshDelayMs);
}

/** Handlers that the quick item scripts in the game's web pages call. */
export const createQuickItemPageHandlers = (
  picker: { onPickerTurnedOnOrOff(isOn: boolean): void },
  itemCounter: ItemCountUpdaterMethods,
) =>
  ({
    quickItemPicker: ([given]) =>
      isNonArrayObject(given) ? addPickedItem(given, itemCounter) : createLoggedErrorReply("Invalid arguments"),
    quickItemPickerCleanup() {
      picker.onPickerTurnedOnOrOff(false);
      return { status: "ok" };
    },
    async quickItemMassUpdate([given]) {
      if (!isNonArrayObject(given) || !itemCounter.areCountsEnabled) return;
      const [requestedName, foundName, rowKey] = [given.originalName, given.foundName, given.rowKey].map(
        toTextOrEmpty,
      ) as [string, string, string];
      if (requestedName === "" || requestedName.trim().toLowerCase() !== foundName.trim().toLowerCase()) return;
      const quantity = toUnsignedIntegerOrNull(given.qty);
      if (quantity === null) return;
      const isGrouped = rowKey.startsWith("g") || (rowKey.startsWith("u") ? false : null);
      await the("QuickItemsProvider").updateQuantity(requestedName, quantity, isGrouped);
    },
    tapRequestAnswered: recordGameAction,
    quickItemAnswered: refreshStatusSoon,
    async updateQuickItemInstanceId([item, id]) {
      const [number, instanceId] = [toUnsignedIntegerOrNull(item), toTextOrEmpty(id)];
      if (number && instanceId !== "") await the("QuickItemsProvider").updateInstanceId(number, instanceId);
    },
  }) satisfies Record<string, WebPageCallHandler>;
