import { useEffect, useState } from "react";
import { pauseUntilNoticed } from "../../utils/pause.ts";

/**
 * Returns false for the first half second of `work`. For a button that cancels the work and appears where the user has
 * just tapped to start it: a second tap must not cancel it.
 */
export function useCanCancel(work: object | null): boolean {
  const [noticedWork, setNoticedWork] = useState<object | null>(null);
  useEffect(() => {
    if (work) void pauseUntilNoticed().then(() => setNoticedWork(work));
  }, [work]);
  return work !== null && work === noticedWork;
}
