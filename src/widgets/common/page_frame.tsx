import { mdiArrowLeft, mdiMenu } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { type ReactNode, type Ref, useEffect, useId, useRef } from "react";
import { the } from "../../config/registry.ts";
import { getLayoutPartAttribute } from "../../utils/layout_parts.ts";
import { NotificationBell } from "../notifications/notification_bell.tsx";
import { focusPageContent } from "./focus_page.ts";
import { IconButton } from "./icon_button.tsx";
import { KuvoBrowserIcon } from "./kuvo_browser_icon.tsx";
import { useBackHandlerWhileOnTop, usePageHandle } from "./page_handle.ts";
import { PageTitle } from "./page_title.tsx";
import { SplitScreenButton } from "./split_screen_button.tsx";

interface Props {
  title: ReactNode;
  /** Icon buttons at the right end of the bar. */
  appBarButtons?: ReactNode;
  /** Replaces the bar's title and buttons, for example with a search field. */
  customBarContent?: ReactNode;
  /** Content between the bar and the scrolling part. */
  fixedContent?: ReactNode;
  /** Content at the page's lower edge, such as a `FilterBarWithSheet`. */
  footer?: ReactNode;
  /** Replaces the default action of "back", which closes the page. */
  onBackInsteadOfClosing?(): void;
  scrollRef?: Ref<HTMLDivElement>;
  /** False if the content scrolls by itself, such as a long list. */
  isScrolledByFrame?: boolean;
  children: ReactNode;
}

/**
 * Frame of an app page: the app bar with title and buttons, and the content. The bar stands at the top or bottom edge,
 * as set by the user. Drawer sections have a menu button, pages opened over a section a back button.
 */
export const PageFrame = observer((props: Props) => {
  const {
    title,
    appBarButtons,
    customBarContent,
    fixedContent,
    footer,
    onBackInsteadOfClosing,
    scrollRef,
    isScrolledByFrame = true,
    children,
  } = props;
  const settings = the("SettingsProvider");
  const { id, close } = usePageHandle();
  const goBack = onBackInsteadOfClosing ?? close;
  const pageRef = useRef<HTMLDivElement>(null);
  const titleId = useId();

  useEffect(() => {
    // Takes the focus only if the body or an element around the page has it, not a field elsewhere.
    if (document.activeElement?.contains(pageRef.current)) focusPageContent(pageRef.current);
  }, []);

  useBackHandlerWhileOnTop(id, goBack);

  return (
    <div ref={pageRef} className={`k-page ${settings.appBarTop ? "" : "k-low"}`}>
      <header className="k-bar" {...getLayoutPartAttribute("titleBar")}>
        {customBarContent ?? (
          <>
            {id === undefined ? (
              <IconButton
                icon={mdiMenu}
                label="Menu"
                onTap={() => settings.openDrawerRequests.emitInMicrotask("menu")}
              />
            ) : (
              <IconButton icon={mdiArrowLeft} label="Back" onTap={() => goBack()} />
            )}
            {id === undefined && <KuvoBrowserIcon />}
            {id === undefined && <SplitScreenButton />}
            {title === "" ? <span className="k-grow" /> : <PageTitle id={titleId} title={title} />}
            {id === undefined && <NotificationBell isHiddenWithoutNews />}
            {appBarButtons}
          </>
        )}
      </header>
      {fixedContent}
      <main
        className="k-scroll"
        {...getLayoutPartAttribute("scroller")}
        aria-labelledby={titleId}
        ref={scrollRef}
        tabIndex={isScrolledByFrame ? -1 : undefined}
        style={isScrolledByFrame ? undefined : { overflow: "hidden" }}
      >
        {children}
      </main>
      {footer && <footer className="k-foot">{footer}</footer>}
    </div>
  );
});
