import { useEffect, useState } from "react";

/** What was asked when the view came up; undefined while the answer is on its way. `again` asks once more. */
export function useAsked<T>(ask: () => Promise<T>): [answer: T | undefined, again: () => void] {
  const [round, setRound] = useState(0);
  const [answer, setAnswer] = useState<T>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: asked anew for each round, not for each drawing
  useEffect(() => {
    let isWanted = true;
    setAnswer(undefined);
    void ask().then((value) => isWanted && setAnswer(value));
    return () => {
      isWanted = false;
    };
  }, [round]);
  return [answer, () => setRound(round + 1)];
}
