import { mdiLock, mdiText } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../../config/registry.ts";
import type { TabDetails } from "../../../providers/web_view/tab_details.ts";
import { getDeveloperOrSupportPageColor, getTabIcon } from "../../../providers/web_view/tab_icon.ts";
import { Icon } from "../../common/icon.tsx";
import { ResponsiveText } from "../../common/responsive_text.tsx";
import { ShortcutIcon } from "../../shortcuts/shortcut_icon.tsx";

/** The content of a tab's button: its custom name, icon or page title, with marks for a lock and a custom name. */
export const TabTileContent = observer(({ tab }: { tab: TabDetails }) => (
  <>
    <TabNameOrIcon tab={tab} />
    {tab.customName !== "" && <Icon path={mdiText} className="k-named" />}
    {tab.isLocked && <Icon path={mdiLock} className={`k-lock ${tab.isLockFull ? "k-red" : "k-orange"}`} />}
  </>
));

const TabNameOrIcon = observer(({ tab }: { tab: TabDetails }) => {
  if (tab.customName !== "" && tab.customNameInTab) {
    return (
      <span className="k-name">
        <ResponsiveText text={tab.customName} />
      </span>
    );
  }
  if (the("WebViewProvider").useTabIcons) {
    const icon = getTabIcon(tab);
    if (icon.shortcutIconUrl) return <ShortcutIcon iconUrl={icon.shortcutIconUrl} />;
    return <Icon path={icon.svgPathData} color={icon.color} />;
  }
  return (
    <span className="k-words" style={{ color: getDeveloperOrSupportPageColor(tab.url) }}>
      {tab.isChainingBrowser && <b style={{ display: "block", fontSize: 8, color: "var(--red)" }}>CHAIN</b>}
      {tab.pageTitle || "…"}
    </span>
  );
});
