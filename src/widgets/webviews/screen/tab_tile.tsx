import { mdiHelpCircle, mdiLock, mdiText } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../../config/registry.ts";
import type { TabDetails } from "../../../providers/web_view/tab_details.ts";
import { getDeveloperOrSupportPageColor, getTabIcon } from "../../../providers/web_view/tab_icon.ts";
import { Icon } from "../../common/icon.tsx";
import { ResponsiveText } from "../../common/responsive_text.tsx";
import { ShortcutIcon } from "../../shortcuts/shortcut_icon.tsx";

/** Whether the tab's web page waits for the user's answer while another tab is on the screen. */
const isWaitingInBackground = ({ webView, tabUid }: TabDetails) =>
  webView?.questions.first !== undefined && !the("WebViewProvider").isTabUidActive(tabUid);

/** Returns the name of a tab's button for screen readers. */
export const getTabLabel = (tab: TabDetails, name: string) =>
  isWaitingInBackground(tab) ? `${name}, waits for your answer` : name;

/**
 * The content of a tab's button: its custom name, icon or page title, with marks for a lock, a custom name and a
 * question.
 */
export const TabTileContent = observer(({ tab }: { tab: TabDetails }) => (
  <>
    <TabNameOrIcon tab={tab} />
    {tab.customName !== "" && <Icon path={mdiText} className="k-named" />}
    {isWaitingInBackground(tab) && <Icon path={mdiHelpCircle} className="k-waits" />}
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
