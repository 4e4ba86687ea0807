import "./settings_browser.css";
import { useEffect, useState } from "react";
import { analytics } from "../../services/analytics.ts";
import { KuvoBrowserIcon } from "../../widgets/common/kuvo_browser_icon.tsx";
import { SearchablePage } from "../../widgets/settings/searchable_page.tsx";
import { chatSection } from "./chat_section.tsx";
import { floatingButtonSection } from "./floating_button_section.tsx";
import { fullScreenSection } from "./full_screen_section.tsx";
import { downloadsSection, generalSection } from "./general_sections.tsx";
import { deepLinksSection, textScaleSection } from "./links_and_text_sections.tsx";
import { gesturesSection, maintenanceSection } from "./maintenance_sections.tsx";
import { profilesSection } from "./profiles_section.tsx";
import { tabsSection } from "./tabs_section.tsx";
import { shopsSection, travelSection } from "./travel_and_shop_sections.tsx";
import { userScriptsSection } from "./user_scripts_section.tsx";
import { energyExpenditureSection, travelExpenditureSection } from "./warning_sections.tsx";

/** All settings of the in-app browser on one searchable page. `highlight`: id of a row to scroll to and highlight. */
export default function SettingsBrowserPage({ highlight }: { highlight?: string }) {
  const [sections] = useState(() => [
    generalSection,
    userScriptsSection,
    tabsSection,
    floatingButtonSection,
    downloadsSection,
    fullScreenSection,
    deepLinksSection,
    textScaleSection,
    chatSection,
    travelSection,
    shopsSection,
    energyExpenditureSection,
    travelExpenditureSection,
    profilesSection,
    gesturesSection,
    () => maintenanceSection(highlight),
  ]);
  useEffect(() => analytics.screen("settings_browser"), []);
  return <SearchablePage title="Browser Settings" sections={sections} actions={<KuvoBrowserIcon />} />;
}
