import { mdiChat, mdiChatRemove } from "@mdi/js";
import { reaction } from "mobx";
import { observer } from "mobx-react-lite";
import { the } from "../../../../config/registry.ts";
import { hideChatsScript, showChatsScript } from "../../../../providers/web_view/chat_scripts.ts";
import { showBrowserToast, toastPalette } from "../../../../utils/toasts.ts";
import { unawaited } from "../../../../utils/unawaited.ts";
import { IconButton } from "../../../common/icon_button.tsx";
import type { PageModule, TabPage } from "../../page/page_module.ts";

/** Hides the game's chat in a tab, again after each page load. The button in the tab's bar switches that on and off. */
export function chatVisibilityModule(page: TabPage): PageModule {
  const browser = the("WebViewProvider");
  const shouldHideChat = () =>
    (browser.chatRemovalEnabledGlobal && page.chatRemovalActive) || browser.fullScreenChatsRemoved;
  const hideChatIfWanted = async () => {
    if (shouldHideChat()) await page.runScript(hideChatsScript);
  };
  const stopReaction = reaction(
    // Shows the chat again when a setting removes the button, as the user couldn't bring the chat back without it. Also
    // runs once the view has been created, as its web page may have been open since before a reload of the app.
    () => ({ canHide: browser.chatRemovalEnabledGlobal, view: page.controller }),
    () => unawaited(page.runScript(shouldHideChat() ? hideChatsScript : showChatsScript), "chat"),
  );
  return {
    isButtonShownInAttackSeries: true,
    BarButton: observer(() => browser.chatRemovalEnabledGlobal && <ToggleChatButton page={page} />),
    onLoadStart: hideChatIfWanted,
    onDocumentReady: hideChatIfWanted,
    onLoadStop: hideChatIfWanted,
    dispose: stopReaction,
  };
}

/** The button that hides or shows the chat. A long press also changes the default for new tabs. */
const ToggleChatButton = observer(({ page }: { page: TabPage }) => {
  const isChatHidden = page.chatRemovalActive;
  const toggleChat = (changesDefault: boolean) => {
    const browser = the("WebViewProvider");
    unawaited(page.runScript(isChatHidden ? showChatsScript : hideChatsScript), "chat");
    page.setChatRemovalActive(!isChatHidden);
    browser.reportChatRemovalChange(!isChatHidden, changesDefault);
    browser.verticalMenuClose();
    if (!changesDefault) return;
    const toastOptions = { subject: "default chat hide", seconds: 2 };
    if (isChatHidden) showBrowserToast({ ...toastOptions, text: "Default chat hide disabled" });
    else showBrowserToast({ ...toastOptions, text: "Default chat hide enabled (new tabs)", color: toastPalette.blue });
  };
  return (
    <IconButton
      icon={isChatHidden ? mdiChatRemove : mdiChat}
      color={isChatHidden ? "#ffa726" : undefined}
      label={isChatHidden ? "Show the chat" : "Hide the chat"}
      onTap={() => toggleChat(false)}
      onLongPress={() => toggleChat(true)}
    />
  );
});
