/** Creates a promise that resolves when scripts can call the app's handlers. Userscripts read it from `window`. */
export function createReadyPromise(object: string, readyEvent: string) {
  const page = window as unknown as Record<string, { ready?: boolean } | undefined> & {
    __KUVO_platformReadyPromise?: Promise<void>;
  };
  page.__KUVO_platformReadyPromise ??= new Promise((done) => {
    if (page[object]?.ready) done();
    else window.addEventListener(readyEvent, () => done(), { once: true });
  });
}
