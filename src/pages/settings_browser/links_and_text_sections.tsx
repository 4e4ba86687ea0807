import Button from "@mui/material/Button";
import { the } from "../../config/registry.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { FormRow } from "../../widgets/common/form.tsx";
import type { SearchableSection } from "../../widgets/settings/searchable_rows.tsx";
import { createSettingSwitchRow } from "../../widgets/settings/setting_rows.tsx";

/** Settings for links that other apps open in this one. */
export function createDeepLinksSection(): SearchableSection {
  const rows = [
    createSettingSwitchRow(
      "fullScreenByDeepLinkTap",
      "Deep links open full screen",
      "Opens full screen mode when triggered by a deep link.",
    ),
    createSettingSwitchRow(
      "newTabByDeepLinkTap",
      "Deep links open in new tab",
      "Opens deep links in a new tab instead of the main tab",
    ),
  ];
  return { title: "DEEP LINKS", rows };
}

/**
 * Opens the browser with the text size panel. Opens no second panel if the button, which stays visible in split screen,
 * is tapped again.
 */
function openTextSizePanel() {
  const navigation = the("Navigation");
  the("WebViewProvider").browserShowInForeground = true;
  if (navigation.dialogs.some(({ name }) => name === "BrowserTextLivePanel")) return;
  unawaited(navigation.openDialog("BrowserTextLivePanel", {}), "text size");
}

/** Setting for the text size of web pages. */
export function createTextScaleSection(): SearchableSection {
  const row = {
    label: "Adjust text size live",
    view: (
      <FormRow
        label="Adjust text size live"
        help="Opens the browser with a panel to adjust the text zoom while you see the result. Tap the X in the panel when you are done."
      >
        <Button variant="contained" onClick={openTextSizePanel}>
          Set
        </Button>
      </FormRow>
    ),
  };
  return { title: "TEXT SCALE", rows: [row] };
}
