/*
 * Checks which texts are offered again after a restart, and to which player. The list lives in a
 * module-level stream and in localStorage, so it is emptied after each test.
 */
import { afterEach, expect, test, vi } from "vitest";
import { registerMock } from "../testing.ts";
import { redirectLogTo } from "../utils/log.ts";
import { forgetTextsToCopy, offerTextsToCopy, restoreTextsToCopy, textsToCopyStream } from "./texts_to_copy.ts";

afterEach(forgetTextsToCopy);

const note = { name: "Note", text: "Ask Marta", reason: "" };
const getOfferedTexts = () => textsToCopyStream.value.map(({ text }) => text);

test("offers the texts from before an update of the app, but not what a former player was writing", () => {
  localStorage.setItem("kuvo_replacedTexts", '["a replaced text"]');
  sessionStorage.setItem("kuvo_textsToCopy", '["half a note"]');
  registerMock("UserController", { playerId: 7 });
  offerTextsToCopy([note]);
  restoreTextsToCopy(7);
  expect(getOfferedTexts()).toEqual(["a replaced text", "Ask Marta", "half a note"]);
  // The replaced text was stored without a player id and passes for any player. The other two were
  // tagged with player 7, so they are dropped.
  restoreTextsToCopy(8);
  expect(getOfferedTexts()).toEqual(["a replaced text"]);
});

test("offers a text although the browser has no room for it", () => {
  redirectLogTo(() => undefined);
  // Fails a single write. The stream is set before the storage, so the text is still offered.
  vi.spyOn(localStorage, "setItem").mockImplementationOnce(() => {
    throw new DOMException("full", "QuotaExceededError");
  });
  offerTextsToCopy([note]);
  expect(getOfferedTexts()).toEqual(["Ask Marta"]);
});
