/** Waits for `work`, and throws the error `late` if that takes longer than `ms`. The work itself isn't cancelled. */
export function withTimeout<T>(work: Promise<T>, ms: number, late: Error): Promise<T> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const isLate = new Promise<never>((_, fail) => {
    timer = setTimeout(() => fail(late), ms);
  });
  return Promise.race([work, isLate]).finally(() => clearTimeout(timer));
}
