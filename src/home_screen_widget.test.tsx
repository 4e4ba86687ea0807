import { expect, onTestFinished, test, vi } from "vitest";
import type { MessageToWidget, WidgetValues } from "./platform/home_widgets.ts";

let socket: FakeWebSocket;
let openedWidgetCount = 0;
class FakeWebSocket {
  static readonly OPEN = 1;
  readonly readyState = FakeWebSocket.OPEN;
  onmessage: ((event: { data: string }) => void) | undefined;
  readonly send = vi.fn();
  constructor() {
    socket = this;
  }
  sendUpdate(buildNumber: string, values: WidgetValues = {}) {
    const isPlaced = Object.keys(values).length > 0;
    const widgetUpdate: MessageToWidget = { isPlaced, values, gameSite: "https://game.test", buildNumber };
    this.onmessage?.({ data: JSON.stringify(widgetUpdate) });
  }
}

async function openWidget() {
  // Replaces timers and listeners, because the widget's script keeps running after the test.
  vi.useFakeTimers();
  for (const place of [window, document]) vi.spyOn(place, "addEventListener").mockReturnValue(undefined);
  vi.stubGlobal("WebSocket", FakeWebSocket);
  vi.doMock("./sign_in.ts", () => ({ getConnectionToken: async () => "token" }));
  document.body.innerHTML = "<main></main>";
  onTestFinished(() => {
    vi.useRealTimers();
    vi.restoreAllMocks();
    vi.unstubAllGlobals();
    vi.doUnmock("./sign_in.ts");
    document.body.innerHTML = "";
  });
  // The address differs each time, so that the script runs again.
  await import(/* @vite-ignore */ `./home_screen_widget.ts?${++openedWidgetCount}`);
  // Waits until the widget has signed in, which comes before connecting.
  await vi.advanceTimersByTimeAsync(0);
}

test("reloads an open widget after an update of the app", async () => {
  const reloadSpy = vi.spyOn(location, "reload").mockReturnValue(undefined);
  await openWidget();
  socket.sendUpdate("1");
  socket.sendUpdate("1");
  expect(document.body.textContent).toContain("You have removed this widget");
  expect(reloadSpy).not.toHaveBeenCalled();
  socket.sendUpdate("2");
  expect(reloadSpy).toHaveBeenCalledOnce();
});

test("requests new values every 30 seconds while the widget shows an error", async () => {
  await openWidget();
  const countRequestsPerMinute = (values: WidgetValues) => {
    socket.send.mockClear();
    for (let second = 0; second < 60; second++) {
      socket.sendUpdate("1", values);
      vi.advanceTimersByTime(1000);
    }
    return socket.send.mock.calls.length;
  };
  const error_message = "API error: no connection";
  expect(countRequestsPerMinute({ error_layout_visibility: true, error_message })).toBe(2);
  expect(countRequestsPerMinute({ error_layout_visibility: false, error_message })).toBe(0);
});
