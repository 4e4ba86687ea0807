import { expect, test } from "vitest";
import { highlightChat } from "./chat_highlight.ts";
import { createPageKit } from "./page_kit.ts";

test("highlights messages with a chosen word and outlines the user's own, also later ones", async () => {
  document.body.innerHTML = `<div id="chatRoot"><div class="chat-box-body__a"></div></div>`;
  const say = (text: string) => {
    const box = document.createElement("p");
    box.className = "chat-box-message__box__a";
    box.textContent = text;
    document.querySelector(".chat-box-body__a")!.append(box);
  };
  const marks = () =>
    Array.from(document.querySelectorAll("p"), ({ className }) => className.replace(/.*__a ?|kuvo-chat-/g, ""));
  const drawn = () => new Promise((done) => setTimeout(done, 10));
  const on = new AbortController();
  say("Mara: hello");
  say("Otter: hi mara, a CATastrophe");
  say("Mara Otter: a dog: nothing");
  highlightChat(createPageKit(on.signal), ["Mara", "cat"], "red", "red");
  expect(marks()).toEqual(["outline", "highlight", ""]);
  say("Fox: cat?");
  await drawn();
  expect(marks()).toEqual(["outline", "highlight", "", "highlight"]);
  on.abort();
  say("Fox: cat!");
  await drawn();
  expect(marks().at(-1)).toBe("");
});
