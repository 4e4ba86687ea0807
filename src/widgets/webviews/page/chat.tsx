import { mdiChat, mdiChatRemove } from "@mdi/js";
import { reaction } from "mobx";
import { observer } from "mobx-react-lite";
import { the } from "../../../config/registry.ts";
import { hideChats, showChats } from "../../../providers/web_view/chat_scripts.ts";
import { showBrowserToast, toastColors } from "../../../utils/toasts.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import { IconButton } from "../../common/icon_button.tsx";
import type { PageModule, ToolPage } from "./page_module.ts";

/** A page that hides the game's chat does so again whenever it loads, as soon as the chat is there. */
export function chatModule(page: ToolPage): PageModule {
  const browser = the("WebViewProvider");
  const isWanted = () => (browser.chatRemovalEnabledGlobal && page.chatRemovalActive) || browser.fullScreenChatsRemoved;
  const hide = async () => {
    if (isWanted()) await page.runScript(hideChats);
  };
  const stop = reaction(
    // Without the icon nothing would bring a hidden chat back, nor one that was hidden before the app was loaded anew.
    () => ({ canHide: browser.chatRemovalEnabledGlobal, view: page.controller }),
    () => unawaited(page.runScript(isWanted() ? hideChats : showChats), "chat"),
  );
  return {
    inSeries: true,
    Icon: observer(() => browser.chatRemovalEnabledGlobal && <HideChat page={page} />),
    onLoadStart: hide,
    onProgress: hide,
    onLoadStop: hide,
    dispose: stop,
  };
}

/** A long press also decides for new tabs. */
const HideChat = observer(({ page }: { page: ToolPage }) => {
  const hidden = page.chatRemovalActive;
  const change = (asDefault: boolean) => {
    const browser = the("WebViewProvider");
    unawaited(page.runScript(hidden ? showChats : hideChats), "chat");
    page.setChatRemoval(!hidden);
    browser.reportChatRemovalChange(!hidden, asDefault);
    browser.verticalMenuClose();
    if (!asDefault) return;
    const told = { about: "default chat hide", seconds: 2 };
    if (hidden) showBrowserToast({ ...told, text: "Default chat hide disabled" });
    else showBrowserToast({ ...told, text: "Default chat hide enabled (new tabs)", color: toastColors.blue });
  };
  return (
    <IconButton
      path={hidden ? mdiChatRemove : mdiChat}
      color={hidden ? "#ffa726" : undefined}
      label={hidden ? "Show the chat" : "Hide the chat"}
      onTap={() => change(false)}
      onLongPress={() => change(true)}
    />
  );
});
