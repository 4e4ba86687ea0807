import { observable, runInAction } from "mobx";
import { observer } from "mobx-react-lite";
import { type PageKit, withKit } from "../page/page_kit.ts";
import type { PageModule, ToolPage } from "../page/page_module.ts";
import { whileOn } from "../page/while_on.ts";

/** Runs where the player puts items into their own bazaar: "FILL" at each enters all that they have. */
export function offerFill(kit: PageKit) {
  kit.keep(() => {
    for (const row of document.querySelectorAll(".clearfix.no-mods")) {
      const field = row.querySelector<HTMLInputElement>(".amount .clear-all");
      if (!field?.parentElement || row.querySelector(".zendra-btn")) continue;
      const fill = () => kit.fill(field, kit.amountIn(row.querySelector(".t-show")?.textContent) || 1);
      field.parentElement.append(kit.button("zendra-btn", "FILL", "Enter all that you have", fill));
    }
  });
}

/** "FILL" in the bar puts such buttons beside all items, until the next tap. */
export function bazaarFillModule(page: ToolPage): PageModule {
  const fill = observable({ isOn: false });
  const buttons = whileOn({
    name: "bazaarFill",
    on: ["bazaarAdd"],
    given: () => (fill.isOn ? [] : null),
    run: withKit(offerFill),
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
  return { ...buttons, on: ["bazaarAdd"], Icon };
}
