import { expect, onTestFinished, test, vi } from "vitest";
import type { WidgetUpdate, WidgetValues } from "./platform/home_widgets.ts";

let socket: Line;
class Line {
  static readonly OPEN = 1;
  readonly readyState = Line.OPEN;
  onmessage: ((event: { data: string }) => void) | undefined;
  readonly send = vi.fn();
  constructor() {
    socket = this;
  }
  tell(buildNumber: string, values: WidgetValues = {}) {
    const isPlaced = Object.keys(values).length > 0;
    const news: WidgetUpdate = { isPlaced, values, gameSite: "https://game.test", buildNumber };
    this.onmessage?.({ data: JSON.stringify(news) });
  }
}

async function openWidget() {
  // The widget's script keeps running after the test, so its timers and listeners are replaced.
  vi.useFakeTimers();
  for (const place of [window, document]) vi.spyOn(place, "addEventListener").mockReturnValue(undefined);
  vi.stubGlobal("WebSocket", Line);
  localStorage.setItem("kuvo_token", "known");
  document.body.innerHTML = "<main></main>";
  onTestFinished(() => {
    vi.useRealTimers();
    vi.restoreAllMocks();
    vi.unstubAllGlobals();
    localStorage.clear();
    document.body.innerHTML = "";
  });
  vi.resetModules();
  await import("./home_screen.ts");
}

test("reloads an open widget after an update of the app", async () => {
  const reload = vi.spyOn(location, "reload").mockReturnValue(undefined);
  await openWidget();
  socket.tell("1");
  socket.tell("1");
  expect(document.body.textContent).toContain("You have removed this widget");
  expect(reload).not.toHaveBeenCalled();
  socket.tell("2");
  expect(reload).toHaveBeenCalledOnce();
});

test("requests new values every 30 seconds while the widget shows an error", async () => {
  await openWidget();
  const asksInAMinute = (values: WidgetValues) => {
    socket.send.mockClear();
    for (let second = 0; second < 60; second++) {
      socket.tell("1", values);
      vi.advanceTimersByTime(1000);
    }
    return socket.send.mock.calls.length;
  };
  const error_message = "API error: no connection";
  expect(asksInAMinute({ error_layout_visibility: true, error_message })).toBe(2);
  expect(asksInAMinute({ error_layout_visibility: false, error_message })).toBe(0);
});
