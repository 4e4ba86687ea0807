import { expect, test, vi } from "vitest";
import { openNewTabOnHonorBarTap } from "./mini_profile.ts";

test("opens a new tab only for the honour bar of an open mini profile", () => {
  const callHandler = vi.fn();
  Reflect.set(window, "app", { callHandler });
  const siteUrl = "https://a.test/";
  const abortController = new AbortController();
  openNewTabOnHonorBarTap(abortController.signal, "app", `${siteUrl}profiles.php?`, `${siteUrl}images/honors`);
  document.body.innerHTML = `
    <a href="${siteUrl}profiles.php?XID=7"><img id="honor" src="${siteUrl}images/honors/1.png"></a>
    <a href="${siteUrl}profiles.php?XID=7"><img id="face" src="${siteUrl}face.png"></a>
    <a href="${siteUrl}city.php"><img id="city" src="${siteUrl}images/honors/1.png"></a>
    <p id="mini"></p>`;
  /** Taps an element. Returns false if the app's script has intercepted the tap. */
  const tap = (id: string) =>
    document.getElementById(id)!.dispatchEvent(new MouseEvent("click", { bubbles: true, cancelable: true }));
  expect(tap("honor")).toBe(true);
  document.getElementById("mini")!.className = "profile-mini-_wrapper_1x";
  expect([tap("face"), tap("city"), tap("honor")]).toEqual([true, true, false]);
  expect(callHandler.mock.calls).toEqual([["KUVO_openProfileInNewTab", `${siteUrl}profiles.php?XID=7`]]);
  abortController.abort();
  expect(tap("honor")).toBe(true);
});
