import { observable, runInAction } from "mobx";
import { observer } from "mobx-react-lite";
import { type PageKit, withPageKit } from "../page/page_kit.ts";
import type { PageModule, ToolPage } from "../page/page_module.ts";
import { createScriptModule } from "../page/script_module.ts";

/**
 * Runs in the page for adding items to the user's bazaar. Adds a "FILL" button to each item, which enters the owned
 * amount.
 */
export function addFillButtons(kit: PageKit) {
  kit.runOnChanges(() => {
    for (const row of document.querySelectorAll(".clearfix.no-mods")) {
      const field = row.querySelector<HTMLInputElement>(".amount .clear-all");
      if (!field?.parentElement || row.querySelector(".zendra-btn")) continue;
      const fill = () => kit.fillField(field, kit.parseAmount(row.querySelector(".t-show")?.textContent) || 1);
      field.parentElement.append(kit.createButton("zendra-btn", "FILL", "Enter all that you have", fill));
    }
  });
}

/** Adds a "FILL" icon to the tab's bar, which shows or hides the "FILL" buttons of the items. */
export function bazaarFillModule(page: ToolPage): PageModule {
  const fill = observable({ isOn: false });
  const buttons = createScriptModule({
    name: "bazaarFill",
    gamePages: ["bazaarAdd"],
    getArguments: () => (fill.isOn ? [] : null),
    run: withPageKit(addFillButtons),
  })(page);
  const toggle = () =>
    runInAction(() => {
      fill.isOn = !fill.isOn;
    });
  const Icon = observer(() => (
    <button
      type="button"
      className="k-tap k-ib"
      aria-pressed={fill.isOn}
      style={{ fontSize: "0.75rem", fontWeight: 700, color: fill.isOn ? "#ffe082" : undefined }}
      onClick={toggle}
    >
      FILL
    </button>
  ));
  return { ...buttons, gamePages: ["bazaarAdd"], Icon };
}
