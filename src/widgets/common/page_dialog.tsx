import { mdiArrowLeft } from "@mdi/js";
import Dialog from "@mui/material/Dialog";
import useMediaQuery from "@mui/material/useMediaQuery";
import { observer } from "mobx-react-lite";
import { type ReactNode, useId } from "react";
import { the } from "../../config/registry.ts";
import { layoutPart } from "../../utils/layout_parts.ts";
import { IconButton } from "./icon_button.tsx";
import { useOpenPage } from "./open_page.ts";
import { PageTitle } from "./page_title.tsx";
import { StorageNotice } from "./storage_notice.tsx";

interface Props {
  title: string;
  /** Icon buttons at the right end of the bar. */
  actions?: ReactNode;
  /** Between bar and content; it doesn't scroll. */
  fixed?: ReactNode;
  /** False: the content brings its own scrolling, such as a long list. */
  scrolls?: boolean;
  /** It makes room for a page of the app, and keeps its state. */
  isAway?: boolean;
  children: ReactNode;
}

/** A page over everything, also over the browser: whole on a phone, a window at the desk. Open it with `ask`. */
export const PageDialog = observer(({ title, actions, fixed, scrolls = true, isAway = false, children }: Props) => {
  const { close } = useOpenPage();
  const isWhole = useMediaQuery("(max-width: 799px)");
  const titleId = useId();
  return (
    <Dialog
      open={!isAway}
      keepMounted
      fullScreen={isWhole}
      onClose={() => close()}
      aria-labelledby={titleId}
      slotProps={{
        paper: {
          sx: {
            bgcolor: "background.default",
            ...(isWhole ? { border: 0, borderRadius: 0 } : { width: 560, height: "80%", overflow: "hidden" }),
          },
        },
      }}
    >
      <div className={`k-page ${the("SettingsProvider").appBarTop ? "" : "k-low"}`}>
        <header className="k-bar" {...layoutPart("titleBar")}>
          <IconButton path={mdiArrowLeft} label="Back" onTap={() => close()} />
          <PageTitle id={titleId} title={title} />
          {actions}
        </header>
        {fixed}
        <main
          className="k-scroll"
          {...layoutPart("scroller")}
          tabIndex={scrolls ? -1 : undefined}
          style={scrolls ? undefined : { overflow: "hidden" }}
        >
          {children}
        </main>
      </div>
      {/* The one of the app lies below. */}
      {isWhole && <StorageNotice />}
    </Dialog>
  );
});
