/*
 * Builds the settings section for home screen widgets: two rows that place or remove a widget,
 * followed by switches for appearance and tap actions. A place-or-remove row doesn't remember what
 * it did itself; it asks the platform which widgets were recently open, repeats that while the
 * page is visible, and derives its button and help text from the answer. The switches work on
 * SettingsProvider, and one of them decides whether an extra row is inserted.
 */
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import { the } from "../../config/registry.ts";
import type { WidgetName } from "../../platform/home_widgets.ts";
import { platform } from "../../platform/platform.ts";
import { showDialog } from "../../providers/navigation.ts";
import { taskTicker } from "../../utils/clock.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { FormRow, SelectRow } from "../../widgets/common/form.tsx";
import { useIsPageVisible } from "../../widgets/common/use_is_page_visible.ts";
import type { SearchableRow, SearchableSection } from "../../widgets/settings/searchable_rows.tsx";
import { createSettingSwitchRow } from "../../widgets/settings/setting_rows.tsx";

/**
 * Seconds between two checks, so a widget that was placed or closed elsewhere shows here after
 * about 3 seconds.
 */
const placementCheckIntervalSeconds = 3;

/** Places or removes a home screen widget. Also shows widgets placed on other devices. */
const PlaceOrRemoveWidgetRow = observer(({ widget, label }: { widget: WidgetName; label: string }) => {
  // Starts as false, so the row offers just "Place" until the platform has answered for the first
  // time.
  const [isWidgetPlaced, setIsWidgetPlaced] = useState(false);
  const isVisible = useIsPageVisible();
  // Counts a widget as placed when its name is in the platform's list of recently open widgets.
  // Setting the same boolean again causes no further update, so repeated checks with an unchanged
  // answer don't keep the effect below running in a loop.
  const updateIsPlaced = async () =>
    setIsWidgetPlaced((await platform().widgets.getRecentlyOpenWidgets()).includes(widget));
  useEffect(() => {
    // A hidden page doesn't poll. The effect has no dependency list, so it runs again after a
    // render and picks up the change when the page becomes visible.
    if (!isVisible) return;
    unawaited(updateIsPlaced(), label);
    // React calls the returned function before the next run of the effect and on unmount, so two
    // timers of one row don't run side by side.
    return taskTicker.runEverySeconds(placementCheckIntervalSeconds, updateIsPlaced);
  });
  const removeWidget = async () => {
    // The order matters: reading the list before the widget is marked would still find it, and
    // "Remove" would stay until the next check.
    await platform().widgets.markWidgetAsRemoved(widget);
    await updateIsPlaced();
  };
  const helpText = isWidgetPlaced
    ? "It is kept up to date, also with the app closed, until you remove it or don't look at it for a day."
    : "A small page beside your work or on your phone's home screen.";
  // "Place" stays available for a placed widget; just "Remove" depends on the check.
  return (
    <FormRow label={label} help={helpText}>
      {isWidgetPlaced && (
        <Button color="error" aria-label={`Remove ${label}`} onClick={() => unawaited(removeWidget(), label)}>
          Remove
        </Button>
      )}
      <Button
        variant="outlined"
        aria-label={`Place ${label}`}
        onClick={() => showDialog("PlaceWidgetDialog", { widget })}
      >
        Place
      </Button>
    </FormRow>
  );
});

/** Places home screen widgets and sets their appearance and tap actions. */
export function createHomeWidgetSection(): SearchableSection {
  const settings = the("SettingsProvider");
  const rows: SearchableRow[] = [
    { label: "Status widget", view: <PlaceOrRemoveWidgetRow widget="HomeWidgetZendraKuvo" label="Status widget" /> },
    {
      label: "Ranked war widget",
      view: <PlaceOrRemoveWidgetRow widget="HomeWidgetRankedWar" label="Ranked war widget" />,
    },
    createSettingSwitchRow("appwidgetDarkMode", "Dark mode"),
    createSettingSwitchRow(
      "appwidgetRemoveShortcutsOneRowLayout",
      "Remove shortcuts from short layout",
      "By default, the short, one-row layout accommodates a couple of shortcuts by sacrificing chaining information and moving the reload icon to the top. Enabling this option removes shortcuts to free up space for the chaining bar",
    ),
    createSettingSwitchRow(
      "appwidgetMoneyEnabled",
      "Show wallet money",
      "This is only applicable for the tall widget layout",
    ),
    createSettingSwitchRow(
      "appwidgetCooldownTapOpenBrowser",
      "Cooldown tap launches browser",
      "If enabled, a tap on any cooldown icon will launch the app and browser to your personal or faction items. Otherwise, the remaining cooldown time is displayed.",
    ),
    createSettingSwitchRow(
      "appwidgetRacingTapOpenBrowser",
      "Racing tap opens browser",
      "If enabled, tapping the racing icon will open the racing page in the browser. Otherwise, the racing status text is displayed.",
    ),
  ];
  // Read while the section is built, so the row appears or disappears when the caller builds the
  // section again after the switch changed.
  if (settings.appwidgetCooldownTapOpenBrowser) {
    // Index -1 inserts before the last row. Of the 7 rows above, the racing switch moves from
    // index 6 to 7 and this row takes 6, directly below the cooldown switch it belongs to. A row
    // added to the end of the list above would break that.
    rows.splice(-1, 0, {
      label: "Cooldown tap destination",
      view: (
        <SelectRow
          isIndented
          label="Cooldown tap opens"
          value={settings.appwidgetCooldownTapOpenBrowserDestination}
          options={[
            ["own", "Own items"],
            ["faction", "Faction items"],
          ]}
          onChange={(chosenValue) => {
            settings.appwidgetCooldownTapOpenBrowserDestination = chosenValue;
          }}
        />
      ),
    });
  }
  return { title: "HOME SCREEN WIDGET", rows };
}
