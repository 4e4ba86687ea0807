/*
 * Sends real click events through a test document to check that a tap is taken over only when a
 * profile link, an honour image and an open mini profile come together, and that aborting the
 * signal removes the listener.
 */
import { expect, test, vi } from "vitest";
import { watchMiniProfiles } from "./mini_profile.ts";

test("only the honour bar of an open mini profile leads to a new tab", () => {
  const callHandler = vi.fn();
  Reflect.set(window, "app", { callHandler });
  const site = "https://a.test/";
  const on = new AbortController();
  watchMiniProfiles(on.signal, "app", `${site}profiles.php?`, `${site}images/honors`);
  document.body.innerHTML = `
    <a href="${site}profiles.php?XID=7"><img id="honor" src="${site}images/honors/1.png"></a>
    <a href="${site}profiles.php?XID=7"><img id="face" src="${site}face.png"></a>
    <a href="${site}city.php"><img id="city" src="${site}images/honors/1.png"></a>
    <p id="mini"></p>`;
  /** Whether the page itself goes on with the tap. */
  const tap = (id: string) =>
    document.getElementById(id)!.dispatchEvent(new MouseEvent("click", { bubbles: true, cancelable: true }));
  expect(tap("honor")).toBe(true);
  document.getElementById("mini")!.className = "profile-mini-_wrapper_1x";
  // `dispatchEvent` returns false once a listener has called `preventDefault`: the face has no
  // honour image and the city link no profile address, so both taps stay with the page.
  expect([tap("face"), tap("city"), tap("honor")]).toEqual([true, true, false]);
  expect(callHandler.mock.calls).toEqual([["KUVO_openProfileInNewTab", `${site}profiles.php?XID=7`]]);
  on.abort();
  expect(tap("honor")).toBe(true);
});
