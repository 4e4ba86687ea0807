import { the } from "../../../config/registry.ts";
import { withKit } from "./page_kit.ts";
import { whileOn } from "./while_on.ts";

/** Runs in the page. */
export function centerFields(signal: AbortSignal) {
  const center = ({ target }: Event) => {
    const field = target as HTMLElement;
    if (field.tagName !== "INPUT" || String(field.className).includes("checkbox")) return;
    // Where the cursor has left again the page stays as it is: a finger may be on its way to a button.
    const show = () =>
      field === document.activeElement && field.scrollIntoView({ behavior: "smooth", block: "center" });
    setTimeout(show, 300);
  };
  document.addEventListener("focusin", center, { signal });
}

/** A field that is being edited moves to the middle, away from the keyboard. */
export const centerFieldsModule = whileOn({
  name: "centerFields",
  onlyGame: false,
  given() {
    const { browserCenterEditingTextField: on, browserCenterEditingTextFieldRemoteConfigAllowed: allowed } =
      the("SettingsProvider");
    return on && allowed ? [] : null;
  },
  run: centerFields,
});

/** Short pages get room below, so that the keyboard can't cover their last fields. */
export const roomForKeyboardModule = whileOn({
  name: "roomForKeyboard",
  onlyGame: false,
  given() {
    const { browserExtendHeightForKeyboard: on, browserExtendHeightForKeyboardRemoteConfigAllowed: allowed } =
      the("SettingsProvider");
    return on && allowed ? [] : null;
  },
  // What the page fills by itself stays as long as it is.
  run: withKit((kit) => kit.dress("body { min-height: 150vh !important }")),
});
