import { useEffect, useRef, useState } from "react";
import { showToast, type ToastRequest, toastColors } from "../../utils/toasts.ts";

type RunRequest = (work: (cancelled: AbortSignal) => Promise<ToastRequest>) => Promise<boolean>;

/**
 * Runs requests for a dialog and shows the outcome as a toast. `run` returns true if the request has succeeded and the
 * dialog is still open. After a failure the dialog stays open with the user's input, so that they can try again.
 * Cancelled requests show no toast.
 */
export function useRequestWithToast(onCancel?: () => void): [isBusy: boolean, run: RunRequest, cancel: () => void] {
  const [isBusy, setIsBusy] = useState(false);
  const [cancelling] = useState(() => new AbortController());
  const isMounted = useRef(false);
  useEffect(() => {
    isMounted.current = true;
    return () => {
      isMounted.current = false;
    };
  }, []);
  const run: RunRequest = async (work) => {
    setIsBusy(true);
    try {
      const outcome = await work(cancelling.signal);
      showToast(outcome);
      return isMounted.current && outcome.color === toastColors.green;
    } catch (error) {
      if (error === cancelling.signal.reason) return false;
      throw error;
    } finally {
      setIsBusy(false);
    }
  };
  const cancel = () => {
    cancelling.abort();
    onCancel?.();
  };
  return [isBusy, run, cancel];
}
