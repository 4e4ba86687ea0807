import { mdiChat, mdiChatRemove, mdiRefresh } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../../config/registry.ts";
import { hideChats, showChats } from "../../../providers/web_view/chat_scripts.ts";
import { showToast, toastColors } from "../../../utils/toasts.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import { IconButton } from "../../common/icon_button.tsx";
import type { WebViewFullState } from "./web_view_full_state.ts";

/** What the player can do with the page at hand. */
export const PageTools = observer(({ page }: { page: WebViewFullState }) => (
  <>
    {the("WebViewProvider").chatRemovalEnabledGlobal && <HideChat page={page} />}
    {the("SettingsProvider").browserRefreshMethod !== "pull" && (
      <IconButton path={mdiRefresh} label="Reload" onTap={() => unawaited(page.reloadFromOutside(), "reload")} />
    )}
  </>
));

/** A long press also decides for new tabs. */
const HideChat = observer(({ page }: { page: WebViewFullState }) => {
  const hidden = page.chatRemovalActive;
  const change = (asDefault: boolean) => {
    const browser = the("WebViewProvider");
    unawaited(page.runScript(hidden ? showChats : hideChats), "chat");
    page.setChatRemoval(!hidden);
    browser.reportChatRemovalChange(!hidden, asDefault);
    browser.verticalMenuClose();
    if (!asDefault) return;
    if (hidden) showToast({ text: "Default chat hide disabled", seconds: 2 });
    else showToast({ text: "Default chat hide enabled (new tabs)", color: toastColors.blue, seconds: 2 });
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
