import { expect, test } from "vitest";
import { createPageScriptHelpers } from "../../page/page_script_helpers.ts";
import { highlightChatMessagesWithWords } from "./chat_highlight.ts";

test("highlights messages with a chosen word and outlines the user's own, also later ones", async () => {
  document.body.innerHTML = `<div id="chatRoot"><div class="chat-box-body__a"></div></div>`;
  const addMessage = (text: string) => {
    const messageBox = document.createElement("p");
    messageBox.className = "chat-box-message__box__a";
    messageBox.textContent = text;
    document.querySelector(".chat-box-body__a")!.append(messageBox);
  };
  const getHighlightClasses = () =>
    Array.from(document.querySelectorAll("p"), ({ className }) => className.replace(/.*__a ?|kuvo-chat-/g, ""));
  const waitForUpdate = () => new Promise((done) => setTimeout(done, 10));
  const abortController = new AbortController();
  addMessage("Mara: hello");
  addMessage("Otter: hi mara, a CATastrophe");
  addMessage("Mara Otter: a dog: nothing");
  highlightChatMessagesWithWords(createPageScriptHelpers(abortController.signal), ["Mara", "cat"], "red", "red");
  expect(getHighlightClasses()).toEqual(["outline", "highlight", ""]);
  addMessage("Fox: cat?");
  await waitForUpdate();
  expect(getHighlightClasses()).toEqual(["outline", "highlight", "", "highlight"]);
  abortController.abort();
  addMessage("Fox: cat!");
  await waitForUpdate();
  expect(getHighlightClasses().at(-1)).toBe("");
});
