import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { redirectLogTo } from "../../utils/log.ts";
import { ErrorBoundary } from "./error_boundary.tsx";
import { ViewErrorMessage } from "./error_views.tsx";
import { lazyView } from "./lazy_view.tsx";

let isHostUp: boolean;
let logLines: string[];
let stopListeningToLog: () => void;

beforeEach(() => {
  vi.useFakeTimers();
  isHostUp = true;
  vi.stubGlobal("fetch", async () => {
    if (!isHostUp) throw new TypeError("Failed to fetch");
    return new Response();
  });
  // Silences the console, because React also prints errors there that an error boundary has caught.
  vi.spyOn(console, "error").mockImplementation(() => undefined);
  logLines = [];
  stopListeningToLog = redirectLogTo(({ text }) => logLines.push(text));
});

afterEach(() => {
  cleanup();
  stopListeningToLog();
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

const BrokenView = () => {
  throw new Error("no such member");
};

const advanceTime = (ms = 0) => act(() => vi.advanceTimersByTimeAsync(ms));

/** Renders a view whose file fails to load `failures` times, beside a view that works. */
async function renderFailingView(failures: number) {
  let failuresLeft = failures;
  const View = lazyView(async () => {
    if (failuresLeft-- > 0) throw new TypeError("Failed to fetch dynamically imported module");
    return { default: () => <p>The part</p> };
  });
  render(
    <>
      <ErrorBoundary nameInLog="part" renderFallback={(viewError) => <ViewErrorMessage viewError={viewError} />}>
        <View />
      </ErrorBoundary>
      <p>The rest</p>
    </>,
  );
  await advanceTime();
}

test("loads a file again after one failure", async () => {
  await renderFailingView(1);
  screen.getByText("The part");
});

test("keeps the rest of the app when a file is missing, and offers a retry and a reload", async () => {
  await renderFailingView(2);
  screen.getByText("The rest");
  screen.getByRole("button", { name: "Reload the app" });
  expect(logLines.join()).toContain("KUVO Crash at part: Failed to fetch");

  fireEvent.click(screen.getByRole("button", { name: "Try again" }));
  await advanceTime();
  screen.getByText("The part");
});

test("loads a file by itself once the host can be reached again", async () => {
  isHostUp = false;
  await renderFailingView(1);
  expect(screen.queryByText("Reload the app")).toBeNull();
  isHostUp = true;
  await advanceTime(2000);
  screen.getByText("The part");
});

test("offers a reload when a view fails again after a retry", async () => {
  render(
    <ErrorBoundary nameInLog="part" renderFallback={(viewError) => <ViewErrorMessage viewError={viewError} />}>
      <BrokenView />
    </ErrorBoundary>,
  );
  screen.getByText("There was an error: no such member");
  expect(screen.queryByText("Reload the app")).toBeNull();
  fireEvent.click(screen.getByRole("button", { name: "Try again" }));
  screen.getByRole("button", { name: "Reload the app" });
});
