import { Component, type ReactNode } from "react";
import { logErrorToCrashlytics } from "../../platform/crash_reports.ts";
import { FileLoadError } from "../../utils/load_app_files.ts";
import { errorText } from "../../utils/log.ts";
import { logToUser } from "../../utils/log_to_user.ts";

export interface CaughtErrorWithRetry {
  error: unknown;
  /** Whether only a reload of the app can help. */
  needsReload: boolean;
  /** Renders the content again. */
  retry(): void;
}

interface Props {
  /** What the boundary contains, for the log. */
  nameInLog: string;
  /** Rendered in place of the content after an error. */
  renderFallback(viewError: CaughtErrorWithRetry): ReactNode;
  children: ReactNode;
}

interface ErrorBoundaryState {
  caughtError: { error: unknown } | null;
  retryCount: number;
}

/**
 * Error boundary. Every section, page, dialog, card and tab has its own, so that an error in one doesn't remove the
 * others.
 */
export class ErrorBoundary extends Component<Props, ErrorBoundaryState> {
  override state: ErrorBoundaryState = { caughtError: null, retryCount: 0 };

  static getDerivedStateFromError(error: unknown): Partial<ErrorBoundaryState> {
    return { caughtError: { error } };
  }
  override componentDidCatch(error: unknown) {
    const { nameInLog } = this.props;
    logToUser(`KUVO Crash at ${nameInLog}: ${errorText(error)}`);
    logErrorToCrashlytics(`KUVO Crash at ${nameInLog}`, error);
  }

  private readonly _retry = () =>
    this.setState(({ retryCount }) => ({ caughtError: null, retryCount: retryCount + 1 }));

  override render() {
    const { caughtError, retryCount } = this.state;
    if (!caughtError) return this.props.children;
    const { error } = caughtError;
    const needsReload = error instanceof FileLoadError ? error.needsReload : retryCount > 0;
    return this.props.renderFallback({ error, needsReload, retry: this._retry });
  }
}
