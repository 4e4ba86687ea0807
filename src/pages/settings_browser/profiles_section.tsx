/*
 * Builds the section for player profiles from the settings as they are at the moment of the call.
 * Switches that depend on another one get a row only while that other one is on, so the section
 * has to be built again after a change for rows to appear or go. A helper collects the rows for
 * the extra profile information, and the exported function appends those for mini-profiles.
 */
import { the } from "../../config/registry.ts";
import { NavigationRow } from "../../widgets/common/form.tsx";
import type { SearchableRow, SearchableSection } from "../../widgets/settings/searchable_rows.tsx";
import { createSettingSwitchRow } from "../../widgets/settings/setting_rows.tsx";

/**
 * One row object serves every build of the section. `Navigation` is looked up on the tap, so it
 * needn't be registered yet when this module loads.
 */
const friendlyFactionsRow: SearchableRow = {
  label: "Friendly factions",
  view: (
    <NavigationRow
      label="Friendly factions"
      help="You will see a note if you are visiting the profile of a friendly faction's player, or a warning if you are about to attack"
      openPage={() => the("Navigation").openPage("FriendlyFactionsPage", {})}
    />
  ),
};

/** Settings for information that the app adds to other players' profiles in the game. */
function createProfileInfoSettingRows(): SearchableRow[] {
  const settings = the("SettingsProvider");
  const rows = [
    createSettingSwitchRow(
      "extraPlayerInformation",
      "Extra player information",
      "Add additional player information when visiting a profile or attacking someone (e.g. same faction, friendly faction, friends) and estimated stats",
    ),
    createSettingSwitchRow(
      "profileCheckAttackEnabled",
      "Show also in attacks",
      "Shows the extra profile information widget (stats, notes, etc.) in the attack screen (you might want to disable this if it's causing performance issues)",
    ),
  ];
  // While the extra information is off, the rows for its parts are left out and only the two
  // switches above remain.
  if (!settings.extraPlayerInformation) return rows;
  rows.push(
    friendlyFactionsRow,
    createSettingSwitchRow(
      "notesWidgetEnabledProfile",
      "Show player notes",
      "If enabled, this will show a notes widget in the profile page for those players that you have added notes to (as friends, stakeouts or targets). The notes icon is actionable (tap to change notes)",
    ),
  );
  if (settings.notesWidgetEnabledProfile) {
    const help =
      "If enabled, this will show the notebook icon even if there are no notes present, so that you quickly add new ones.";
    // The short text on the switch makes sense only below "Show player notes".
    const row = createSettingSwitchRow("notesWidgetEnabledProfileWhenEmpty", "Also if notes are empty", help, true);
    // The label after the spread replaces the short one, so the row object carries a label that
    // can be understood on its own. The text on the switch itself stays short.
    rows.push({ ...row, label: "Show player notes also if they are empty" });
  }
  rows.push(
    createSettingSwitchRow(
      "extraPlayerNetworth",
      "Show networth",
      "If enabled, this will show an additional line with the networth of the player you are visiting",
    ),
    createSettingSwitchRow(
      "bountyAlertEnabled",
      "Show bounty alert",
      "If enabled, a bounty indicator will be shown when visiting the profile of a player who has an active bounty",
    ),
  );
  // The helper returns two rows with the extra information off, six with it on, and seven if the
  // player notes are on too.
  return rows;
}

/** Settings for other players' profiles in the game. */
export function createPlayerProfilesSection(): SearchableSection {
  // The helper creates a new array on each call, so pushing more rows into it here doesn't affect
  // an earlier build.
  const rows = createProfileInfoSettingRows();
  rows.push(
    createSettingSwitchRow(
      "hitInMiniProfileOpensNewTab",
      "Mini-profile name tap opens new tab",
      "If enabled, tapping a player name in a mini-profile window will open a new tab, instead of loading the profile in the same window",
    ),
  );
  // Changing to the new tab is a question only if the tap opens one. With everything on, the
  // section has nine rows: seven from the helper and two from here.
  if (the("SettingsProvider").hitInMiniProfileOpensNewTab) {
    rows.push(
      createSettingSwitchRow(
        "hitInMiniProfileOpensNewTabAndChangeTab",
        "Automatically change to new tab",
        "By using this switch you can select if the browser should automatically change to the newly generated tab after tapping a player's name in a mini-profile. By setting it to off, you can open several tabs in a row from different mini-profiles.",
        true,
      ),
    );
  }
  return { title: "PLAYER PROFILES", rows };
}
