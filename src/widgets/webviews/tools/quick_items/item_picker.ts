import { makeAutoObservable, reaction, runInAction } from "mobx";
import { the } from "../../../../config/registry.ts";
import { typeValues } from "../../../../models/items/item_type.ts";
import { extraUsableItemNames, quickItemListConfigs } from "../../../../providers/quick_items/quick_item_lists.ts";
import { showBrowserToast, toastPalette } from "../../../../utils/toasts.ts";
import { unawaited } from "../../../../utils/unawaited.ts";
import type { TabPage } from "../../page/page_module.ts";
import { createPageScriptHelpers } from "../../page/page_script_helpers.ts";
import { turnQuickItemPickerOnOrOff } from "./in_page/switch_item_picker.ts";
import { createScriptWithItemTools } from "./item_scripts.ts";

const pickableItemFilter = {
  categories: quickItemListConfigs.own.types.map((type) => typeValues.reverse.get(type)!),
  extraItemNames: extraUsableItemNames,
};

/**
 * Switches the "ADD QUICK" buttons in the game's item list on and off. The web page's state is decisive, as it outlives
 * a reload of the app.
 */
export class InPageItemPickerController {
  isPickerOn = false;
  isTurningPickerOnOrOff = false;
  readonly dispose: () => void;
  readonly #page: TabPage;

  constructor(page: TabPage) {
    this.#page = page;
    makeAutoObservable(this, { dispose: false }, { autoBind: true });
    // Reads whether the web page still shows the buttons after a reload of the app.
    const pickerStateQuery = page.watchPageValueAsObservable({
      gamePages: ["items"],
      readValue: () => Reflect.get(window, "__zendrakuvo")?.itemPicker !== undefined,
      isEnabled: () => the("SettingsProvider").quickItemsEnabled,
    });
    this.dispose = reaction(() => pickerStateQuery.value === true, this.onPickerTurnedOnOrOff);
  }

  /** Stores whether the web page shows the buttons, without changing the page. */
  onPickerTurnedOnOrOff(isOn: boolean) {
    this.isPickerOn = isOn;
  }

  async turnPickerOnOrOff(on: boolean) {
    if (this.isTurningPickerOnOrOff) return;
    this.isTurningPickerOnOrOff = true;
    // Loads the item catalogue early, as adding the first item needs it.
    if (on) unawaited(the("ItemCatalogue").getItems(), "item catalogue");
    const pickerResult = await this.#page.runScript(
      createScriptWithItemTools(turnQuickItemPickerOnOrOff, createPageScriptHelpers, on ? pickableItemFilter : null),
    );
    runInAction(() => {
      this.isTurningPickerOnOrOff = false;
      // Keeps the state if the result is `undefined`: the host can't be reached, and the web page is unchanged.
      if (pickerResult !== undefined)
        this.isPickerOn = pickerResult === "picker-ready" || pickerResult === "picker-already-active";
    });
    if (!on || pickerResult === undefined) return;
    const { quickItemsHoldToAdd } = the("SettingsProvider");
    if (pickerResult === "grid-mode") {
      const text = "Quick item picker requires List view mode. Please switch from Grid to List view.";
      showBrowserToast({ text, color: toastPalette.orange, seconds: 4 });
    } else if (!this.isPickerOn) {
      showBrowserToast({ text: "This page has no items to choose from", color: toastPalette.orange });
    } else {
      const text = quickItemsHoldToAdd
        ? "Choose items from your list, then tap or long-press anywhere to exit"
        : "Choose the items you want to add from your items list";
      showBrowserToast({ text, color: toastPalette.blue });
    }
  }
}
