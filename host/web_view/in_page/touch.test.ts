import { Window } from "happy-dom";
import { afterEach, expect, test, vi } from "vitest";
import type { PageScriptMessage } from "../told_by_page.ts";
import { documentEvents } from "./document_events.ts";
import { type Tools, tools } from "./tools.ts";
import { touch } from "./touch.ts";

afterEach(() => void vi.unstubAllGlobals());

/** Replaces the global objects of this process by those of a test page. */
function openPage(html: string) {
  const page = new Window();
  const { document, Element, HTMLElement, HTMLImageElement, HTMLInputElement, HTMLTextAreaElement } = page;
  const globals = { document, Element, HTMLElement, HTMLImageElement, HTMLInputElement, HTMLTextAreaElement };
  const { Document, HTMLFormElement, getComputedStyle, MutationObserver, PointerEvent, ShadowRoot, Text } = page;
  const all = {
    ...globals,
    Document,
    HTMLFormElement,
    getComputedStyle,
    MutationObserver,
    PointerEvent,
    ShadowRoot,
    Text,
    window: page,
    top: page,
  };
  for (const [name, value] of Object.entries(all)) vi.stubGlobal(name, value);
  const visualViewport = { pageTop: 0, offsetLeft: 0, offsetTop: 0, scale: 1, addEventListener: () => undefined };
  Object.assign(page, { visualViewport });
  document.body.innerHTML = html;
  return document;
}

/** Adds functions that documents in this process lack. */
const extend = (document: object, functions: object) => Object.assign(Object.getPrototypeOf(document), functions);

/** Whether a finger that starts on `#at` and moves down may refresh the page. */
async function mayPull(html: string, { keeps = "" } = {}): Promise<boolean> {
  const document = openPage(html);
  for (const box of document.querySelectorAll("div")) {
    const scrollTop = { value: Number(box.getAttribute("data-top")) };
    Object.defineProperties(box, { clientHeight: { value: 100 }, scrollHeight: { value: 500 }, scrollTop });
  }
  const component = document.querySelector("#component")?.attachShadow({ mode: "open" });
  const at = component?.appendChild(document.createElement("p"));
  const path: unknown[] = [];
  for (let node: unknown = at ?? document.querySelector("#at"); node; ) {
    path.push(node);
    const { parentNode, host } = node as { parentNode: unknown; host?: unknown };
    node = parentNode ?? host;
  }

  const told: PageScriptMessage[] = [];
  const heard = new Map<string, (event: unknown) => void>();
  touch({
    ...tools(""),
    tell: (news: PageScriptMessage) => told.push(news),
    listen: (type: string, listener: (event: unknown) => void) => heard.set(type, listener),
    createReporter: () => ({ tell: () => undefined }),
  } as unknown as Tools);
  for (const type of ["touchstart", "touchmove"]) {
    const event = { isTrusted: true, defaultPrevented: false, touches: [{}], composedPath: () => path };
    heard.get(type)!(event);
    event.defaultPrevented = type === keeps;
    await new Promise((done) => setTimeout(done, 5));
  }
  return told.some(({ is }) => is === "pulls");
}

test("refreshes by pulling down only if nothing under the finger scrolls or follows it", async () => {
  const chat = "overflow-y: auto; flex-direction: column-reverse";
  const cases = {
    "a text": [`<p id="at">`, true],
    "a box at its top": [`<div data-top="0"><p id="at">`, true],
    "a scrolled box": [`<div data-top="50"><p id="at">`, false],
    "a component in a scrolled box": [`<div data-top="50"><p id="component">`, false],
    "a chat at its lower end": [`<div style="${chat}" data-top="0"><p id="at">`, false],
    "a chat at its upper end": [`<div style="${chat}" data-top="-400"><p id="at">`, true],
    "a map": [`<div style="touch-action: none"><p id="at">`, false],
    "a row of pictures": [`<div style="touch-action: pan-y"><p id="at">`, true],
  } as const;
  const found: Record<string, boolean> = {};
  for (const [name, [html]] of Object.entries(cases)) found[name] = await mayPull(html);
  expect(found).toEqual(Object.fromEntries(Object.entries(cases).map(([name, [, may]]) => [name, may])));
  // Only a script of the web page reveals a game or a sortable list under the finger.
  for (const keeps of ["touchstart", "touchmove"]) expect(await mayPull(`<p id="at">`, { keeps })).toBe(false);
});

test("offers to paste after a long press on a field, even if there is nothing to select", () => {
  const price = `<input id="price" type="number" value="5">`;
  const document = openPage(`<b>copied</b><p id="letter" contenteditable="true"></p><input id="name">${price}`);
  const told: PageScriptMessage[] = [];
  vi.stubGlobal("tell", (text: string) => told.push(JSON.parse(text)));
  extend(document, { caretPositionFromPoint: () => null });
  const finger = touch(tools("tell"));
  const rest = (id: string) => {
    const field = document.getElementById(id) as unknown as HTMLInputElement;
    extend(document, { elementFromPoint: () => field });
    finger.handleLongPress(1, 1);
    // The engine reports the new position of the caret a moment later.
    finger.reportSelection();
    return field;
  };
  const field = rest("name");
  expect(told.at(-1)).toMatchObject({ is: "selection", selection: { editable: true, isEmpty: true } });
  field.value = "pasted";
  finger.reportSelection();
  expect(told.at(-1)).toEqual({ is: "selection", selection: null });
  // A word that stayed selected while the user was in another document gets its menu back.
  rest("name");
  finger.hideSelectionHandles();
  expect(told.at(-1)).toEqual({ is: "selection", selection: null });
  finger.handleLongPress(1, 1);
  expect(told.at(-1)).toMatchObject({ is: "selection", selection: { editable: true, isEmpty: false } });
  document.getSelection().selectAllChildren(document.querySelector("b")!);
  rest("letter");
  expect(told.at(-1)).toMatchObject({ is: "selection", selection: { editable: true, isEmpty: true } });
  rest("price");
  expect(told.at(-1)).toMatchObject({ is: "selection", selection: { editable: true, isEmpty: false } });

  // Fields for numbers don't report which part of them is selected.
  vi.stubGlobal("navigation", { addEventListener: () => undefined });
  vi.stubGlobal("top", null);
  extend(document, { getSelection: () => "5" });
  const heard = new Map<string, (event: unknown) => void>();
  const listen = (type: string, listener: (event: unknown) => void) => heard.set(type, listener);
  documentEvents(100, { ...tools("tell"), listen } as unknown as Tools);
  heard.get("copy")!({ isTrusted: true, defaultPrevented: false });
  expect(told.at(-1)).toEqual({ is: "copied", text: "5", isFormatted: false });
});

test("finds links inside and around shadow roots", () => {
  const document = openPage(`<a href="https://a.test/around"><b></b></a><b></b>`);
  const finger = touch(tools("tell"));
  const found = [...document.querySelectorAll("b")].map((component, place) => {
    const part = component.attachShadow({ mode: "open" });
    part.innerHTML = place === 0 ? "<i></i>" : `<a href="https://a.test/inside"><i></i></a>`;
    extend(document, { elementFromPoint: () => component });
    Object.assign(part, { elementFromPoint: () => part.querySelector("i") });
    return finger.getHitAt(1, 1).url;
  });
  expect(found).toEqual(["https://a.test/around", "https://a.test/inside"]);
});
