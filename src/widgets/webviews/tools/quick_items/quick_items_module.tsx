/*
 * Builds two page modules that put quick items above pages of the game: the user's own on the
 * items page, and the faction's on the armoury page. In both, a tap on an item goes to
 * `applyQuickItem`, which runs a script in the page. The module for the user's own items also
 * creates a picker and an item counter for the same tab, connects them to the page's events, and
 * schedules a recount after a use. It holds them until `dispose`.
 */
import { mdiLightningBolt } from "@mdi/js";
import { reaction } from "mobx";
import { observer } from "mobx-react-lite";
import { the } from "../../../../config/registry.ts";
import type { QuickItem } from "../../../../models/items/quick_item.ts";
import type { QuickItemOwner } from "../../../../providers/quick_items/quick_item_lists.ts";
import "../../../../providers/quick_items/quick_items_provider.ts";
import { showBrowserToast, toastPalette } from "../../../../utils/toasts.ts";
import { unawaited } from "../../../../utils/unawaited.ts";
import type { PageModule, TabPage } from "../../page/page_module.ts";
import { runScriptUnlessConnectionSlow } from "../../page/run_without_queueing.ts";
import { ItemCountUpdater } from "./item_counter.ts";
import { InPageItemPickerController } from "./item_picker.ts";
import { createUseItemScript } from "./item_scripts.ts";
import { createQuickItemPageHandlers } from "./quick_item_handlers.ts";
import { ArmouryQuickItemsPanel, QuickItemsOptionsButton, UserQuickItemsPanel } from "./quick_items_panel.tsx";

/** Uses the item, and waits for the game's response. */
async function applyQuickItem(page: TabPage, item: QuickItem, owner: QuickItemOwner) {
  // Without a script, nothing runs in the page and only the toast appears. Both outcomes resolve
  // to undefined, so callers can't tell them apart.
  const script = createUseItemScript(item, owner);
  if (script) return void (await runScriptUnlessConnectionSlow(page, script));
  const text = `The app can't identify your ${item.name}. Remove it and add it again from your item list`;
  showBrowserToast({ text, color: toastPalette.orange, seconds: 4 });
}

const UserItemsOptionsButton = () => <QuickItemsOptionsButton itemOwner="own" iconSvgPath={mdiLightningBolt} />;
const ArmouryItemsOptionsButton = () => <QuickItemsOptionsButton itemOwner="faction" iconSvgPath={mdiLightningBolt} />;

/** The user's quick items, above the game's items page. */
export function quickItemsModule(page: TabPage): PageModule {
  const settings = the("SettingsProvider");
  const quickItemsProvider = the("QuickItemsProvider");
  const picker = new InPageItemPickerController(page);
  // A function rather than a value, so that each call checks the current page, load phase,
  // visibility and settings.
  const isPanelVisible = () =>
    page.currentGamePage?.kind === "items" &&
    page.loadPhase === "ended" &&
    page.isVisible &&
    settings.quickItemsEnabled &&
    quickItemsProvider.isLoaded;
  const itemCounter = new ItemCountUpdater(page, isPanelVisible);
  // Turns the picker off if the setting is disabled while items are being added, because the panel
  // then renders nothing, including its button to stop.
  const stopReaction = reaction(
    () => picker.isPickerOn && !settings.quickItemsEnabled,
    (isLeftOver) => isLeftOver && unawaited(picker.turnPickerOnOrOff(false), "item picker"),
  );
  // Schedules the recount only after the use has finished. If the use throws, there is no recount.
  const applyAndRecount = async (item: QuickItem) => {
    await applyQuickItem(page, item, "own");
    itemCounter.scheduleRecountAfterUse(item);
  };
  return {
    gamePagesWithPanelAndButton: ["items"],
    BarButton: UserItemsOptionsButton,
    panel: {
      position: "bar",
      View: observer(() => <UserQuickItemsPanel picker={picker} onItemTap={applyAndRecount} />),
    },
    gamePageHandlers: createQuickItemPageHandlers(picker, itemCounter),
    // A newly loaded document keeps nothing that scripts added to the previous one, so the picker
    // counts as off again.
    onLoadStart: () => picker.onPickerTurnedOnOrOff(false),
    // Switches the picker off in full screen, where its button may be hidden.
    onFullScreenEntered: () => (picker.isPickerOn ? picker.turnPickerOnOrOff(false) : undefined),
    dispose() {
      stopReaction();
      picker.dispose();
      itemCounter.dispose();
    },
  };
}

/** Quick items that use the faction's supplies, above its armoury. */
export const armouryQuickItemsModule = (page: TabPage): PageModule => ({
  gamePagesWithPanelAndButton: ["armoury"],
  BarButton: ArmouryItemsOptionsButton,
  panel: {
    position: "bar",
    View: observer(() => <ArmouryQuickItemsPanel onItemTap={(item) => applyQuickItem(page, item, "faction")} />),
  },
});
