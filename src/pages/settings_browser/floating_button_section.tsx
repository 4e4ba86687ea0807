/*
 * Builds the settings rows for the browser's floating button, with all values kept in
 * WebViewProvider. While the button is disabled, only its switch is listed; enabling it adds the
 * direction, the number of buttons and one action choice per button, then those for double and
 * triple taps. The number set by the slider decides how many action rows the next build creates.
 * The small observer components read their values while rendering, so they follow changes on their
 * own.
 */
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import type { WebviewFabAction } from "../../models/browser/webview_fab_action.ts";
import { SelectRow, SwitchRow } from "../../widgets/common/form.tsx";
import { SliderRow } from "../../widgets/common/slider_row.tsx";
import type { SearchableRow, SearchableSection } from "../../widgets/settings/searchable_rows.tsx";
import { createBrowserSettingSwitchRow, type SettingRowProps } from "../../widgets/settings/setting_rows.tsx";

/**
 * Each pair holds the stored action first and the text shown for it second. All action rows share
 * this list, so an action added here is offered for buttons and taps alike.
 */
const actionOptions: [WebviewFabAction, string][] = [
  ["home", "Home"],
  ["back", "Back"],
  ["forward", "Forward"],
  ["reload", "Reload"],
  ["openTabsMenu", "Open tab menu"],
  ["closeCurrentTab", "Close current tab"],
  ["closeBrowser", "Close browser"],
];

interface ActionSelectProps {
  label: string;
  /**
   * A function instead of a value, so that the read happens while ActionSelect renders. MobX can
   * then render that row again when the action changes.
   */
  getAction(): WebviewFabAction;
  onChange(action: WebviewFabAction): void;
}

const ActionSelect = observer(({ label, getAction, onChange }: ActionSelectProps) => (
  <SelectRow<WebviewFabAction> label={label} value={getAction()} options={actionOptions} onChange={onChange} />
));

const createButtonActionRow = (props: ActionSelectProps): SearchableRow => ({
  label: props.label,
  view: <ActionSelect {...props} />,
});

const ActionButtonCountSlider = observer((rowTexts: SettingRowProps) => {
  const browser = the("WebViewProvider");
  return (
    <SliderRow
      {...rowTexts}
      value={browser.fabButtonCount}
      valueText={String(browser.fabButtonCount)}
      min={2}
      max={6}
      step={1}
      onChange={(count) => {
        // Lowering the count only writes this number; the actions chosen for the higher buttons
        // are not touched here.
        browser.fabButtonCount = count;
      }}
    />
  );
});

/** Switches the button on or off. When switched on, it returns to a position that is visible on every screen. */
function setFloatingButtonEnabled(on: boolean) {
  const browser = the("WebViewProvider");
  browser.fabEnabled = on;
  // Switching off leaves the saved position and fabShownNow as they are, because both are set
  // afresh the next time it is switched on.
  if (!on) return;
  browser.fabSavedPositionXY = [100, 100];
  browser.fabShownNow = true;
}

/** Settings for the floating button in the browser. */
export function createFloatingButtonSection(): SearchableSection {
  const browser = the("WebViewProvider");
  const rows: SearchableRow[] = [
    {
      label: "Enabled",
      view: (
        <SwitchRow
          label="Enabled"
          value={browser.fabEnabled}
          onChange={setFloatingButtonEnabled}
          help="Shows a Floating Action Button while using the browser, which adds several action buttons and gestures to enhance navigation. NOTE: it is highly recommended that you read about how to use this button in the Tips section!"
        />
      ),
    },
  ];
  // Checked while the rows are built, so the list has to be built again after the switch changes.
  if (browser.fabEnabled) {
    rows.push(
      {
        label: "Expand direction",
        view: (
          <SelectRow
            label="Expand direction"
            value={browser.fabDirection}
            options={[
              ["center", "Top"],
              ["left", "Left"],
              ["right", "Right"],
            ]}
            onChange={(direction) => {
              // Receives the stored value and not the label: choosing "Top" saves "center".
              browser.fabDirection = direction;
            }}
            help="Dictates where to expand the option buttons when the FAB is tapped"
          />
        ),
      },
      createBrowserSettingSwitchRow(
        "fabOnlyFullScreen",
        "Only in fullscreen",
        "Only show the FAB when in full screen mode",
      ),
      {
        label: "Number of buttons",
        view: (
          <ActionButtonCountSlider
            label="Number of buttons"
            help="Adjust the number of action buttons displayed when the FAB is expanded."
          />
        ),
      },
      ...Array.from({ length: browser.fabButtonCount }, (_, buttonIndex) =>
        createButtonActionRow({
          label: `FAB Button ${buttonIndex + 1} action`,
          // Indexes start at 0 and labels at 1, so "FAB Button 3 action" reads entry 2. The `!`
          // relies on fabButtonActions holding an entry for every index below fabButtonCount,
          // which the slider lets go up to 6.
          getAction: () => browser.fabButtonActions[buttonIndex]!,
          onChange: (action) => browser.updateFabButtonAction(buttonIndex, action),
        }),
      ),
      createButtonActionRow({
        label: "FAB Double tap action",
        // The tap actions have a field each and are assigned directly, whereas the numbered
        // buttons share one array and go through updateFabButtonAction.
        getAction: () => browser.fabDoubleTapAction,
        onChange: (action) => {
          browser.fabDoubleTapAction = action;
        },
      }),
      createButtonActionRow({
        label: "FAB Triple tap action",
        getAction: () => browser.fabTripleTapAction,
        onChange: (action) => {
          browser.fabTripleTapAction = action;
        },
      }),
    );
  }
  return { title: "FLOATING ACTION BUTTON", rows };
}
