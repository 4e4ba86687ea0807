import { Window } from "happy-dom";
import { afterEach, expect, test, vi } from "vitest";
import type { PageScriptMessage } from "../page_script_messages.ts";
import { reportDocumentEvents } from "./document_events.ts";
import { createHostPageScriptHelpers, type HostPageScriptHelpers } from "./tools.ts";
import { createLinkLookupAndSelectionFunctions } from "./touch.ts";

afterEach(() => void vi.unstubAllGlobals());

/** Replaces the global objects of this process by those of a test page. */
function openPage(html: string) {
  const page = new Window();
  const { document, Element, HTMLElement, HTMLImageElement, HTMLInputElement, HTMLTextAreaElement } = page;
  const globals = { document, Element, HTMLElement, HTMLImageElement, HTMLInputElement, HTMLTextAreaElement };
  const { Document, HTMLFormElement, getComputedStyle, MutationObserver, PointerEvent, ShadowRoot, Text } = page;
  const allGlobals = {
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
  for (const [name, value] of Object.entries(allGlobals)) vi.stubGlobal(name, value);
  const visualViewport = { pageTop: 0, offsetLeft: 0, offsetTop: 0, scale: 1, addEventListener: () => undefined };
  Object.assign(page, { visualViewport });
  document.body.innerHTML = html;
  return document;
}

/** Adds functions that happy-dom's documents lack. */
const addMissingFunctions = (document: object, functions: object) =>
  Object.assign(Object.getPrototypeOf(document), functions);

/**
 * Returns whether a finger that starts on `#at` and moves down may refresh the page. `cancelledEvent`: type of the
 * touch events that the web page cancels.
 */
async function canPullToRefresh(html: string, { cancelledEvent = "" } = {}): Promise<boolean> {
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

  const sentMessages: PageScriptMessage[] = [];
  const listenersByType = new Map<string, (event: unknown) => void>();
  createLinkLookupAndSelectionFunctions({
    ...createHostPageScriptHelpers(""),
    sendMessage: (message: PageScriptMessage) => sentMessages.push(message),
    listen: (type: string, listener: (event: unknown) => void) => listenersByType.set(type, listener),
    createReporter: () => ({ sendIfChanged: () => undefined }),
  } as unknown as HostPageScriptHelpers);
  for (const type of ["touchstart", "touchmove"]) {
    const event = { isTrusted: true, defaultPrevented: false, touches: [{}], composedPath: () => path };
    listenersByType.get(type)!(event);
    event.defaultPrevented = type === cancelledEvent;
    await new Promise((done) => setTimeout(done, 5));
  }
  return sentMessages.some(({ is }) => is === "pulls");
}

test("refreshes by pulling down only if nothing under the finger scrolls or follows it", async () => {
  const chatStyle = "overflow-y: auto; flex-direction: column-reverse";
  const cases = {
    "a text": [`<p id="at">`, true],
    "a box at its top": [`<div data-top="0"><p id="at">`, true],
    "a scrolled box": [`<div data-top="50"><p id="at">`, false],
    "a component in a scrolled box": [`<div data-top="50"><p id="component">`, false],
    "a chat at its lower end": [`<div style="${chatStyle}" data-top="0"><p id="at">`, false],
    "a chat at its upper end": [`<div style="${chatStyle}" data-top="-400"><p id="at">`, true],
    "a map": [`<div style="touch-action: none"><p id="at">`, false],
    "a row of pictures": [`<div style="touch-action: pan-y"><p id="at">`, true],
  } as const;
  const results: Record<string, boolean> = {};
  for (const [name, [html]] of Object.entries(cases)) results[name] = await canPullToRefresh(html);
  expect(results).toEqual(Object.fromEntries(Object.entries(cases).map(([name, [, may]]) => [name, may])));
  // Games and sortable lists can only be recognized by their scripts, which cancel touch events.
  for (const cancelledEvent of ["touchstart", "touchmove"])
    expect(await canPullToRefresh(`<p id="at">`, { cancelledEvent })).toBe(false);
});

test("offers to paste after a long press on a field, even if there is nothing to select", () => {
  const priceInput = `<input id="price" type="number" value="5">`;
  const document = openPage(`<b>copied</b><p id="letter" contenteditable="true"></p><input id="name">${priceInput}`);
  const sentMessages: PageScriptMessage[] = [];
  vi.stubGlobal("tell", (text: string) => sentMessages.push(JSON.parse(text)));
  addMissingFunctions(document, { caretPositionFromPoint: () => null });
  const touchFunctions = createLinkLookupAndSelectionFunctions(createHostPageScriptHelpers("tell"));
  const longPressField = (id: string) => {
    const field = document.getElementById(id) as unknown as HTMLInputElement;
    addMissingFunctions(document, { elementFromPoint: () => field });
    touchFunctions.selectWordOrDescribeLink(1, 1);
    // The engine reports the new position of the caret a moment later.
    touchFunctions.reportSelection();
    return field;
  };
  const field = longPressField("name");
  expect(sentMessages.at(-1)).toMatchObject({ is: "selection", selection: { editable: true, isEmpty: true } });
  field.value = "pasted";
  touchFunctions.reportSelection();
  expect(sentMessages.at(-1)).toEqual({ is: "selection", selection: null });
  // A word that stayed selected while the user was in another document gets its menu back.
  longPressField("name");
  touchFunctions.hideSelectionHandles();
  expect(sentMessages.at(-1)).toEqual({ is: "selection", selection: null });
  touchFunctions.selectWordOrDescribeLink(1, 1);
  expect(sentMessages.at(-1)).toMatchObject({ is: "selection", selection: { editable: true, isEmpty: false } });
  document.getSelection().selectAllChildren(document.querySelector("b")!);
  longPressField("letter");
  expect(sentMessages.at(-1)).toMatchObject({ is: "selection", selection: { editable: true, isEmpty: true } });
  longPressField("price");
  expect(sentMessages.at(-1)).toMatchObject({ is: "selection", selection: { editable: true, isEmpty: false } });

  // Fields for numbers don't report which part of them is selected.
  vi.stubGlobal("navigation", { addEventListener: () => undefined });
  vi.stubGlobal("top", null);
  addMissingFunctions(document, { getSelection: () => "5" });
  const listenersByType = new Map<string, (event: unknown) => void>();
  const listen = (type: string, listener: (event: unknown) => void) => listenersByType.set(type, listener);
  reportDocumentEvents(100, { ...createHostPageScriptHelpers("tell"), listen } as unknown as HostPageScriptHelpers);
  listenersByType.get("copy")!({ isTrusted: true, defaultPrevented: false });
  expect(sentMessages.at(-1)).toEqual({ is: "copied", text: "5", isFormatted: false });
});

test("selects whole amounts, words and symbols in a field, and nothing between them", () => {
  const document = openPage(`<input value="Don't pay $3,456,789. 🎩 5€">`);
  const field = document.querySelector("input")!;
  vi.stubGlobal("tell", () => undefined);
  const touchFunctions = createLinkLookupAndSelectionFunctions(createHostPageScriptHelpers("tell"));
  const getTextSelectedAt = (offset: number) => {
    addMissingFunctions(document, {
      elementFromPoint: () => field,
      caretPositionFromPoint: () => ({ offsetNode: field, offset }),
    });
    touchFunctions.selectWordOrDescribeLink(1, 1);
    return field.value.slice(field.selectionStart!, field.selectionEnd!);
  };
  expect([3, 11, 17, 22, 26].map(getTextSelectedAt)).toEqual(["Don't", "3,456,789", "3,456,789", "🎩", "5"]);
  // Between the full stop and the space, where the app offers to paste.
  expect(getTextSelectedAt(21)).toBe("");
});

test("finds links inside and around shadow roots", () => {
  const document = openPage(`<a href="https://a.test/around"><b></b></a><b></b>`);
  const touchFunctions = createLinkLookupAndSelectionFunctions(createHostPageScriptHelpers("tell"));
  const foundUrls = [...document.querySelectorAll("b")].map((component, place) => {
    const shadowRoot = component.attachShadow({ mode: "open" });
    shadowRoot.innerHTML = place === 0 ? "<i></i>" : `<a href="https://a.test/inside"><i></i></a>`;
    addMissingFunctions(document, { elementFromPoint: () => component });
    Object.assign(shadowRoot, { elementFromPoint: () => shadowRoot.querySelector("i") });
    return touchFunctions.selectWordOrDescribeLink(1, 1).hit.url;
  });
  expect(foundUrls).toEqual(["https://a.test/around", "https://a.test/inside"]);
});
