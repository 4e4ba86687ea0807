/*
 * Builds the page modules that show quick items above the game's items page and above the
 * faction's armoury. A tap in either one makes a script for the item and its owner and runs it in
 * the page. The module for the user's own items also has a picker and item counts, which the
 * page's scripts reach through its handlers. Both live as long as the module, and `dispose` ends
 * them.
 */
import { mdiLightningBolt } from "@mdi/js";
import { reaction } from "mobx";
import { observer } from "mobx-react-lite";
import { the } from "../../../../config/registry.ts";
import type { QuickItem } from "../../../../models/items/quick_item.ts";
import type { QuickItemOwner } from "../../../../providers/quick_items/quick_item_lists.ts";
import "../../../../providers/quick_items/quick_items_provider.ts";
import { showBrowserToast, toastColors } from "../../../../utils/toasts.ts";
import { unawaited } from "../../../../utils/unawaited.ts";
import type { PageModule, TabPage } from "../../page/page_module.ts";
import { runScriptWithoutQueueing } from "../../page/run_without_queueing.ts";
import { ItemCounts } from "./item_counts.ts";
import { ItemPicker } from "./item_picker.ts";
import { createUseItemScript } from "./item_scripts.ts";
import { createQuickItemHandlers } from "./quick_item_handlers.ts";
import { ArmouryQuickItems, QuickItemsOptionsButton, UserQuickItems } from "./quick_items_panel.tsx";

function applyQuickItem(page: TabPage, item: QuickItem, owner: QuickItemOwner) {
  const script = createUseItemScript(item, owner);
  // Without a script nothing is sent to the page, and the toast below tells the user how to get
  // the item working again.
  if (script) return unawaited(runScriptWithoutQueueing(page, script), "quick item");
  const text = `The app can't identify your ${item.name}. Remove it and add it again from your item list`;
  showBrowserToast({ text, color: toastColors.orange, seconds: 4 });
}

const UserItemsOptionsButton = () => <QuickItemsOptionsButton owner="own" iconPath={mdiLightningBolt} />;
const ArmouryItemsOptionsButton = () => <QuickItemsOptionsButton owner="faction" iconPath={mdiLightningBolt} />;

/** The user's quick items, above the game's items page. */
export function quickItemsModule(page: TabPage): PageModule {
  const settings = the("SettingsProvider");
  const quickItemsProvider = the("QuickItemsProvider");
  const picker = new ItemPicker(page);
  // This is a function, so `ItemCounts` can check the present state whenever it needs to, not just
  // the state at creation.
  const isPanelVisible = () =>
    page.gamePage?.name === "items" &&
    page.progress === 1 &&
    page.isVisible &&
    settings.quickItemsEnabled &&
    quickItemsProvider.isLoaded;
  const itemCounts = new ItemCounts(page, isPanelVisible);
  // Ends picking when the user disables quick items while the picker is on. The effect runs only
  // when the condition changes, not at the start.
  const stopReaction = reaction(
    () => picker.isPickerOn && !settings.quickItemsEnabled,
    (isLeftOver) => isLeftOver && unawaited(picker.switchPicker(false), "item picker"),
  );
  const tap = (item: QuickItem) => {
    // The script isn't awaited, so the count is requested while it may still be running, and also
    // if there was no script.
    applyQuickItem(page, item, "own");
    itemCounts.countAfterUse(item);
  };
  return {
    gamePages: ["items"],
    Icon: UserItemsOptionsButton,
    panel: { position: "bar", View: observer(() => <UserQuickItems picker={picker} onUseItem={tap} />) },
    handlers: createQuickItemHandlers(picker, itemCounts),
    onLoadStart: () => picker.setIsPickerOn(false),
    // Switches the picker off in full screen, where its button may be hidden.
    onFullScreen: () => (picker.isPickerOn ? picker.switchPicker(false) : undefined),
    dispose() {
      // Stops first, so that the reaction can't switch a picker that is already disposed of.
      stopReaction();
      picker.dispose();
      itemCounts.dispose();
    },
  };
}

/** Quick items that use the faction's supplies, above its armoury. */
export const armouryQuickItemsModule = (page: TabPage): PageModule => ({
  gamePages: ["armoury"],
  Icon: ArmouryItemsOptionsButton,
  panel: {
    position: "bar",
    View: observer(() => <ArmouryQuickItems onUseItem={(item) => applyQuickItem(page, item, "faction")} />),
  },
});
