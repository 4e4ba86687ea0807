import { useEffect, useState } from "react";

/**
 * Sends a request when the view appears. Returns the response, or undefined while loading, and a function that repeats
 * the request.
 */
export function useRequest<T>(request: () => Promise<T>): [response: T | undefined, retry: () => void] {
  const [round, setRound] = useState(0);
  const [answer, setAnswer] = useState<T>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: repeats the request only when the round changes, not on every render
  useEffect(() => {
    let isWanted = true;
    setAnswer(undefined);
    void request().then((value) => isWanted && setAnswer(value));
    return () => {
      isWanted = false;
    };
  }, [round]);
  return [answer, () => setRound(round + 1)];
}
