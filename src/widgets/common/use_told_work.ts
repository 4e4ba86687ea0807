import { useEffect, useRef, useState } from "react";
import { showToast, type ToastRequest, toastColors } from "../../utils/toasts.ts";

type Run = (work: () => Promise<ToastRequest>) => Promise<boolean>;

/**
 * For what a dialog asks the game to do: a toast says how it went. True: it went well, and the dialog is still there. What
 * failed can be tried again, so until then it keeps what the player typed.
 */
export function useToldWork(): [isBusy: boolean, run: Run] {
  const [isBusy, setIsBusy] = useState(false);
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
      const outcome = await work();
      showToast(outcome);
      return isHere.current && outcome.color === toastColors.green;
    } finally {
      setIsBusy(false);
    }
  };
  return [isBusy, run];
}
