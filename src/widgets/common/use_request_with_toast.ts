import { useEffect, useRef, useState } from "react";
import { showToast, type ToastRequest, toastPalette } from "../../utils/toasts.ts";

type RunRequestAndShowToast = (sendRequest: () => Promise<ToastRequest>) => Promise<boolean>;

/**
 * Runs requests for a dialog and shows the outcome as a toast. `runRequest` returns true if the request has succeeded
 * and the dialog is still open; the dialog can then close itself. After a failure it should stay open with the user's
 * input, so that they can try again.
 */
export function useRequestWithResultToast(): [isBusy: boolean, runRequest: RunRequestAndShowToast] {
  const [isBusy, setIsBusy] = useState(false);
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
      const outcome = await sendRequest();
      showToast(outcome);
      return isMounted.current && outcome.color === toastPalette.green;
    } finally {
      setIsBusy(false);
    }
  };
  return [isBusy, runRequest];
}
