import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { onLog } from "../../utils/log.ts";
import { FaultNote } from "./faults.tsx";
import { Guard } from "./guard.tsx";
import { loadedView } from "./loaded_view.tsx";

let hostIsThere: boolean;
let logged: string[];
let stopLog: () => void;

beforeEach(() => {
  vi.useFakeTimers();
  hostIsThere = true;
  vi.stubGlobal("fetch", async () => {
    if (!hostIsThere) throw new TypeError("Failed to fetch");
    return new Response();
  });
  // React repeats on the console what the guard has caught.
  vi.spyOn(console, "error").mockImplementation(() => undefined);
  logged = [];
  stopLog = onLog(({ text }) => logged.push(text));
});

afterEach(() => {
  cleanup();
  stopLog();
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.restoreAllMocks();
});

const Broken = () => {
  throw new Error("no such member");
};

const pass = (ms = 0) => act(() => vi.advanceTimersByTimeAsync(ms));

/** A part whose file fails so many times, beside one that works. */
async function open(failures: number) {
  let left = failures;
  const View = loadedView(async () => {
    if (left-- > 0) throw new TypeError("Failed to fetch dynamically imported module");
    return { default: () => <p>The part</p> };
  });
  render(
    <>
      <Guard name="part" fallback={(fault) => <FaultNote fault={fault} />}>
        <View />
      </Guard>
      <p>The rest</p>
    </>,
  );
  await pass();
}

test("a file that fails once is asked for again", async () => {
  await open(1);
  screen.getByText("The part");
});

test("a file that is gone leaves the rest, and offers both ways to get it", async () => {
  await open(2);
  screen.getByText("The rest");
  screen.getByRole("button", { name: "Load the app anew" });
  expect(logged.join()).toContain("KUVO Crash at part: Failed to fetch");

  fireEvent.click(screen.getByRole("button", { name: "Try again" }));
  await pass();
  screen.getByText("The part");
});

test("a file out of reach comes by itself once the host is back", async () => {
  hostIsThere = false;
  await open(1);
  expect(screen.queryByText("Load the app anew")).toBeNull();
  hostIsThere = true;
  await pass(2000);
  screen.getByText("The part");
});

test("what breaks again and again leads to a fresh page", async () => {
  render(
    <Guard name="part" fallback={(fault) => <FaultNote fault={fault} />}>
      <Broken />
    </Guard>,
  );
  screen.getByText("There was an error: no such member");
  expect(screen.queryByText("Load the app anew")).toBeNull();
  fireEvent.click(screen.getByRole("button", { name: "Try again" }));
  screen.getByRole("button", { name: "Load the app anew" });
});
