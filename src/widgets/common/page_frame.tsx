import { mdiArrowLeft, mdiMenu } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { type ReactNode, type Ref, useEffect, useId, useRef } from "react";
import { the } from "../../config/registry.ts";
import { layoutPart } from "../../utils/layout_parts.ts";
import { NotificationBell } from "../notifications/notification_bell.tsx";
import { IconButton } from "./icon_button.tsx";
import { KuvoBrowserIcon } from "./kuvo_browser_icon.tsx";
import { useGoBack, useOpenPage } from "./open_page.ts";
import { PageTitle } from "./page_title.tsx";
import { SplitScreenButton } from "./split_screen_button.tsx";
import { takeKeyboard } from "./take_keyboard.ts";

interface Props {
  title: ReactNode;
  /** Icon buttons at the right end of the bar. */
  actions?: ReactNode;
  /** Takes the place of title and buttons, for example a search field. */
  bar?: ReactNode;
  /** Between bar and content; it doesn't scroll. */
  fixed?: ReactNode;
  /** At the page's lower edge: a `FilterBar`. */
  foot?: ReactNode;
  /** What "back" does instead of closing the page. */
  onBack?(): void;
  scrollRef?: Ref<HTMLDivElement>;
  /** False: the content brings its own scrolling, such as a long list. */
  scrolls?: boolean;
  children: ReactNode;
}

/**
 * A page of the app side: its bar, at the top or at the bottom as the player likes, and its content. A drawer section
 * has the menu button, a page over a section the way back.
 */
export const PageFrame = observer((props: Props) => {
  const { title, actions, bar, fixed, foot, onBack, scrollRef, scrolls = true, children } = props;
  const settings = the("SettingsProvider");
  const { id, close } = useOpenPage();
  const back = onBack ?? close;
  const page = useRef<HTMLDivElement>(null);
  const titleId = useId();

  useEffect(() => {
    // Nobody in particular has it, or the page's own place had it before the page came.
    if (document.activeElement?.contains(page.current)) takeKeyboard(page.current);
  }, []);

  useGoBack(id, back);

  return (
    <div ref={page} className={`k-page ${settings.appBarTop ? "" : "k-low"}`}>
      <header className="k-bar" {...layoutPart("titleBar")}>
        {bar ?? (
          <>
            {id === undefined ? (
              <IconButton path={mdiMenu} label="Menu" onTap={() => settings.openDrawerRequests.add("menu")} />
            ) : (
              <IconButton path={mdiArrowLeft} label="Back" onTap={() => back()} />
            )}
            {id === undefined && <KuvoBrowserIcon />}
            {id === undefined && <SplitScreenButton />}
            {title === "" ? <span className="k-grow" /> : <PageTitle id={titleId} title={title} />}
            {id === undefined && <NotificationBell onlyNews />}
            {actions}
          </>
        )}
      </header>
      {fixed}
      <main
        className="k-scroll"
        {...layoutPart("scroller")}
        aria-labelledby={titleId}
        ref={scrollRef}
        tabIndex={scrolls ? -1 : undefined}
        style={scrolls ? undefined : { overflow: "hidden" }}
      >
        {children}
      </main>
      {foot && <footer className="k-foot">{foot}</footer>}
    </div>
  );
});
