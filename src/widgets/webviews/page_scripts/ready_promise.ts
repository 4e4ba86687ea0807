/** Defines a promise on `window` that resolves when userscripts can call the app's handlers. */
export function defineReadyPromise(bridgeName: string, readyEvent: string) {
  const page = window as unknown as Record<string, { ready?: boolean } | undefined> & {
    __KUVO_platformReadyPromise?: Promise<void>;
  };
  page.__KUVO_platformReadyPromise ??= new Promise((done) => {
    if (page[bridgeName]?.ready) done();
    else window.addEventListener(readyEvent, () => done(), { once: true });
  });
}
