import { mdiBackspaceOutline, mdiClose, mdiMagnify } from "@mdi/js";
import { computed } from "mobx";
import { observer } from "mobx-react-lite";
import { startTransition, useEffect, useState } from "react";
import { hasPage } from "../../config/pages.ts";
import { analytics } from "../../utils/analytics.ts";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { Loading } from "../../widgets/common/states.tsx";
import { ApiKeySectionWidget } from "./api_key_section.tsx";
import { apiRateSection, externalPartnersSection } from "./api_sections.tsx";
import { browserSection } from "./browser_section.tsx";
import { miscSection } from "./misc_section.tsx";
import { notificationsSection } from "./notifications_section.tsx";
import { screenConfigurationSection } from "./screen_section.tsx";
import { type SearchableSection, Sections } from "./searchable_rows.tsx";
import { SettingsPageState } from "./settings_page_state.ts";
import { shortcutsSection } from "./shortcuts_section.tsx";
import { themeSection } from "./theme_section.tsx";
import { troubleshootingSection } from "./troubleshooting_section.tsx";
import { userScriptsSection } from "./user_scripts_section.tsx";

/** The app's settings on one searchable page. */
const SettingsPage = observer(() => {
  const [state] = useState(() => new SettingsPageState());
  const { searching, query, restored } = state;
  useEffect(() => analytics.screen("settings"), []);

  const bar = searching && (
    <>
      <IconButton path={mdiClose} label="End the search" onTap={state.stopSearch} />
      <input
        // biome-ignore lint/a11y/noAutofocus: the player has just asked to type here
        autoFocus
        className="k-find"
        placeholder="Search settings..."
        aria-label="Search settings"
        value={query}
        onChange={(event) => state.search(event.target.value)}
      />
      {query && <IconButton path={mdiBackspaceOutline} label="Clear" onTap={() => state.search("")} />}
    </>
  );
  return (
    <PageFrame
      title="Settings"
      bar={bar || undefined}
      actions={<IconButton path={mdiMagnify} label="Search" onTap={state.startSearch} />}
    >
      {restored ? <Body state={state} /> : <Loading />}
    </PageFrame>
  );
});

const sections: ((state: SettingsPageState) => SearchableSection | null)[] = [
  browserSection,
  () => (hasPage("SettingsBrowserPage") ? null : userScriptsSection()),
  shortcutsSection,
  notificationsSection,
  screenConfigurationSection,
  themeSection,
  miscSection,
  externalPartnersSection,
  apiRateSection,
  troubleshootingSection,
];
/** As many as a phone shows at first; the others follow without holding anything up. */
const firstSections = 1;

const Body = observer(({ state }: { state: SettingsPageState }) => {
  const [all] = useState(() => sections.map((section) => computed(() => section(state))));
  const [drawn, setDrawn] = useState(firstSections);
  useEffect(() => {
    if (drawn < all.length) startTransition(() => setDrawn(drawn + 1));
  }, [drawn, all]);
  return (
    <div className="k-form">
      {!state.searching && <ApiKeySectionWidget state={state} />}
      <Sections sections={all.slice(0, drawn)} query={state.query} />
    </div>
  );
});

export default SettingsPage;
