import { useEffect, useRef, useState } from "react";
import { showToast, type ToastRequest, toastColors } from "../../utils/toasts.ts";

type Run = (work: (cancelled: AbortSignal) => Promise<ToastRequest>) => Promise<boolean>;

/**
 * For what a dialog asks the game to do: a toast says how it went. True: it went well, and the dialog is still there. What
 * failed can be tried again, so until then it keeps what the player typed. What is cancelled in time changes nothing, and
 * needs no toast.
 */
export function useToldWork(onCancel?: () => void): [isBusy: boolean, run: Run, cancel: () => void] {
  const [isBusy, setIsBusy] = useState(false);
  const [cancelling] = useState(() => new AbortController());
  const isHere = useRef(false);
  useEffect(() => {
    isHere.current = true;
    return () => {
      isHere.current = false;
    };
  }, []);
  const run: Run = async (work) => {
    setIsBusy(true);
    try {
      const outcome = await work(cancelling.signal);
      showToast(outcome);
      return isHere.current && outcome.color === toastColors.green;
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
