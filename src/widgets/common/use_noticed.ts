import { useEffect, useState } from "react";
import { untilSeen } from "../../utils/pause.ts";

/** For a button that comes where the player has just tapped to begin something, and ends it: they may be tapping again. */
export function useNoticed(work: object | null): boolean {
  const [noticed, setNoticed] = useState<object | null>(null);
  useEffect(() => {
    if (work) void untilSeen().then(() => setNoticed(work));
  }, [work]);
  return work !== null && work === noticed;
}
