import { mdiChat, mdiChatRemove, mdiRefresh, mdiWebOff } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import { the } from "../../config/registry.ts";
import type { ChainingPayload } from "../../models/browser/chaining_payload.ts";
import { showDialog } from "../../providers/navigation.ts";
import { ChainWidget } from "../../widgets/chaining/chain_widget.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { usePageHandle } from "../../widgets/common/page_handle.ts";
import { EmptyMessage } from "../../widgets/common/status_messages.tsx";
import { useIsPageInFront } from "../../widgets/common/use_is_page_visible.ts";
import { ProfileCheckCard } from "../../widgets/profile_check/profile_check_card.tsx";
import { AttackSeriesTools } from "../../widgets/webviews/chaining/series_tools.tsx";
import { BackOrCloseButton } from "../../widgets/webviews/page/back_or_close.tsx";
import { LoadBar } from "../../widgets/webviews/page/load_bar.tsx";
import { useBarSwipe } from "../../widgets/webviews/page/use_swipe.ts";
import { PictureView } from "../../widgets/webviews/picture/picture_view.tsx";
import "../../widgets/webviews/screen/browser.css";
import { getLayoutPartAttribute } from "../../utils/layout_parts.ts";
import { PanicBrowserState } from "./panic_browser_state.ts";

/**
 * Browser for a quick series of attacks that saves a chain, without other tools. The device's back button never closes
 * it.
 */
const WebViewPanic = observer((series: ChainingPayload) => {
  const [browserState] = useState(() => new PanicBrowserState(series));
  useEffect(() => browserState.dispose, [browserState]);
  const isInFront = useIsPageInFront();
  const { controller, errorMessage } = browserState.webPageState;
  return (
    <PageFrame
      title=""
      customBarContent={<PanicBrowserBar page={browserState} />}
      fixedContent={
        <>
          <LoadBar page={browserState.webPageState} />
          <div className="k-panels" data-theme="extraDark">
            {browserState.attackNavigator.isChainPanelShown && <ChainWidget />}
            <ProfileCheckCard check={browserState.profileCheck} />
          </div>
        </>
      }
      isScrolledByFrame={false}
      onBackInsteadOfClosing={browserState.returnToAttackOrGoBack}
    >
      {errorMessage === null ? (
        <PictureView
          webViewId={controller.id}
          isShown={isInFront}
          getAttackTargetNameByUrl={browserState.attackNavigator.getAttackTargetNameByUrl}
          onRefresh={browserState.reload}
          onLinkOrImageLongPress={() => undefined}
        />
      ) : (
        <EmptyMessage icon={mdiWebOff} text="This page can't be shown">
          <span style={{ whiteSpace: "pre-line" }}>{errorMessage}</span>
        </EmptyMessage>
      )}
    </PageFrame>
  );
});
export default WebViewPanic;

const PanicBrowserBar = observer(({ page }: { page: PanicBrowserState }) => {
  const { close } = usePageHandle();
  const swipes = useBarSwipe(
    (direction) => (direction === -1 ? page.goForward() : page.returnToAttackOrGoBack()),
    undefined,
  );
  const { isChatHidden } = page;
  return (
    <>
      <BackOrCloseButton
        isCloseButton={page.backButtonClosesBrowser}
        onBack={page.returnToAttackOrGoBack}
        onClose={() => close()}
      />
      <div className="k-title-area" {...swipes}>
        <button
          type="button"
          className="k-tap k-title"
          {...getLayoutPartAttribute("browserTitle")}
          title="Page options"
          onClick={() => showDialog("WebviewUrlDialog", { page })}
        >
          <span className="k-cut">{page.pageTitle || "\u00a0"}</span>
        </button>
      </div>
      {the("WebViewProvider").chatRemovalEnabledGlobal && (
        <IconButton
          icon={isChatHidden ? mdiChatRemove : mdiChat}
          color={isChatHidden ? "#ffa726" : undefined}
          label={isChatHidden ? "Show the chat" : "Hide the chat"}
          onTap={page.toggleChat}
        />
      )}
      <IconButton icon={mdiRefresh} label="Reload" onTap={page.reload} />
      <AttackSeriesTools attackNavigator={page.attackNavigator} />
    </>
  );
});
