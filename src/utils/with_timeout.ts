/**
 * Waits for `work`, and throws the error `timeoutError` if that takes longer than `ms`. The work itself isn't
 * cancelled.
 */
export function withTimeout<T>(work: Promise<T>, ms: number, timeoutError: Error): Promise<T> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const timeoutPromise = new Promise<never>((_, fail) => {
    timer = setTimeout(() => fail(timeoutError), ms);
  });
  return Promise.race([work, timeoutPromise]).finally(() => clearTimeout(timer));
}
