import {
  mdiArrowDown,
  mdiArrowLeft,
  mdiArrowRight,
  mdiArrowUp,
  mdiClose,
  mdiMagnify,
  mdiMemory,
  mdiTab,
  mdiWebOff,
} from "@mdi/js";
import { observer } from "mobx-react-lite";
import { type ReactNode, useEffect, useRef, useState } from "react";
import { the } from "../../../config/registry.ts";
import type { WebViewPage } from "../../../models/browser/web_view_page.ts";
import { showDialog } from "../../../providers/navigation.ts";
import { prefs } from "../../../services/prefs.ts";
import { getLayoutPartAttribute } from "../../../utils/layout_parts.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import { Icon } from "../../common/icon.tsx";
import { IconButton } from "../../common/icon_button.tsx";
import { EmptyMessage, LoadingMessage, TryAgainButton } from "../../common/status_messages.tsx";
import { useLongPress } from "../../common/use_long_press.ts";
import { getOpponentIdForAssist } from "../assist/request_faction_assist.ts";
import { MemoryWidgetBrowser } from "../memory_widget_browser.tsx";
import { PictureView } from "../picture/picture_view.tsx";
import { bottomBarHeight, tabBarHeight } from "../screen/bar_heights.ts";
import { isBrowserUsingKeyboard } from "../screen/browser_shortcuts.ts";
import { BackOrCloseButton } from "./back_or_close.tsx";
import { BlockedPageNotice } from "./blocked_page_notice.tsx";
import { LoadBar } from "./load_bar.tsx";
import { PageBarButtons, PagePanels } from "./page_tools.tsx";
import { useBarSwipe } from "./use_swipe.ts";
import { WebViewFullState } from "./web_view_full_state.ts";

interface Props {
  page: WebViewPage;
  /** Whether the tab is visible. */
  isShown: boolean;
}

/** A tab's web page with its bar, which is at the top or at the bottom by the user's settings. */
export const WebViewFullView = observer(({ page, isShown }: Props) => {
  const browser = the("WebViewProvider");
  const { appBarTop, useTabsFullBrowser, loadBarBrowser } = the("SettingsProvider");
  if (!(page instanceof WebViewFullState)) return null;

  const isWindowMode = browser.currentUiMode === "window";
  const isBottomBarStyle = browser.bottomBarStyleEnabled;
  const tabBarSpace =
    useTabsFullBrowser && !browser.hideTabs ? <div style={{ height: tabBarHeight, flex: "none" }} /> : null;
  const bottomBar = isBottomBarStyle && isWindowMode ? <BottomBar page={page} /> : null;
  const areTabsBelowBar = browser.browserBottomBarStylePlaceTabsAtBottom;
  const appBar = !isBottomBarStyle && isWindowMode ? <AppBar page={page} /> : null;
  return (
    <div className="k-web">
      {appBarTop && appBar}
      {loadBarBrowser && <LoadBar page={page} />}
      <PagePanels page={page} at={appBarTop ? ["top", "bar"] : ["top"]} />
      <div style={{ flex: 1, minHeight: 0, position: "relative", background: "var(--canvas)" }}>
        <LivePictureOrMessage page={page} shown={isShown} />
      </div>
      <PagePanels page={page} at={appBarTop ? ["bottom"] : ["bar", "bottom"]} />
      {!appBarTop && appBar}
      {areTabsBelowBar && bottomBar}
      {tabBarSpace}
      {!areTabsBelowBar && bottomBar}
    </div>
  );
});

const LivePictureOrMessage = observer(({ page, shown }: { page: WebViewFullState; shown: boolean }) => {
  const [hasPicture, setHasPicture] = useState(false);
  const { browserRestoreWebViewFocusRemoteConfigAllowed } = the("SettingsProvider");
  if (page.engineViewLifecycle.browserUnavailableReason !== null) {
    return (
      <EmptyMessage icon={mdiWebOff} text="The browser can't run here yet">
        <span style={{ whiteSpace: "pre-line" }}>{page.engineViewLifecycle.browserUnavailableReason}</span>
      </EmptyMessage>
    );
  }
  if (page.engineViewLifecycle.needsManualReload) {
    return (
      <EmptyMessage icon={mdiWebOff} text="The browser can't show this page">
        <TryAgainButton sendRequest={page.reloadFromOutside} requestLogName="reload" />
      </EmptyMessage>
    );
  }
  return (
    <>
      {shown && !hasPicture && (
        <div className="k-late k-no-picture">
          <LoadingMessage />
        </div>
      )}
      {page.engineViewLifecycle.id !== null && (
        <PictureView
          webViewId={page.engineViewLifecycle.id}
          isShown={shown}
          isPullToRefreshEnabled={page.isPullToRefreshEnabled}
          acceptsUnhandledKeys={browserRestoreWebViewFocusRemoteConfigAllowed ? isBrowserUsingKeyboard : undefined}
          getAttackTargetNameByUrl={page.attackNavigator.getAttackTargetNameByUrl}
          onFirstPicture={() => setHasPicture(true)}
          onRefresh={() => unawaited(page.reload(), "reload")}
          onLinkOrImageLongPress={page.onLongPress}
        />
      )}
      {shown && <BlockedPageNotice page={page} />}
    </>
  );
});

/** Shows or hides the tab bar after a swipe. The first time, a dialog explains how to get the tabs back. */
function toggleTabBar() {
  the("WebViewProvider").toggleHideTabs();
  unawaited(async () => {
    if (await prefs.getReminderAboutHideTabFeature()) return;
    await prefs.setReminderAboutHideTabFeature();
    await the("Navigation").openDialog("TabsHideReminderDialog", {});
  }, "hidden tabs");
}

function useHistoryAndTabHidingSwipes(onLongPress?: () => void) {
  const browser = the("WebViewProvider");
  const { browserReverseNavigationSwipe, useTabsHideFeature, useTabsFullBrowser } = the("SettingsProvider");
  return useBarSwipe(
    (direction) => {
      browser.verticalMenuClose();
      if ((direction === -1) !== browserReverseNavigationSwipe) browser.tryGoForward();
      else browser.tryGoBack();
    },
    useTabsHideFeature && useTabsFullBrowser ? toggleTabBar : undefined,
    onLongPress,
  );
}

/** Returns to the app. In split screen, the browser stays open. */
function closeBrowserUnlessSplitScreen() {
  const browser = the("WebViewProvider");
  browser.setCurrentUiMode("window");
  if (!browser.webViewSplitActive) browser.browserShowInForeground = false;
}

const AppBar = observer(({ page }: { page: WebViewFullState }) => {
  const swipeHandlers = useHistoryAndTabHidingSwipes();
  if (page.textSearch.isSearchActive) {
    return (
      <header className="k-bar" {...getLayoutPartAttribute("titleBar")}>
        <FindBar page={page} fromAppBar />
      </header>
    );
  }
  const isCloseButton = page.backButtonClosesBrowser;
  const goBack = () => {
    // Turns this back into a close button during attacks. Otherwise, `returnToTradeOnBackModule` does that.
    if (page.attackNavigator.series) page.setBackButtonClosesBrowser(true);
    if (!page.attackNavigator.returnToAttackIfHealing()) the("WebViewProvider").tryGoBack();
  };
  return (
    <header className="k-bar" {...getLayoutPartAttribute("titleBar")} {...swipeHandlers}>
      {!(isCloseButton && the("WebViewProvider").webViewSplitActive) && (
        <BackOrCloseButton isCloseButton={isCloseButton} onBack={goBack} onClose={closeBrowserUnlessSplitScreen} />
      )}
      {the("SettingsProvider").showMemoryInWebview && (
        <IconButton
          icon={mdiMemory}
          label="Memory"
          isPressed={page.isAppMemoryUseShown}
          color={page.isAppMemoryUseShown ? "#ffc107" : undefined}
          onTap={page.toggleAppMemoryUseDisplay}
        />
      )}
      <TitleAndHistoryArrows page={page} />
      <PageBarButtons page={page} />
    </header>
  );
});

/** Whether the page is an attack in which the user can call their faction for help. */
const canRequestAssist = ({ currentGamePage }: WebViewFullState) => getOpponentIdForAssist(currentGamePage) !== null;

const TitleAndHistoryArrows = observer(({ page }: { page: WebViewFullState }) => {
  const browser = the("WebViewProvider");
  const longPressHandlers = useLongPress(() => showDialog("WebviewShortcutsDialog", { pageToLoadIn: page }));
  const tab = browser.getTabByUid(page.properties.tabUid);
  const showsCustomName = tab?.customNameInTitle && tab.customName !== "";
  const isAssistAvailable = canRequestAssist(page);
  return (
    <div className="k-title-area">
      <button
        type="button"
        className={`k-tap k-title ${isAssistAvailable ? "assists" : ""}`}
        {...getLayoutPartAttribute("browserTitle")}
        title="Page options"
        data-tour="title"
        onClick={page.openUrlDialog}
        {...longPressHandlers}
      >
        {page.isAppMemoryUseShown ? (
          <MemoryWidgetBrowser />
        ) : showsCustomName ? (
          <>
            <Icon path={mdiTab} size="s" color="#dce775" />
            <i className="k-cut">{tab.customName}</i>
          </>
        ) : (
          <span className="k-cut">
            {isAssistAvailable && <small className="k-assist">ASSIST</small>}
            <span>{page.pageTitle || (page.currentUrl || page.properties.url).replace(/^https?:\/\//, "")}</span>
          </span>
        )}
      </button>
      <HistoryArrows />
    </div>
  );
});

/** The "Back" and "Forward" buttons. They are hidden where the bar is too narrow. */
const HistoryArrows = observer(() => {
  const browser = the("WebViewProvider");
  return (
    <div className={`k-arrows ${the("SettingsProvider").browserShowNavArrowsAppbar}`}>
      <IconButton
        icon={mdiArrowLeft}
        label="Back"
        disabled={browser.returnBackPagesNumber() === 0}
        onTap={() => browser.tryGoBack()}
      />
      <IconButton
        icon={mdiArrowRight}
        label="Forward"
        disabled={browser.returnForwardPagesNumber() === 0}
        onTap={() => browser.tryGoForward()}
      />
    </div>
  );
});

/** The bar below a web page in the bottom-bar and dialog styles. */
const BottomBar = observer(({ page }: { page: WebViewFullState }) => {
  const browser = the("WebViewProvider");
  const swipeAndLongPressHandlers = useHistoryAndTabHidingSwipes(page.openUrlDialog);
  const barHandlers = page.textSearch.isSearchActive ? undefined : swipeAndLongPressHandlers;
  const isSplitScreen = browser.webViewSplitActive;
  const isAssistAvailable = canRequestAssist(page);
  let barContent: ReactNode;
  if (page.textSearch.isSearchActive) {
    barContent = <FindBar page={page} fromAppBar={false} />;
  } else {
    barContent = (
      <>
        <IconButton icon={mdiArrowLeft} label="Back" onTap={() => browser.tryGoBack()} />
        <IconButton icon={mdiArrowRight} label="Forward" onTap={() => browser.tryGoForward()} />
        <button
          type="button"
          className="k-tap k-close"
          data-tour="close"
          onClick={isSplitScreen ? page.openUrlDialog : closeBrowserUnlessSplitScreen}
        >
          {!isSplitScreen && <u>CLOSE</u>}
          <small className={isAssistAvailable ? "k-red" : ""} style={isSplitScreen ? { fontSize: 12 } : undefined}>
            {isAssistAvailable ? "ASSIST" : "OPTIONS"}
          </small>
        </button>
        <PageBarButtons page={page} />
      </>
    );
  }
  return (
    <div className="k-low-bar" {...barHandlers} style={{ ...barHandlers?.style, height: bottomBarHeight }}>
      {barContent}
    </div>
  );
});

const FindBar = observer(({ page, fromAppBar }: { page: WebViewFullState; fromAppBar: boolean }) => {
  const { textSearch } = page;
  const fieldRef = useRef<HTMLInputElement>(null);
  // Gives the keyboard back to the web page when the search ends.
  useEffect(() => {
    const previousElement = document.activeElement;
    return () => {
      if (document.activeElement === document.body && previousElement instanceof HTMLElement)
        previousElement.focus({ preventScroll: true });
    };
  }, []);
  // biome-ignore lint/correctness/useExhaustiveDependencies: the field gets the focus each time the search is opened
  useEffect(() => {
    fieldRef.current?.focus();
    fieldRef.current?.select();
  }, [textSearch.openCount]);
  return (
    <>
      <IconButton icon={mdiClose} label="Close search" onTap={() => textSearch.close({ fromAppBar })} />
      <input
        ref={fieldRef}
        className="k-find"
        autoCorrect="off"
        placeholder="What are you looking for?"
        aria-label="Find in page"
        value={textSearch.searchText}
        onChange={(event) => textSearch.setTextWithoutSearching(event.target.value)}
        onKeyDown={(event) => {
          if (event.key === "Escape") textSearch.close({ fromAppBar });
          if (event.key !== "Enter") return;
          textSearch.findAllOrNext(!event.shiftKey);
          // Closes a phone's keyboard, which covers the matches. On a real keyboard, Enter goes on to the next match.
          if (window.matchMedia("(pointer: coarse)").matches) event.currentTarget.blur();
        }}
      />
      <IconButton icon={mdiMagnify} label="Search" onTap={textSearch.findAll} />
      {textSearch.hasNoMatch && (
        <span className="k-none-found" role="status">
          No match
        </span>
      )}
      {textSearch.areArrowsShown && !textSearch.hasNoMatch && (
        <>
          <IconButton icon={mdiArrowUp} label="Match before" onTap={() => textSearch.findNext(false)} />
          <IconButton icon={mdiArrowDown} label="Next match" onTap={() => textSearch.findNext(true)} />
        </>
      )}
    </>
  );
});
