import { mdiArrowLeft } from "@mdi/js";
import Dialog from "@mui/material/Dialog";
import useMediaQuery from "@mui/material/useMediaQuery";
import { observer } from "mobx-react-lite";
import { type ReactNode, useId } from "react";
import { the } from "../../config/registry.ts";
import { getLayoutPartAttribute } from "../../utils/layout_parts.ts";
import { IconButton } from "./icon_button.tsx";
import { usePageHandle } from "./page_handle.ts";
import { PageTitle } from "./page_title.tsx";
import { UnsavedOrDamagedDataNotice } from "./storage_notice.tsx";

interface Props {
  title: string;
  /** Icon buttons at the right end of the bar. */
  appBarButtons?: ReactNode;
  /** Content between the bar and the scrolling part. */
  fixedContent?: ReactNode;
  /** False if the content scrolls by itself, such as a long list. */
  isScrolledByDialog?: boolean;
  /** Hides the dialog while the app shows another page, but keeps its state. */
  isHidden?: boolean;
  children: ReactNode;
}

/**
 * A dialog that looks like a page and covers everything, including the browser. It fills the screen on phones and is a
 * window on larger screens. Opened with `Navigation.openDialog`.
 */
export const PageDialog = observer(
  ({ title, appBarButtons, fixedContent, isScrolledByDialog = true, isHidden = false, children }: Props) => {
    const { close } = usePageHandle();
    const isFullScreen = useMediaQuery("(max-width: 799px)");
    const titleId = useId();
    return (
      <Dialog
        open={!isHidden}
        keepMounted
        fullScreen={isFullScreen}
        onClose={() => close()}
        aria-labelledby={titleId}
        slotProps={{
          paper: {
            sx: {
              bgcolor: "background.default",
              ...(isFullScreen ? { border: 0, borderRadius: 0 } : { width: 560, height: "80%", overflow: "hidden" }),
            },
          },
        }}
      >
        <div className={`k-page ${the("SettingsProvider").appBarTop ? "" : "k-low"}`}>
          <header className="k-bar" {...getLayoutPartAttribute("titleBar")}>
            <IconButton icon={mdiArrowLeft} label="Back" onTap={() => close()} />
            <PageTitle id={titleId} title={title} />
            {appBarButtons}
          </header>
          {fixedContent}
          <main
            className="k-scroll"
            {...getLayoutPartAttribute("scroller")}
            tabIndex={isScrolledByDialog ? -1 : undefined}
            style={isScrolledByDialog ? undefined : { overflow: "hidden" }}
          >
            {children}
          </main>
        </div>
        {/* Repeats the `UnsavedOrDamagedDataNotice`, because a full-screen dialog covers the app's own. */}
        {isFullScreen && <UnsavedOrDamagedDataNotice />}
      </Dialog>
    );
  },
);
