import { beforeEach, expect, onTestFinished, test, vi } from "vitest";
import type { FocusedTextField, VisibleTextField } from "../../src/platform/live_view_protocol.ts";
import type { JavaScriptWorld } from "./documents.ts";
import type { Page } from "./page.ts";
import { PageFields } from "./page_fields.ts";
import type { LiveViewScriptMessage } from "./page_script_messages.ts";

const mainWorld = { frameId: "main" } as JavaScriptWorld;
const frameWorld = { frameId: "frame" } as JavaScriptWorld;
const textFieldType = { type: "text", inputMode: "", enterHint: "", autocapitalize: "", autocorrects: true };
let liveViewMessages: LiveViewScriptMessage[];
let worldsWithHiddenHandles: JavaScriptWorld[];
/** How long the page takes to answer where a frame is. */
let measurementMs: number;
let pageFields: PageFields;

beforeEach(() => {
  liveViewMessages = [];
  worldsWithHiddenHandles = [];
  measurementMs = 0;
  const frameBox = { x: 10, y: 100, scale: 0.5, visibleRect: { x: 10, y: 100, width: 150, height: 40 } };
  const page = {
    targetId: "main",
    documents: {
      measureFrame: async () => {
        if (measurementMs > 0) await new Promise((done) => setTimeout(done, measurementMs));
        return frameBox;
      },
    },
    events: { emit: (_: string, { message }: { message: LiveViewScriptMessage }) => liveViewMessages.push(message) },
    callPageScript: async (name: string, _: unknown[], world: JavaScriptWorld) =>
      name === "hideSelectionHandles" && worldsWithHiddenHandles.push(world),
  };
  pageFields = new PageFields(page as unknown as Page);
});

const reportFields = (world: JavaScriptWorld, ...fields: VisibleTextField[]) =>
  pageFields.handleMessage(
    { is: "fields", scrollX: 0, scrollY: 30, fields, documentPlacement: { x: -20, y: -60, scale: 2 }, frameRects: [] },
    world,
  );

test("places a frame's fields where the engine shows the frame, and cuts them at its edges", async () => {
  const textField = { ...textFieldType, x: 0, y: 0, width: 50, height: 20, fixed: false };
  reportFields(frameWorld, { ...textField, x: -5000, y: 20, width: 9999, height: 9999 }, { ...textField, y: 500 });
  reportFields(mainWorld, textField);
  await expect.poll(() => liveViewMessages).toHaveLength(1);
  const fieldInFrame = { ...textField, x: 0, y: 160, width: 300, height: 60 };
  expect(liveViewMessages).toEqual([{ is: "fields", scrollX: 0, scrollY: 30, fields: [textField, fieldInFrame] }]);
  // A point at the upper edge of the frame's field.
  expect(await pageFields.pictureToFramePoint(frameWorld, 0, 160)).toEqual([0, 20]);
  pageFields.removeDocument(frameWorld);
  await expect.poll(() => liveViewMessages.at(-1)).toMatchObject({ fields: [textField] });
});

test("reports a frame's fields once its position is known, even if the page has answered late", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  measurementMs = 2000;
  const textField = { ...textFieldType, x: 0, y: 0, width: 50, height: 20, fixed: false };
  reportFields(frameWorld, textField);
  reportFields(mainWorld);
  await vi.advanceTimersByTimeAsync(1000);
  expect(liveViewMessages).toMatchObject([{ fields: [] }]);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(liveViewMessages.slice(1)).toMatchObject([{ fields: [{ x: 0, y: 140, width: 50, height: 20 }] }]);
});

test("reports a lost focus only if no other document gets it", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const reportFocus = (world: JavaScriptWorld, field: { focus: number } | null) =>
    pageFields.handleMessage({ is: "focus", field: field as FocusedTextField | null }, world);
  const getReportedFocusNumbers = async (ms: number) => {
    await vi.advanceTimersByTimeAsync(ms);
    return liveViewMessages.splice(0).map((message) => message.is === "focus" && (message.field?.focus ?? null));
  };
  reportFocus(mainWorld, { focus: 1 });
  reportFocus(mainWorld, null);
  reportFocus(frameWorld, { focus: 1 });
  // The main document reports late that it has lost the focus.
  reportFocus(mainWorld, null);
  expect(await getReportedFocusNumbers(1000)).toEqual([1, 2]);
  reportFocus(frameWorld, null);
  reportFocus(mainWorld, { focus: 2 });
  reportFocus(mainWorld, { focus: 2 });
  expect(await getReportedFocusNumbers(1000)).toEqual([3, 3]);
  pageFields.removeDocument(frameWorld);
  expect(await getReportedFocusNumbers(1000)).toEqual([]);
  pageFields.removeDocument(mainWorld);
  expect(await getReportedFocusNumbers(1000)).toEqual([null]);
});

test("hides the selection handles when their frame is gone or the user presses elsewhere", async () => {
  const caretRect = { x: 0, y: 0, width: 0, height: 9 };
  pageFields.handleMessage(
    { is: "selection", selection: { start: caretRect, end: caretRect, editable: false } },
    frameWorld,
  );
  await expect.poll(() => liveViewMessages).toHaveLength(1);
  const reportPress = (world: JavaScriptWorld) => pageFields.handleMessage({ is: "pressed" }, world);
  reportPress(frameWorld);
  expect(worldsWithHiddenHandles).toEqual([]);
  reportPress(mainWorld);
  expect(worldsWithHiddenHandles).toEqual([frameWorld]);
  pageFields.removeDocument(frameWorld);
  expect(liveViewMessages.at(-1)).toEqual({ is: "selection", selection: null });
});
