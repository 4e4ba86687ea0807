/** Fails with this error once the time is over; the work itself goes on. */
export function inTime<T>(work: Promise<T>, ms: number, late: Error): Promise<T> {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const isLate = new Promise<never>((_, fail) => {
    timer = setTimeout(() => fail(late), ms);
  });
  return Promise.race([work, isLate]).finally(() => clearTimeout(timer));
}
