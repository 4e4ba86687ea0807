import { the } from "../../../config/registry.ts";
import { wrapScriptWithHelpers } from "./page_script_helpers.ts";
import { defineScriptModule } from "./script_module.ts";

/**
 * Runs in web pages. Scrolls a text field that was focused by touch to the middle of the screen. With a mouse, the
 * user's next click would miss the moving page.
 */
export function centerFieldsOnFocus(signal: AbortSignal) {
  let isUsingTouch = false;
  const onPointerDown = ({ pointerType }: PointerEvent) => {
    isUsingTouch = pointerType === "touch";
  };
  const onKeyDown = ({ key }: KeyboardEvent) => {
    if (key === "Tab") isUsingTouch = false;
  };
  const scrollToCenter = ({ target }: Event) => {
    const field = target as HTMLElement;
    if (!isUsingTouch || field.tagName !== "INPUT" || String(field.className).includes("checkbox")) return;
    // Doesn't scroll if the field has lost the focus again: the user may be about to tap a button.
    const scrollToField = () =>
      field === document.activeElement && field.scrollIntoView({ behavior: "smooth", block: "center" });
    setTimeout(scrollToField, 300);
  };
  window.addEventListener("pointerdown", onPointerDown, { signal, capture: true });
  window.addEventListener("keydown", onKeyDown, { signal, capture: true });
  document.addEventListener("focusin", scrollToCenter, { signal });
}

/** Scrolls a field that is being edited to the middle, away from the keyboard. */
export const centerFocusedFieldModule = defineScriptModule({
  uniqueScriptName: "centerFields",
  isGameOnly: false,
  getArgumentsIfEnabled() {
    const { browserCenterEditingTextField: on, browserCenterEditingTextFieldRemoteConfigAllowed: allowed } =
      the("SettingsProvider");
    return on && allowed ? [] : null;
  },
  pageScript: centerFieldsOnFocus,
});

/** Adds space below short pages, so that the keyboard doesn't cover their last fields. */
export const addSpaceForKeyboardModule = defineScriptModule({
  uniqueScriptName: "roomForKeyboard",
  isGameOnly: false,
  getArgumentsIfEnabled() {
    const { browserExtendHeightForKeyboard: on, browserExtendHeightForKeyboardRemoteConfigAllowed: allowed } =
      the("SettingsProvider");
    return on && allowed ? [] : null;
  },
  // Uses `min-height`, which doesn't change pages that are longer already.
  pageScript: wrapScriptWithHelpers((helpers) => helpers.addStyles("body { min-height: 150vh !important }")),
});
