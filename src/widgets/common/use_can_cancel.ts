import { useEffect, useState } from "react";
import { pauseUntilNoticed } from "../../utils/pause.ts";

/**
 * Returns whether the user can cancel `work`: false for the first half second, so that an accidental second tap on the
 * start button doesn't hit the cancel button that replaces it.
 */
export function useCanCancel(work: object | null): boolean {
  const [noticedWork, setNoticedWork] = useState<object | null>(null);
  useEffect(() => {
    if (work) void pauseUntilNoticed().then(() => setNoticedWork(work));
  }, [work]);
  return work !== null && work === noticedWork;
}
