import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { FocusedTextField, VisibleTextField } from "../../src/platform/live_view_protocol.ts";
import type { ScriptWorld } from "./documents.ts";
import type { Page } from "./page.ts";
import { PageFields } from "./page_fields.ts";
import type { ViewerMessage } from "./told_by_page.ts";

const main = { frameId: "main" } as ScriptWorld;
const frame = { frameId: "frame" } as ScriptWorld;
const kind = { type: "text", inputMode: "", enterHint: "", autocapitalize: "", autocorrects: true };
let heard: ViewerMessage[];
let left: ScriptWorld[];
let fields: PageFields;

beforeEach(() => {
  heard = [];
  left = [];
  const box = { x: 10, y: 100, scale: 0.5, visibleRect: { x: 10, y: 100, width: 150, height: 40 } };
  const page = {
    targetId: "main",
    documents: { measureFrame: async () => box },
    onViewerMessage: (news: ViewerMessage) => heard.push(news),
    callPageScript: async (name: string, _: unknown[], place: ScriptWorld) =>
      name === "hideSelectionHandles" && left.push(place),
  };
  fields = new PageFields(page as unknown as Page);
});

const tellFields = (place: ScriptWorld, ...found: VisibleTextField[]) =>
  fields.handleMessage(
    { is: "fields", scrollX: 0, scrollY: 30, fields: found, here: { x: -20, y: -60, scale: 2 }, frames: [] },
    place,
  );

test("places a frame's fields where the engine shows the frame, and cuts them at its edges", async () => {
  const own = { ...kind, x: 0, y: 0, width: 50, height: 20, fixed: false };
  tellFields(frame, { ...own, x: -5000, y: 20, width: 9999, height: 9999 }, { ...own, y: 500 });
  tellFields(main, own);
  await expect.poll(() => heard).toHaveLength(1);
  const inFrame = { ...own, x: 0, y: 160, width: 300, height: 60 };
  expect(heard).toEqual([{ is: "fields", scrollX: 0, scrollY: 30, fields: [own, inFrame] }]);
  // A point at the upper edge of the frame's field.
  expect(await fields.toFramePoint(frame, 0, 160)).toEqual([0, 20]);
  fields.removeDocument(frame);
  await expect.poll(() => heard.at(-1)).toMatchObject({ fields: [own] });
});

test("reports a lost focus only if no other document gets it", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const focus = (place: ScriptWorld, field: { focus: number } | null) =>
    fields.handleMessage({ is: "focus", field: field as FocusedTextField | null }, place);
  const told = async (ms: number) => {
    await vi.advanceTimersByTimeAsync(ms);
    return heard.splice(0).map((news) => news.is === "focus" && (news.field?.focus ?? null));
  };
  focus(main, { focus: 1 });
  focus(main, null);
  focus(frame, { focus: 1 });
  // The main document reports late that it has lost the focus.
  focus(main, null);
  expect(await told(1000)).toEqual([1, 2]);
  focus(frame, null);
  focus(main, { focus: 2 });
  focus(main, { focus: 2 });
  expect(await told(1000)).toEqual([3, 3]);
  fields.removeDocument(frame);
  expect(await told(1000)).toEqual([]);
  fields.removeDocument(main);
  expect(await told(1000)).toEqual([null]);
});

test("hides the selection handles when their frame is gone or the user presses elsewhere", async () => {
  const line = { x: 0, y: 0, width: 0, height: 9 };
  fields.handleMessage({ is: "selection", selection: { start: line, end: line, editable: false } }, frame);
  await expect.poll(() => heard).toHaveLength(1);
  const press = (place: ScriptWorld) =>
    fields.handleMessage({ is: "pressed", hit: { type: 0, extra: null, url: null } }, place);
  press(frame);
  expect(left).toEqual([]);
  press(main);
  expect(left).toEqual([frame]);
  fields.removeDocument(frame);
  expect(heard.at(-1)).toEqual({ is: "selection", selection: null });
});
