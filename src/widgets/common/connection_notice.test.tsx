import { act, cleanup, fireEvent, render, screen, within } from "@testing-library/react";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { clearRegistry } from "../../config/registry.ts";
import type { HostConnection } from "../../platform/host_connection.ts";
import type { Alarm } from "../../platform/notifications.ts";
import { setPlatform } from "../../platform/platform.ts";
import { registerMock } from "../../testing.ts";
import { clock, taskTicker } from "../../utils/clock.ts";
import { startTrackingTypedText } from "../../utils/unsaved_fields.ts";
import { ValueStream } from "../../utils/value_stream.ts";
import { TextInputForwarder } from "../webviews/picture/text_input_forwarder.ts";
import { ConnectionProblemNotice } from "./connection_notice.tsx";
import { SelectRow } from "./form.tsx";

beforeEach(startTrackingTypedText);
afterEach(() => {
  cleanup();
  clock.reset();
});

function type(label: string, text: string) {
  const field = screen.getByLabelText(label);
  act(() => field.focus());
  fireEvent.change(field, { target: { value: text } });
}

test("reloads the app after a restart of the host, but waits while a dialog has unsaved text", () => {
  clock.stopAt(0);
  const reload = vi.spyOn(location, "reload").mockImplementation(() => undefined);
  const hostConnection = { stateStream: new ValueStream("restarted") } as unknown as HostConnection;
  const advanceOneSecond = () =>
    act(() => {
      clock.step(1000);
      taskTicker.runDueTasks();
    });
  render(
    <>
      <input aria-label="search" />
      <form>
        <input data-unsaved="false" aria-label="key" />
      </form>
      <div role="dialog">
        <SelectRow label="Sound" value="on" options={[["on", "On"]]} onChange={() => undefined} />
        <textarea defaultValue="Hits back" aria-label="note" />
      </div>
    </>,
  );
  type("search", "a search");
  type("key", "the stored key");
  type("note", "Ask Marta before you hit");
  render(<ConnectionProblemNotice connection={hostConnection} />);
  advanceOneSecond();
  expect(reload).not.toHaveBeenCalled();
  expect(screen.getByRole("status").textContent).toContain("when you are done writing");
  type("note", "Hits back");
  advanceOneSecond();
  expect(reload).toHaveBeenCalledTimes(1);
});

test("offers a reload only if the browser has refused the host's certificate", () => {
  let reportRequest: (timing: Partial<PerformanceResourceTiming>) => void = () => undefined;
  vi.stubGlobal(
    "PerformanceObserver",
    class {
      constructor(onEntries: (list: { getEntries(): object[] }) => void) {
        reportRequest = (timing) => act(() => onEntries({ getEntries: () => [timing] }));
      }
      observe() {}
      disconnect() {}
    },
  );
  onTestFinished(() => void vi.unstubAllGlobals());
  const connection = { stateStream: new ValueStream("lost") } as unknown as HostConnection;
  render(<ConnectionProblemNotice connection={connection} />);
  reportRequest({ responseStatus: 0, secureConnectionStart: 10_373, connectEnd: 10_373 });
  reportRequest({ responseStatus: 0, secureConnectionStart: 0, connectEnd: 10_390 });
  reportRequest({ responseStatus: 200, secureConnectionStart: 10_400, connectEnd: 10_420, requestStart: 10_421 });
  // Simulates a response that was lost on a weak connection.
  reportRequest({ responseStatus: 0, secureConnectionStart: 10_500, connectEnd: 10_520, requestStart: 10_520 });
  expect(screen.queryByRole("button")).toBeNull();
  reportRequest({ responseStatus: 0, secureConnectionStart: 15_618, connectEnd: 15_658, requestStart: 15_600 });
  screen.getByRole("button", { name: "Reload" });
});

test("asks before a reload would lose text on a covered page", () => {
  const reload = vi.spyOn(location, "reload").mockImplementation(() => undefined);
  reload.mockClear();
  const connection = { stateStream: new ValueStream("restarted") } as unknown as HostConnection;
  render(
    <div style={{ display: "none" }}>
      <textarea data-unsaved aria-label="list" />
    </div>,
  );
  type("list", "a list to import");
  render(<ConnectionProblemNotice connection={connection} />);
  expect(reload).not.toHaveBeenCalled();
  expect(screen.getByRole("status").textContent).toContain("on another page");
  fireEvent.click(screen.getByRole("button"));
  expect(reload).toHaveBeenCalledTimes(1);
});

test("shows text that the user was typing on a web page when the host ended, so that they can copy it", () => {
  const reload = vi.spyOn(location, "reload").mockImplementation(() => undefined);
  reload.mockClear();
  const typing = new TextInputForwarder(document.body, () => undefined);
  onTestFinished(() => typing.dispose());
  const keyboardOptions = { inputMode: "", enterHint: "", autocapitalize: "", autocorrects: true };
  const fieldRect = { x: 20, y: 100, width: 300, height: 90 };
  const typeInPageField = (type: string, value: string) =>
    typing.syncWithPageField({
      ...keyboardOptions,
      ...fieldRect,
      type,
      focus: 1,
      value,
      start: 0,
      end: 0,
      maxLength: null,
      readOnly: false,
    });
  const renderAfterRestart = () => {
    const connection = { stateStream: new ValueStream("restarted") } as unknown as HostConnection;
    return render(<ConnectionProblemNotice connection={connection} />);
  };
  typeInPageField("textarea", "Dear Odette, bring the long ladder");
  const notice = renderAfterRestart();
  const copyField = within(screen.getByRole("alertdialog")).getByRole<HTMLTextAreaElement>("textbox");
  expect(copyField.value).toBe("Dear Odette, bring the long ladder");
  expect(reload).not.toHaveBeenCalled();
  fireEvent.click(screen.getByRole("button", { name: "Reload the app" }));
  expect(reload).toHaveBeenCalledTimes(1);

  // Reloads although the user was typing in a single-line field, because a short value is quickly typed again.
  notice.unmount();
  typing.syncWithPageField(null);
  typeInPageField("text", "250");
  renderAfterRestart();
  expect(reload).toHaveBeenCalledTimes(2);
});

test("reloads after another device has used the app, and then shows unsaved text to copy, but no key", async () => {
  const reload = vi.spyOn(location, "reload").mockImplementation(() => undefined);
  reload.mockClear();
  onTestFinished(() => sessionStorage.clear());
  const isHostSlowStream = new ValueStream(false);
  const renderInState = (state: string) =>
    render(<ConnectionProblemNotice connection={{ stateStream: new ValueStream(state), isHostSlowStream } as never} />);
  const form = render(
    <div role="dialog" aria-labelledby="title">
      <h2 id="title">OdetteMarsh</h2>
      <input aria-label="name" defaultValue="Piet" />
      <input aria-label="key" />
      <textarea aria-label="note" />
    </div>,
  );
  type("key", "KuvoLocalPlayer1");
  type("note", "Ask Marta before you hit");
  const notice = renderInState("outdated");
  expect(reload).toHaveBeenCalledTimes(1);

  for (const element of [form, notice]) element.unmount();
  const noticeAfterReload = renderInState("open");
  fireEvent.click(screen.getByRole("button", { name: "Show" }));
  const cover = within(screen.getByRole("alertdialog"));
  expect(cover.getAllByRole<HTMLTextAreaElement>("textbox").map(({ value }) => value)).toEqual([
    "Ask Marta before you hit",
  ]);
  cover.getByText("OdetteMarsh: note");
  const writeText = vi.fn(async () => undefined);
  vi.stubGlobal("navigator", { clipboard: { writeText } });
  onTestFinished(() => void vi.unstubAllGlobals());
  fireEvent.click(cover.getByRole("button", { name: "Copy" }));
  await cover.findByRole("button", { name: "Copied" });
  expect(writeText).toHaveBeenCalledWith("Ask Marta before you hit");
  fireEvent.click(cover.getByRole("button", { name: "Done" }));
  expect(screen.queryByRole("alertdialog")).toBeNull();
  noticeAfterReload.unmount();
  renderInState("open");
  expect(screen.queryByRole("status")).toBeNull();
});

test("names what a waiting client sounds, and stops an alarm without making the client active", () => {
  const alarms = registerMock("RingingAlarms", {
    ringingAlarms: [{ message: "Landing in Japan" }] as Alarm[],
    stopAllAlarms: vi.fn(),
  });
  const watcherSettings = { sound: true } as never;
  registerMock("ChainStatusController", {
    watcherActive: true,
    watchDefcon: "red2",
    clockText: "00:29",
    watcherSettings,
  });
  let canPlaySound = false;
  const playSound = () => {
    canPlaySound = true;
  };
  setPlatform({ clientDevice: { canPlaySound: () => canPlaySound, playSound } } as never);
  const takeOver = vi.fn();
  window.addEventListener("click", takeOver);
  onTestFinished(() => {
    window.removeEventListener("click", takeOver);
    clearRegistry();
  });
  const connection = { stateStream: new ValueStream("elsewhere"), isSocketOpenStream: new ValueStream(true) };
  render(<ConnectionProblemNotice connection={connection as never} />);
  screen.getByText("Landing in Japan");
  screen.getByText("The chain ends in 00:29!");
  fireEvent.click(screen.getByRole("button", { name: "Stop" }));
  expect(alarms.stopAllAlarms).toHaveBeenCalled();
  fireEvent.click(screen.getByRole("button", { name: "Tap for sound" }));
  expect(screen.queryByText("Your browser keeps its alarms silent.")).toBeNull();
  expect(takeOver).not.toHaveBeenCalled();
  act(() => connection.isSocketOpenStream.set(false));
  screen.getByText("This device has no connection and can't watch the chain.");
});
