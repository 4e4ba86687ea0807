/*
 * Puts the browser's settings together on one page by handing a list of section factories to the
 * searchable page. It passes functions instead of finished sections, so the rows, some of which
 * depend on current settings, can be built when they are needed. Only the maintenance section
 * takes an argument, the row to highlight.
 */
import "./settings_browser.css";
import { useEffect, useState } from "react";
import { analytics } from "../../services/analytics.ts";
import { KuvoBrowserIcon } from "../../widgets/common/kuvo_browser_icon.tsx";
import { SearchablePage } from "../../widgets/settings/searchable_page.tsx";
import { createChatSection } from "./chat_section.tsx";
import { createFloatingButtonSection } from "./floating_button_section.tsx";
import { createFullScreenSection } from "./full_screen_section.tsx";
import { createDownloadsSection, createGeneralSection } from "./general_sections.tsx";
import { createDeepLinksSection, createTextScaleSection } from "./links_and_text_sections.tsx";
import { createGesturesSection, createMaintenanceSection } from "./maintenance_sections.tsx";
import { createPlayerProfilesSection } from "./profiles_section.tsx";
import { createTabsSection } from "./tabs_section.tsx";
import { createShopsSection, createTravelSection } from "./travel_and_shop_sections.tsx";
import { createUserScriptsSection } from "./user_scripts_section.tsx";
import { createGymEnergyWarningsSection, createTravelWarningsSection } from "./warning_sections.tsx";

/** All settings of the in-app browser on one searchable page. `highlight`: id of a row to scroll to and highlight. */
export default function SettingsBrowserPage({ highlight }: { highlight?: string }) {
  // The state has no setter and its initializer runs on the first render only, so the searchable
  // page gets the same array each time. `highlight` is therefore taken from that first render too.
  const [sections] = useState(() => [
    createGeneralSection,
    createUserScriptsSection,
    createTabsSection,
    createFloatingButtonSection,
    createDownloadsSection,
    createFullScreenSection,
    createDeepLinksSection,
    createTextScaleSection,
    createChatSection,
    createTravelSection,
    createShopsSection,
    createGymEnergyWarningsSection,
    createTravelWarningsSection,
    createPlayerProfilesSection,
    createGesturesSection,
    () => createMaintenanceSection(highlight),
  ]);
  // The empty dependency list ties the log entry to the opening of the page and not to each
  // render.
  useEffect(() => analytics.logScreenView("settings_browser"), []);
  return <SearchablePage title="Browser Settings" sectionFactories={sections} appBarButtons={<KuvoBrowserIcon />} />;
}
