/*
 * Builds the sections for gestures and for maintenance, each a title with labelled rows. Switches
 * that depend on the remote configuration or on the browser's state are observer components, which
 * read their values when they render and not when the section is built. Where the remote
 * configuration takes over a setting, its switch stays visible but is disabled, and its help text
 * says why. The button for the browser cache starts an asynchronous reset that reports success or
 * failure in a toast.
 */
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { errorText } from "../../utils/log.ts";
import { showToast, toastPalette } from "../../utils/toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { FormRow, SwitchRow } from "../../widgets/common/form.tsx";
import { SettingSwitchRow } from "../../widgets/common/setting_switch_row.tsx";
import type { SearchableSection } from "../../widgets/settings/searchable_rows.tsx";
import { createSettingSwitchRow, type SettingRowProps } from "../../widgets/settings/setting_rows.tsx";
import { HighlightedRow } from "./highlighted_row.tsx";

/**
 * Takes the place of the normal help text while a switch is blocked, so that the user learns why
 * it doesn't react.
 */
const remotelyDisabledText = "This option is temporarily disabled from Zendra Kuvo and can't be changed right now";

interface SwitchWithRemoteOverrideProps extends SettingRowProps {
  /**
   * The keys are limited to settings that have a partner named after them with the suffix
   * `RemoteConfigAllowed`. Another key can be added here only if the settings provider has such a
   * partner for it.
   */
  settingKey: "browserCenterEditingTextField" | "browserExtendHeightForKeyboard";
}

/**
 * Switch that the app's remote configuration can disable. The user's own choice is kept and applies again afterwards.
 */
const SwitchWithRemoteOverride = observer(({ settingKey, label, help }: SwitchWithRemoteOverrideProps) => {
  const settings = the("SettingsProvider");
  // Puts the partner's name together from the key: "browserCenterEditingTextField" leads to
  // `browserCenterEditingTextFieldRemoteConfigAllowed`. While that is false, the switch shows off
  // even if the stored choice is on, and nothing is written to the setting.
  const isAllowed = settings[`${settingKey}RemoteConfigAllowed`];
  return (
    <SwitchRow
      label={label}
      help={isAllowed ? help : remotelyDisabledText}
      value={isAllowed && settings[settingKey]}
      disabled={!isAllowed}
      onChange={(on) => settings.setBooleanSetting(settingKey, on)}
    />
  );
});

/**
 * Gives the same label to the row object and to the switch inside it, so the two can't drift
 * apart.
 */
const createSwitchRowWithRemoteOverride = (row: SwitchWithRemoteOverrideProps) => ({
  label: row.label,
  view: <SwitchWithRemoteOverride {...row} />,
});

/** Settings for swipes, scrolling and the keyboard on web pages. */
export function createGesturesSection(): SearchableSection {
  const rows = [
    createSettingSwitchRow(
      "browserReverseNavigationSwipe",
      "Reverse navigation swipe",
      "Swiping left-to-right navigates backwards and right-to-left forwards; enable to reverse these actions.",
    ),
    createSwitchRowWithRemoteOverride({
      settingKey: "browserCenterEditingTextField",
      label: "Center text field when editing",
      help: "Automatically scrolls to keep the text field visible when editing.",
    }),
    createSwitchRowWithRemoteOverride({
      settingKey: "browserExtendHeightForKeyboard",
      label: "Extend page height for keyboard",
      help: "Adds extra scroll room when pages are shorter than the screen to avoid the keyboard covering inputs.",
    }),
  ];
  return { title: "GESTURES & SCROLL", rows };
}

/** Switch for the browser's cache. The remote configuration can set it for all users, which disables the switch. */
const CacheSwitch = observer((rowTexts: SettingRowProps) => {
  // With "user" the choice is the user's and the normal switch is shown. With "on" the switch is
  // fixed to on, and any other value fixes it to off, so an unexpected value ends up as "disabled"
  // in the help text as well.
  const cacheControl = the("SettingsProvider").webviewCacheEnabledRemoteConfig;
  if (cacheControl === "user") return <SettingSwitchRow settingName="webviewCacheEnabled" {...rowTexts} />;
  const on = cacheControl === "on";
  return (
    <SwitchRow
      label={rowTexts.label}
      help={`Cache is ${on ? "enabled" : "disabled"} from Kuvo and can't be changed right now`}
      value={on}
      disabled
      onChange={() => undefined}
    />
  );
});

/**
 * This value belongs to the browser provider and not to the settings provider, so
 * `createSettingSwitchRow` isn't used for it. `setKeepPagesRunning` is handed over detached from
 * `browser`, so it has to work without being called as its method.
 */
const KeepPagesRunningSwitch = observer((rowTexts: SettingRowProps) => {
  const browser = the("WebViewProvider");
  return <SwitchRow {...rowTexts} value={browser.browserDoNotPauseWebview} onChange={browser.setKeepPagesRunning} />;
});

/**
 * Handles a failed reset itself, so that the user sees the reason; the button that starts it
 * doesn't wait for the result.
 */
async function clearCacheAndTabs() {
  try {
    // Waits for the reset before the success message. If it rejects, that message is skipped and
    // the red one appears instead.
    await the("WebViewProvider").clearCacheAndTabs();
    showToast({ text: "Browser cache and tabs have been reset!" });
  } catch (error) {
    showToast({ text: `The browser couldn't be reset: ${errorText(error)}`, color: toastPalette.red, seconds: 6 });
  }
}

/** Settings and resets for problems with the browser. `highlightedRowId`: id of the row to highlight. */
export function createMaintenanceSection(highlightedRowId?: string): SearchableSection {
  // Only the row for the browser cache reacts to `highlightedRowId`, with the id "clear-cache".
  // Any other id, or none, leaves all rows of this section without a highlight.
  const rows = [
    {
      label: "Cache enabled",
      view: (
        <CacheSwitch
          label="Cache enabled"
          help="Enable webview cache to improve performance (recommended). Disabling this might be useful if you experience issues with Zendra's website cache, such as images loading incorrectly, increased app cached data, chat issues, etc."
        />
      ),
    },
    {
      label: "Browser cache",
      view: (
        <HighlightedRow on={highlightedRowId === "clear-cache"}>
          <FormRow
            label="Browser cache"
            help="Note: this will clear your browser's cache and current tabs. It can be useful in case of errors (sections not loading correctly, etc.). You'll be logged out from Zendra and all other sites"
            isHelpShownInFull
          >
            <Button variant="contained" onClick={() => unawaited(clearCacheAndTabs(), "browser cache")}>
              Clear
            </Button>
          </FormRow>
        </HighlightedRow>
      ),
    },
    createSettingSwitchRow(
      "restoreSessionCookie",
      "Restore session cookie",
      "Enable this option if you are getting logged out from Zendra consistently; Zendra Kuvo will try to reestablish your session ID when the browser opens",
    ),
    {
      label: "Do not pause webviews",
      view: (
        <KeepPagesRunningSwitch
          label="Do not pause webviews"
          help="This will prevent the browser from pausing when the app or browser are in the background. NOTE: it is NOT recommended to activate this setting, as it will consume more battery and resources"
          isHelpShownInFull
        />
      ),
    },
    createSettingSwitchRow(
      "androidFastKeyboard",
      "Fast keyboard",
      "Prevents the browser from resizing when the keyboard appears, which can improve keyboard speed on some devices. The keyboard will overlay the bottom of the page instead",
    ),
  ];
  return { title: "MAINTENANCE", rows };
}
