import { useEffect, useState } from "react";

/**
 * Sends a request when the view appears. Returns the response, or undefined while loading, and a function that repeats
 * the request.
 */
export function useResponseAndRetry<T>(request: () => Promise<T>): [response: T | undefined, retry: () => void] {
  const [requestNumber, setRequestNumber] = useState(0);
  const [response, setResponse] = useState<T>();
  // biome-ignore lint/correctness/useExhaustiveDependencies: repeats the request only when `requestNumber` changes, not on every render
  useEffect(() => {
    let isCurrentRequest = true;
    setResponse(undefined);
    void request().then((value) => isCurrentRequest && setResponse(value));
    return () => {
      isCurrentRequest = false;
    };
  }, [requestNumber]);
  return [response, () => setRequestNumber(requestNumber + 1)];
}
