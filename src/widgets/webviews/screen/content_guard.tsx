/*
 * Keeps an error thrown while the browser renders from taking down the app around it. React first
 * turns the error into state, so the next render shows a message below a bar with a back button
 * instead of the children, and then reports the error to the crash log and the user.
 */
import { mdiArrowLeft } from "@mdi/js";
import { Component, type ReactNode } from "react";
import { the } from "../../../config/registry.ts";
import { logErrorToCrashlytics } from "../../../utils/crash_reports.ts";
import { errorText } from "../../../utils/log.ts";
import { logToUser } from "../../../utils/log_to_user.ts";
import { IconButton } from "../../common/icon_button.tsx";

/** The browser without any page: the player can always go back to the app. */
export function Bare({ children }: { children: ReactNode }) {
  const close = () => {
    the("WebViewProvider").browserShowInForeground = false;
  };
  return (
    <div className="k-web k-bare">
      <header className="k-bar">
        <IconButton path={mdiArrowLeft} label="Back to the app" onTap={close} />
      </header>
      {children}
    </div>
  );
}

/** When the browser breaks, the app beside it goes on. */
export class ContentGuard extends Component<{ children: ReactNode }, { fault?: unknown }> {
  override state: { fault?: unknown } = {};
  static getDerivedStateFromError(fault: unknown) {
    return { fault };
  }
  /**
   * Reporting is a side effect, so it waits for this method, which React calls after the commit;
   * getDerivedStateFromError runs during rendering and must stay pure.
   */
  override componentDidCatch(error: unknown) {
    logErrorToCrashlytics("KUVO Crash at StackView load", error);
    logToUser(`KUVO Crash at StackView load: ${errorText(error)}`);
  }
  override render() {
    // Tests for the key and not its value, as code can also throw undefined or null.
    if (!("fault" in this.state)) return this.props.children;
    return (
      <Bare>
        <p role="alert">
          There was an error loading the content: {errorText(this.state.fault)}
          {"\n\n"}Please reset your browser cache in Settings / Advanced Browser Settings and try again
          {"\n\n"}If it reoccurs, you might have to force close the app and relaunch
        </p>
      </Bare>
    );
  }
}
