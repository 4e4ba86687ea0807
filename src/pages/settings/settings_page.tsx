/*
 * Shows the settings as a list of sections that share one SettingsPageState. The factories are
 * bound to that state once and handed to the searchable page, which calls them to get the rows.
 * While the page is visible, an effect rechecks the stored key at once and then at intervals. The
 * login form for the player keeps its own state, separate from the API key form in the header.
 */
import { observer } from "mobx-react-lite";
import { useEffect, useMemo, useState } from "react";
import { the } from "../../config/registry.ts";
import { analytics } from "../../services/analytics.ts";
import { taskTicker } from "../../utils/clock.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { LoadingMessage } from "../../widgets/common/status_messages.tsx";
import { useIsPageVisible } from "../../widgets/common/use_is_page_visible.ts";
import { SearchablePage } from "../../widgets/settings/searchable_page.tsx";
import type { SearchableSection } from "../../widgets/settings/searchable_rows.tsx";
import { ApiKeySectionWidget } from "./api_key_section.tsx";
import { apiRateSection, externalPartnersSection } from "./api_sections.tsx";
import { createLocalBackupSection, createOnlineBackupSection } from "./backup_sections.tsx";
import { browserSection } from "./browser_section.tsx";
import { createHomeWidgetSection } from "./home_widget_section.tsx";
import { miscSection } from "./misc_section.tsx";
import { NativeLoginWidget } from "./native_login_widget.tsx";
import { NativeLoginWidgetState } from "./native_login_widget_state.ts";
import { notificationsSection } from "./notifications_section.tsx";
import { createOrganizedCrimesSection } from "./organized_crimes_section.tsx";
import { revivingServicesSection } from "./reviving_services_section.tsx";
import { screenConfigurationSection } from "./screen_section.tsx";
import { SettingsPageState } from "./settings_page_state.ts";
import { shortcutsSection } from "./shortcuts_section.tsx";
import { spiesSection } from "./spies_section.tsx";
import { createStatsAndNotesSection } from "./stats_and_notes_section.tsx";
import { themeSection } from "./theme_section.tsx";
import { timeSection } from "./time_section.tsx";
import { troubleshootingSection } from "./troubleshooting_section.tsx";

/**
 * The array order is passed on unchanged to the page. A factory may ignore the state, as
 * shortcutsSection does, or return null to leave its section out, as spiesSection does.
 */
const sectionFactories: ((state: SettingsPageState) => SearchableSection | null)[] = [
  browserSection,
  shortcutsSection,
  timeSection,
  notificationsSection,
  createHomeWidgetSection,
  spiesSection,
  createStatsAndNotesSection,
  createOrganizedCrimesSection,
  revivingServicesSection,
  screenConfigurationSection,
  themeSection,
  miscSection,
  externalPartnersSection,
  apiRateSection,
  createOnlineBackupSection,
  createLocalBackupSection,
  troubleshootingSection,
];

/**
 * A tick only asks whether a refresh is due. Open details become due at 60 s, so they are renewed
 * at an age of roughly 60 to 80 s.
 */
const refreshCheckIntervalSeconds = 20;

/** The app's settings on one searchable page. */
const SettingsPage = observer(() => {
  // Created in an initializer function, because the constructor registers a reaction and may start
  // a request, which must not happen on each render.
  const [state] = useState(() => new SettingsPageState());
  const { playerId } = the("UserController");
  // Creates a new login form for each player, so that no typed login remains for the next one.
  // biome-ignore lint/correctness/useExhaustiveDependencies: a new player needs a new form
  const loginState = useMemo(() => new NativeLoginWidgetState(), [playerId]);
  // The calls are deferred, so that each one reads the current settings and can add or drop rows.
  // Keeping the array in state gives the page the same functions on every render.
  const [settingsSections] = useState(() => sectionFactories.map((createSection) => () => createSection(state)));
  useEffect(() => analytics.logScreenView("settings"), []);
  const isVisible = useIsPageVisible();
  // On the first visit the constructor may already be checking the key. `_checkStoredKey` then
  // returns early, so no second request is sent.
  useEffect(() => {
    if (!isVisible) return;
    // Checks the key again, because the game may have revoked it.
    unawaited(state.refreshPlayerIfOldOrFailed(true), "API key");
    // React calls the returned function to stop the ticks when the page is hidden or closed.
    // Without an argument, each tick reads `arePlayerDetailsOpen` anew: closed details are
    // refreshed only after an error.
    return taskTicker.runEverySeconds(refreshCheckIntervalSeconds, () => state.refreshPlayerIfOldOrFailed());
  }, [isVisible, state]);
  // Stays below all the hooks, because React needs the same hooks in the same order on every
  // render.
  if (!state.hasLookedForStoredKey) {
    return (
      <PageFrame title="Settings">
        <LoadingMessage />
      </PageFrame>
    );
  }
  return (
    <SearchablePage
      title="Settings"
      sectionFactories={settingsSections}
      headerUnlessSearching={<ApiKeySectionWidget state={state} />}
      alwaysVisibleContent={playerId !== 0 && <NativeLoginWidget state={loginState} />}
    />
  );
});

export default SettingsPage;
