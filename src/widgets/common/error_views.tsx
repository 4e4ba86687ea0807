import Modal from "@mui/material/Modal";
import { useEffect } from "react";
import { reloadClient } from "../../services/reload_client.ts";
import { getLayoutPartAttribute } from "../../utils/layout_parts.ts";
import { FileLoadError, isHostReachable } from "../../utils/load_app_files.ts";
import { errorText } from "../../utils/log.ts";
import { unawaited } from "../../utils/unawaited.ts";
import type { CaughtErrorWithRetry } from "./error_boundary.tsx";
import { PageFrame } from "./page_frame.tsx";
import { CardErrorMessage, ErrorMessage } from "./status_messages.tsx";

const hostCheckIntervalMs = 2000;

/**
 * Retries a file that failed to load because the host couldn't be reached, as soon as the host answers again. Returns
 * whether it is waiting for that.
 */
function useFileRetryOnReconnect({ error, needsReload, retry }: CaughtErrorWithRetry) {
  const isWaitingForHost = error instanceof FileLoadError && !needsReload;
  useEffect(() => {
    if (!isWaitingForHost) return;
    const retryIfReachable = async () => {
      if (await isHostReachable()) retry();
    };
    const timer = window.setInterval(() => unawaited(retryIfReachable(), "missing file"), hostCheckIntervalMs);
    return () => window.clearInterval(timer);
  }, [isWaitingForHost, retry]);
  return isWaitingForHost;
}

/** Replaces a view that has failed. Shows the error and how to get the view back. */
export function ViewErrorMessage({ viewError }: { viewError: CaughtErrorWithRetry }) {
  const isWaitingForHost = useFileRetryOnReconnect(viewError);
  const { error, needsReload, retry } = viewError;
  const message = isWaitingForHost
    ? "Your computer can't be reached. This opens as soon as it can."
    : error instanceof FileLoadError
      ? "This part of the app didn't load."
      : `There was an error: ${errorText(error)}`;
  return (
    <div className="k-fault">
      <ErrorMessage text={message}>
        <button type="button" onClick={retry}>
          Try again
        </button>
        {needsReload && (
          <button type="button" onClick={reloadClient}>
            Reload the app
          </button>
        )}
      </ErrorMessage>
    </div>
  );
}

/** Replaces a part of the app that has no visible place of its own, such as a background component. */
export function ErrorBarWithReloadButton({ viewError, text }: { viewError: CaughtErrorWithRetry; text: string }) {
  if (useFileRetryOnReconnect(viewError)) return null;
  return (
    <div className="k-lost k-fault" role="alert">
      {text}
      <button type="button" onClick={reloadClient}>
        Reload the app
      </button>
    </div>
  );
}

/** Replaces the whole app after an error. */
export const FullScreenError = ({ error }: { error: unknown }) => (
  <div className="k-cover" {...getLayoutPartAttribute("movingItem")} role="alert">
    <div>
      <h1>Something went wrong</h1>
      <p>{errorText(error)}</p>
      <button type="button" onClick={reloadClient}>
        Reload the app
      </button>
    </div>
  </div>
);

/** Replaces a drawer section or page after an error. Has the usual app bar with the menu or back button. */
export const ViewErrorPage = ({ viewError }: { viewError: CaughtErrorWithRetry }) => (
  <PageFrame title="">
    <ViewErrorMessage viewError={viewError} />
  </PageFrame>
);

export const ViewErrorDialog = ({ viewError, onClose }: { viewError: CaughtErrorWithRetry; onClose(): void }) => (
  <Modal open onClose={onClose}>
    <div className="k-card k-fault-dialog" role="alertdialog" aria-label="Error">
      <ViewErrorMessage viewError={viewError} />
      <button type="button" className="k-tap" onClick={onClose}>
        Close
      </button>
    </div>
  </Modal>
);

/** Replaces a dashboard card after an error. */
export function ViewErrorCard({ viewError, name }: { viewError: CaughtErrorWithRetry; name: string }) {
  useFileRetryOnReconnect(viewError);
  return (
    <section className="k-card k-fault">
      <CardErrorMessage text={`${name}: ${errorText(viewError.error)}`} />
      <button type="button" onClick={viewError.retry}>
        Try again
      </button>
    </section>
  );
}
