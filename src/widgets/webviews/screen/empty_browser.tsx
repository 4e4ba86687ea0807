/*
 * Supplies a frame for times when the browser has no web page to show, and a view that puts a
 * caught error into it. The back button only takes the browser out of the foreground.
 */
import { mdiArrowLeft } from "@mdi/js";
import type { ReactNode } from "react";
import { the } from "../../../config/registry.ts";
import { getLayoutPartAttribute } from "../../../utils/layout_parts.ts";
import type { CaughtErrorWithRetry } from "../../common/error_boundary.tsx";
import { ViewErrorMessage } from "../../common/error_views.tsx";
import { IconButton } from "../../common/icon_button.tsx";

/** The browser without a web page. Its bar has a button that returns to the app. */
export function BrowserPlaceholder({ children }: { children: ReactNode }) {
  const close = () => {
    the("WebViewProvider").browserShowInForeground = false;
  };
  return (
    <div className="k-web k-bare" data-theme="extraDark">
      <header className="k-bar" {...getLayoutPartAttribute("titleBar")}>
        <IconButton icon={mdiArrowLeft} label="Back to the app" onTap={close} />
      </header>
      {children}
    </div>
  );
}

/**
 * The error object comes with a way to retry and is handed on whole to ViewErrorMessage.
 */
export const BrowserErrorView = ({ viewError }: { viewError: CaughtErrorWithRetry }) => (
  <BrowserPlaceholder>
    <ViewErrorMessage viewError={viewError} />
  </BrowserPlaceholder>
);
