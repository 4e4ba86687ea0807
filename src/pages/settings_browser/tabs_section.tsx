/*
 * Builds the tabs section from the settings at the moment of the call: with tabs off it has only a
 * description and the main switch, with tabs on the remaining rows follow. Some choices are stored
 * in the settings provider and others in the browser provider, and a few handlers update both.
 * Rows that change by themselves, such as those for removing unused tabs, are observer components,
 * while the section decides which rows exist at all.
 */
import { mdiSwapHorizontal } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { type TabsWipeTimeRange, tabsWipeOptions } from "../../models/browser/tabs_wipe_time_range.ts";
import { ColorPickerRow } from "../../widgets/common/color_row.tsx";
import { NavigationRow, SelectRow, SwitchRow } from "../../widgets/common/form.tsx";
import { TextWithMoreButton } from "../../widgets/common/long_text.tsx";
import { SettingSwitchRow } from "../../widgets/common/setting_switch_row.tsx";
import type { SearchableRow, SearchableSection } from "../../widgets/settings/searchable_rows.tsx";
import {
  createBrowserSettingSwitchRow,
  createSettingSwitchRow,
  createUnsearchableRow,
  type SettingRowProps,
} from "../../widgets/settings/setting_rows.tsx";

/**
 * Leaves out the "any" range, so that "Inactive for" offers only the ranges that set a limit.
 */
const removeTabsAfterOptions = tabsWipeOptions.filter(([range]) => range !== "any");

/**
 * Shows up to three controls under a single searchable row. The two indented ones exist only while
 * the removal is on.
 */
const RemoveUnusedTabsRows = observer((rowTexts: SettingRowProps) => {
  const browser = the("WebViewProvider");
  return (
    <>
      <SwitchRow
        {...rowTexts}
        value={browser.removeUnusedTabs}
        onChange={(on) => {
          // Stores the choice first, so that the new value is in place when the periodic request
          // is switched on or off.
          browser.removeUnusedTabs = on;
          browser.togglePeriodicUnusedTabsRemovalRequest(on);
        }}
      />
      {browser.removeUnusedTabs && (
        <>
          <SwitchRow
            label="Include locked tabs"
            isIndented
            value={browser.removeUnusedTabsIncludesLocked}
            onChange={(on) => {
              browser.removeUnusedTabsIncludesLocked = on;
              // Passes true and not `on`: this switch is visible only while the removal is active,
              // and turning it off must not end the periodic request.
              browser.togglePeriodicUnusedTabsRemovalRequest(true);
            }}
          />
          <SelectRow<TabsWipeTimeRange>
            label="Inactive for"
            isIndented
            value={browser.removeUnusedTabsRangeDays}
            options={removeTabsAfterOptions}
            onChange={(range) => {
              browser.removeUnusedTabsRangeDays = range;
              // Again true, because a new range changes which tabs are concerned and not whether
              // the removal runs.
              browser.togglePeriodicUnusedTabsRemovalRequest(true);
            }}
          />
        </>
      )}
    </>
  );
});

/**
 * Reads the colour while it renders, so a newly picked one can show without the whole section
 * being built again.
 */
const HiddenTabsLineColorRow = observer(() => {
  const settings = the("SettingsProvider");
  return (
    <ColorPickerRow
      label="Select hide bar color"
      value={settings.tabsHideBarColor}
      onChange={(color) => settings.changeTabsHideBarColor(color)}
    />
  );
});

/** Shows hidden tabs when the feature that hides them is switched off. */
function showTabsIfHidingDisabled(isHidingEnabled: boolean) {
  // Swiping is what hides and shows the tabs, so tabs that were hidden when it gets disabled would
  // have no way back. Enabling changes nothing here, and the tabs stay as they are.
  if (!isHidingEnabled) the("WebViewProvider").hideTabs = false;
}

/** Settings for the browser's tabs. */
export function createTabsSection(): SearchableSection {
  const settings = the("SettingsProvider");
  // Both values are copies from the time of building. They decide which rows exist and also what
  // two of the switches show, so the section must be built again after a change.
  const { useTabsFullBrowser, useTabsHideFeature } = settings;
  const rows: SearchableRow[] = [
    createUnsearchableRow(
      "Tabs description",
      <p className="k-help">
        <TextWithMoreButton text="Tabs might increase memory and processor usage; be sure that you get familiar with how tabs work (see the Tips section). It is highly recommended to use tabs to improve your Zendra Kuvo experience." />
      </p>,
    ),
    {
      label: "Use tabs in browser",
      view: (
        <SwitchRow
          label="Use tabs in browser"
          value={useTabsFullBrowser}
          onChange={(on) => {
            settings.changeUseTabsFullBrowser(on);
            // Without tabs the switch for hiding them disappears as well, so hidden tabs are
            // brought back here too.
            showTabsIfHidingDisabled(on);
          }}
        />
      ),
    },
  ];
  // The other settings have no use without tabs, so the section ends after two rows.
  if (!useTabsFullBrowser) return { title: "TABS", rows };
  rows.push(
    createBrowserSettingSwitchRow(
      "automaticChangeToNewTabFromURL",
      "Automatically change to new tab from link",
      "By default, when you open a new tab via the 'open in new tab' option, when long-pressing a link, the browser will change to the newly created tab. If you disable this, the new tab will be created but you will remain in the current page",
    ),
    {
      label: "Remove unused tabs",
      view: (
        <RemoveUnusedTabsRows
          label="Remove unused tabs"
          help="Removes unused tabs periodically (checks are performed when the app starts and then once every 24 hours)"
        />
      ),
    },
    createBrowserSettingSwitchRow(
      "onlyLoadTabsWhenUsed",
      "Only load tabs when used",
      "If active (recommended) not all tabs will load in memory upon browser initialization. Instead, they will retrieve the web content when first used (tapped). This could add a small delay when the tab is pressed the first time, but should improve overall browser performance. Also, tabs that have not been used for 24 hours will be deactivated to reduce memory consumption, and will be reactivated when you switch back to them.",
    ),
    {
      label: "Allow hiding tabs",
      view: (
        <SwitchRow
          label="Allow hiding tabs"
          help="Allow to temporarily hide tabs by swiping up/down in the title bar"
          value={useTabsHideFeature}
          onChange={(on) => {
            settings.changeUseTabsHideFeature(on);
            // Turning off the feature also resets the browser's current state, which the setting
            // alone doesn't do.
            showTabsIfHidingDisabled(on);
          }}
        />
      ),
    },
  );
  // The colour is that of the bar for hidden tabs, so the row comes only with the feature. It is
  // pushed separately to keep its place right after that switch.
  if (useTabsHideFeature) rows.push({ label: "Select hide bar color", view: <HiddenTabsLineColorRow /> });
  // The heading "TAB LOCKS" is part of the first row's view, so that row has to stay ahead of the
  // other two about locks. Its label includes the heading's words, which the switch itself doesn't
  // repeat.
  rows.push(
    {
      label: "Tab locks: show tab lock warnings",
      view: (
        <>
          <h3 className="k-sub">TAB LOCKS</h3>
          <SettingSwitchRow
            settingName="showTabLockWarnings"
            label="Show tab lock warnings"
            help="If enabled, a short message with a lock icon will appear whenever the lock status of a tab is changed or when the app is impeding navigation or tab movement due to its lock condition. NOTE: without warning, you will NOT be able to override navigation with full locks!"
            isHelpShownInFull
          />
        </>
      ),
    },
    createSettingSwitchRow(
      "fullLockNavigationAttemptOpensNewTab",
      "Full lock navigation opens a new tab",
      "If enabled, a navigation attempt from a tab with a full lock will open a new tab in the background (the tab will be added but the browser will not switch to it automatically)",
    ),
    {
      label: "Navigation exceptions for locked tabs",
      view: (
        <NavigationRow
          label="Navigation exceptions for locked tabs"
          icon={mdiSwapHorizontal}
          openPage={() => the("Navigation").openPage("LockedTabsNavigationExceptionsPage", {})}
        />
      ),
    },
  );
  // With tabs on there are nine rows, or ten if hiding is allowed: two at the start, four about
  // tabs in general, perhaps the colour, and three about locks.
  return { title: "TABS", rows };
}
