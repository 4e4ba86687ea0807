import { observable, runInAction } from "mobx";
import { observer } from "mobx-react-lite";
import type { PageModule, TabPage } from "../../page/page_module.ts";
import { type PageScriptHelpers, wrapScriptWithHelpers } from "../../page/page_script_helpers.ts";
import { defineScriptModule } from "../../page/script_module.ts";

/**
 * Runs in the page for adding items to the user's bazaar. Adds a "FILL" button to each item, which enters the owned
 * amount.
 */
export function addFillOwnedAmountButtons(helpers: PageScriptHelpers) {
  helpers.runOnChanges(() => {
    for (const row of document.querySelectorAll(".clearfix.no-mods")) {
      const field = row.querySelector<HTMLInputElement>(".amount .clear-all");
      if (!field?.parentElement || row.querySelector(".zendra-btn")) continue;
      const fillOwnedAmount = () =>
        helpers.fillField(field, helpers.parseAmount(row.querySelector(".t-show")?.textContent) || 1);
      field.parentElement.append(
        helpers.createButton("zendra-btn", "FILL", "Enter all that you have", fillOwnedAmount),
      );
    }
  });
}

/** Adds a "FILL" icon to the tab's bar, which shows or hides the "FILL" buttons of the items. */
export function bazaarFillAmountButtonsModule(page: TabPage): PageModule {
  const fillState = observable({ isOn: false });
  const fillButtons = defineScriptModule({
    uniqueScriptName: "bazaarFill",
    gamePages: ["bazaarAdd"],
    getArgumentsIfEnabled: () => (fillState.isOn ? [] : null),
    pageScript: wrapScriptWithHelpers(addFillOwnedAmountButtons),
  })(page);
  const toggleButtons = () =>
    runInAction(() => {
      fillState.isOn = !fillState.isOn;
    });
  const BarButton = observer(() => (
    <button
      type="button"
      className="k-tap k-ib"
      aria-pressed={fillState.isOn}
      style={{ fontSize: "0.75rem", fontWeight: 700, color: fillState.isOn ? "#ffe082" : undefined }}
      onClick={toggleButtons}
    >
      FILL
    </button>
  ));
  return { ...fillButtons, gamePagesWithPanelAndButton: ["bazaarAdd"], BarButton };
}
