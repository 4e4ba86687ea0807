import { useEffect, useState } from "react";
import { pauseAfterButtonChange } from "../../utils/pause.ts";

/**
 * Returns whether the user can cancel `request`: false for the first half second, so that an accidental second tap on
 * the start button doesn't hit the cancel button that replaces it.
 */
export function useCanCancelAfterHalfSecond(request: object | null): boolean {
  const [noticedRequest, setNoticedRequest] = useState<object | null>(null);
  useEffect(() => {
    if (request) void pauseAfterButtonChange().then(() => setNoticedRequest(request));
  }, [request]);
  return request !== null && request === noticedRequest;
}
