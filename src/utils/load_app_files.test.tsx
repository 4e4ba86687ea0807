/*
 * Tests delayed imports and preloading without a network: `load` is a mock, and the tests dispatch
 * the links' events themselves. The connection state lives in the imported module and outlasts a
 * test, so it is set back after each one.
 */
import { afterEach, expect, test, vi } from "vitest";
import { importAppFile, importOnceHostConnected, preloadFiles, setHostConnected } from "./load_app_files.ts";

afterEach(() => {
  setHostConnected(true);
  vi.useRealTimers();
  document.body.replaceChildren();
});

/** Adds the links of files that can be preloaded. `countPreloads` returns how many of them the browser is told to load. */
function addFileLinks(count: number) {
  document.body.innerHTML = '<link rel="ahead">'.repeat(count);
  const links = [...document.querySelectorAll("link")];
  return { links, countPreloads: () => links.filter(({ rel }) => rel === "modulepreload").length };
}

test("imports a new file once the host is back, and reports that it is away if that takes long", async () => {
  vi.useFakeTimers();
  const load = vi.fn(async () => "module");
  const importFile = (path = "a.js") =>
    importAppFile(() => importOnceHostConnected(load, `()=>import("./${path}").then(e=>e.t)`));
  setHostConnected(false);
  const shortlyDelayedImport = importFile();
  await vi.advanceTimersByTimeAsync(1000);
  expect(load).not.toHaveBeenCalled();
  setHostConnected(true);
  expect(await shortlyDelayedImport).toBe("module");

  setHostConnected(false);
  // The first import has recorded the path of a.js, so this one runs although the host is away.
  expect(await importFile()).toBe("module");
  // b.js is new, so it waits 3000 ms and fails without calling `load`. The expectation is attached
  // before time advances, so that the rejection is handled.
  const failedImport = expect(importFile("b.js")).rejects.toMatchObject({ needsReload: false });
  await vi.advanceTimersByTimeAsync(5000);
  await failedImport;
  expect(load).toHaveBeenCalledTimes(2);
});

test("preloads two files at a time, and those that failed once more at the end, after a pause", () => {
  vi.useFakeTimers();
  const { links, countPreloads } = addFileLinks(5);
  preloadFiles();
  expect(countPreloads()).toBe(2);
  links[1]!.dispatchEvent(new Event("error"));
  expect(countPreloads()).toBe(1);
  vi.advanceTimersByTime(2000);
  // Link 1 went to the end of the queue, so link 2 took the free place after 2000 ms.
  expect(links.map(({ rel }) => rel)).toEqual(["modulepreload", "ahead", "modulepreload", "ahead", "ahead"]);
  // The loads of 0 and 2 start 3 and 4, then the load of 3 starts link 1 again.
  for (const index of [0, 2, 3, 4]) links[index]!.dispatchEvent(new Event("load"));
  expect(countPreloads()).toBe(5);
});

test("preloads nothing while the host is away", async () => {
  const { links, countPreloads } = addFileLinks(3);
  preloadFiles();
  setHostConnected(false);
  links[0]!.dispatchEvent(new Event("load"));
  await Promise.resolve();
  // Link 0 has loaded, but link 2 must wait for the host.
  expect(countPreloads()).toBe(2);
  setHostConnected(true);
  await vi.waitFor(() => expect(countPreloads()).toBe(3));
});
