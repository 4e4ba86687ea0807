import { useEffect, useRef, useState } from "react";
import { showToast, type ToastRequest, toastPalette } from "../../utils/toasts.ts";

type RunRequestAndShowToast = (sendRequest: (cancelSignal: AbortSignal) => Promise<ToastRequest>) => Promise<boolean>;

/**
 * Runs requests for a dialog and shows the outcome as a toast. `runRequest` returns true if the request has succeeded
 * and the dialog is still open; the dialog can then close itself. After a failure it should stay open with the user's
 * input, so that they can try again. Cancelled requests show no toast.
 */
export function useRequestWithResultToast(
  onCancel?: () => void,
): [isBusy: boolean, runRequest: RunRequestAndShowToast, cancelRequest: () => void] {
  const [isBusy, setIsBusy] = useState(false);
  const [abortController] = useState(() => new AbortController());
  const isMounted = useRef(false);
  useEffect(() => {
    isMounted.current = true;
    return () => {
      isMounted.current = false;
    };
  }, []);
  const runRequest: RunRequestAndShowToast = async (sendRequest) => {
    setIsBusy(true);
    try {
      const outcome = await sendRequest(abortController.signal);
      showToast(outcome);
      return isMounted.current && outcome.color === toastPalette.green;
    } catch (error) {
      if (error === abortController.signal.reason) return false;
      throw error;
    } finally {
      setIsBusy(false);
    }
  };
  const cancelRequest = () => {
    abortController.abort();
    onCancel?.();
  };
  return [isBusy, runRequest, cancelRequest];
}
