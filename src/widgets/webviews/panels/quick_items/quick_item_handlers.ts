/*
 * Answers the calls that scripts in the game's web pages make about quick items. What arrives is
 * untyped, so each value is first turned into text, a number or null. Usable values then go to
 * `QuickItemsProvider`, which adds the item or saves its amount or instance id. Picking tells the
 * user the outcome in a toast and gives the page a status, while the two update handlers drop
 * unusable input silently.
 */
import { the } from "../../../../config/registry.ts";
import { ApiError } from "../../../../providers/api/api_error.ts";
import type { WebViewHandler } from "../../../../providers/web_view/web_view_controller.ts";
import { isPlainObject } from "../../../../utils/is_plain_object.ts";
import { showBrowserToast, toastColors } from "../../../../utils/toasts.ts";
import { createErrorReply, type Fields } from "../../handlers/arguments.ts";

interface ItemCounts {
  /** Whether the amounts of the quick items are shown. */
  readonly areShown: boolean;
  count(names: readonly string[]): void;
}

const textOf = (value: unknown) => (typeof value === "string" || typeof value === "number" ? String(value) : "");
/**
 * Takes real numbers only: the text "61.5" gives null here, while `wholeOf` would read it as 61.
 */
const realOf = (value: unknown) => (typeof value === "number" ? value : null);
/**
 * Reads the leading digits, so "12 pcs" gives 12 and 3.9 gives 3. Text without a number and
 * negative numbers give null, but 0 is a valid result.
 */
function wholeOf(value: unknown): number | null {
  const whole = Number.parseInt(textOf(value), 10);
  return Number.isSafeInteger(whole) && whole >= 0 ? whole : null;
}

async function pick(fields: Fields, counts: ItemCounts) {
  const number = wholeOf(fields.item);
  // Refuses 0 as well as null, unlike the quantity below, where 0 is an amount and null means that
  // none was reported.
  if (!number) return createErrorReply("Missing item number");
  const name = textOf(fields.name) || "Item";
  const quantity = wholeOf(fields.qty);
  const rowKey = textOf(fields.rowKey);
  const result = await the("QuickItemsProvider").addPickedItem({
    number,
    instanceId: textOf(fields.instanceId),
    armoryId: textOf(fields.armoryId) || null,
    rowKey,
    quantity,
    damage: realOf(fields.damage),
    accuracy: realOf(fields.accuracy),
    defense: realOf(fields.defense),
  });
  // The provider returns this error instead of throwing it, so it has to be told apart from the
  // other results first.
  if (result instanceof ApiError) {
    const text = `${name} was not added: the game's list of items can't be read (${result.zendraErrorDetails})`;
    showBrowserToast({ text, color: toastColors.red, seconds: 5 });
    return createErrorReply(text);
  }
  if (result === "missing") {
    showBrowserToast({ text: "Item not in Zendra catalog, not added", color: toastColors.red });
  } else if (result === "duplicate") {
    showBrowserToast({ text: `${name} is already in quick items`, color: toastColors.orange });
  } else {
    showBrowserToast({ text: `${name} added to quick items`, color: toastColors.green });
    // Counts the item if the page didn't report its amount: only grouped items have one, and the row's key tells
    // whether the item is grouped.
    if (quantity === null || rowKey === "") counts.count([name]);
  }
  // The page gets "success" for "added", while "missing" and "duplicate" reach it unchanged.
  return { status: result === "added" ? "success" : result };
}

/** Handlers that the quick item scripts in the game's web pages call. */
export const quickItemHandlers = (picker: { become(isOn: boolean): void }, counts: ItemCounts) =>
  ({
    quickItemPicker: ([given]) => (isPlainObject(given) ? pick(given, counts) : createErrorReply("Invalid arguments")),
    quickItemPickerCleanup() {
      picker.become(false);
      return { status: "ok" };
    },
    async quickItemMassUpdate([given]) {
      if (!isPlainObject(given) || !counts.areShown) return;
      const [asked, found, rowKey] = [given.originalName, given.foundName, given.rowKey].map(textOf) as [
        string,
        string,
        string,
      ];
      // Saves the amount only if the page found the item that was asked for: "Teapot" matches "
      // teapot ", but another item's amount is dropped.
      if (asked === "" || asked.trim().toLowerCase() !== found.trim().toLowerCase()) return;
      const quantity = wholeOf(given.qty);
      if (quantity === null) return;
      // A key that begins with "g" gives true, one with "u" gives false, and any other, also an
      // empty one, gives null for unknown.
      const isGrouped = rowKey.startsWith("g") || (rowKey.startsWith("u") ? false : null);
      await the("QuickItemsProvider").updateQuantity(asked, quantity, isGrouped);
    },
    async updateQuickItemInstanceId([item, id]) {
      const [number, instanceId] = [wholeOf(item), textOf(id)];
      // An empty id is dropped, so it can't replace one that is already saved.
      if (number && instanceId !== "") await the("QuickItemsProvider").updateInstanceId(number, instanceId);
    },
  }) satisfies Record<string, WebViewHandler>;
