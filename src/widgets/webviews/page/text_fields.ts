import { the } from "../../../config/registry.ts";
import { withKit } from "./page_kit.ts";
import { whileOn } from "./while_on.ts";

/** A field that is being edited moves to the middle, away from the keyboard. */
export const centerFieldsModule = whileOn({
  name: "centerFields",
  onlyGame: false,
  given() {
    const { browserCenterEditingTextField: on, browserCenterEditingTextFieldRemoteConfigAllowed: allowed } =
      the("SettingsProvider");
    return on && allowed ? [] : null;
  },
  run: (signal) => {
    const center = ({ target }: Event) => {
      const field = target as HTMLElement;
      if (field.tagName !== "INPUT" || String(field.className).includes("checkbox")) return;
      setTimeout(() => field.scrollIntoView({ behavior: "smooth", block: "center" }), 300);
    };
    document.addEventListener("focusin", center, { signal });
  },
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
