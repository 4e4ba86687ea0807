import { expect, onTestFinished, test, vi } from "vitest";
import type { WidgetNews } from "./platform/home_widgets.ts";

let line: Line;
class Line {
  onmessage: ((event: { data: string }) => void) | undefined;
  constructor() {
    line = this;
  }
  tell(buildNumber: string) {
    const news: WidgetNews = { isPlaced: false, values: {}, gameSite: "https://game.test", buildNumber };
    this.onmessage?.({ data: JSON.stringify(news) });
  }
}

test("a widget that stays open over an update of the app loads anew", async () => {
  // The page lives on by itself, and other tests have theirs after it.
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
  const reload = vi.spyOn(location, "reload").mockReturnValue(undefined);
  await import("./home_screen.ts");
  line.tell("1");
  line.tell("1");
  expect(document.body.textContent).toContain("You have removed this widget");
  expect(reload).not.toHaveBeenCalled();
  line.tell("2");
  expect(reload).toHaveBeenCalledOnce();
});
