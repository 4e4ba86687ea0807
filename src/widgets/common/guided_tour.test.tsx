/*
 * Runs guided tours on small pages in the test document and judges them mainly by the popover's
 * text and driver.js's own elements. Each test registers mocks for the settings and navigation
 * that `showUnseenTourSteps` looks up before it starts the tour. The tour appears asynchronously,
 * so a test waits for its text before acting on it. Where the tour has to react to changed app
 * state, the mock is a MobX observable, because the tour watches that state with `when`.
 */
import { observable, runInAction } from "mobx";
import { afterEach, expect, onTestFinished, test, vi } from "vitest";
import { registerMock } from "../../testing.ts";
import { showUnseenTourSteps } from "./guided_tour.ts";

afterEach(() => {
  // Ends the tour, whose timer would otherwise fail after the last test, when there is no window any more.
  document.querySelector<HTMLElement>(".driver-popover-close-btn")?.click();
  vi.unstubAllGlobals();
  document.body.replaceChildren();
});

test("starts a tour only when nothing covers its target any more", async () => {
  document.body.innerHTML = "<main><button>Bars</button></main>";
  const addShowCase = vi.fn();
  registerMock("SettingsProvider", { showCases: [], addShowCase });
  registerMock("Navigation", { dialogs: [] });
  // Has to be observable: the tour awaits `when(() => !recoveryScreen)`, which is evaluated again
  // only if MobX sees the change to null.
  const recovery = registerMock("AuthRecovery", observable({ recoveryScreen: "waiting" as const }));
  showUnseenTourSteps([
    { idStoredWhenSeen: "bars", targetSelector: "main button", title: "Did you know?", text: "Tap them" },
  ]);
  // Nothing signals that a tour did not start, so this gives it 200 ms of real time. Steps are
  // stored as seen just before the tour is built, so an uncalled `addShowCase` shows that it is
  // still waiting.
  await new Promise((done) => setTimeout(done, 200));
  expect(addShowCase).not.toHaveBeenCalled();
  runInAction(() => {
    recovery.recoveryScreen = null;
  });
  await vi.waitFor(() => expect(document.body.textContent).toContain("Did you know?"));
  expect(addShowCase).toHaveBeenCalledWith("bars");
});

test("continues a tour when its target is rendered again, and ends it when the target disappears", async () => {
  let notifyResize = (_: { target: Element }[]) => {};
  // Must be in place before the tour starts, because the tour constructs its observer then. The
  // stub only captures the callback, so resize notifications come solely from `hideTarget`.
  vi.stubGlobal(
    "ResizeObserver",
    class {
      constructor(onResize: typeof notifyResize) {
        notifyResize = onResize;
      }
      observe() {}
      disconnect() {}
    },
  );
  const renderTarget = () => {
    document.querySelector("main")?.remove();
    // Inserts the page beside the tour's own elements in the body. Assigning `innerHTML` here
    // would remove the popover, too.
    document.body.insertAdjacentHTML("afterbegin", "<main><button>Bars</button></main>");
    return document.querySelector("main button")!;
  };
  const hideTarget = (target: Element) => {
    // The tour takes an element without client rectangles as hidden, so an empty list is enough.
    target.getClientRects = () => [] as unknown as DOMRectList;
    notifyResize([{ target }]);
  };
  registerMock("SettingsProvider", { showCases: [], addShowCase: () => {} });
  registerMock("Navigation", { dialogs: [] });
  const formerTarget = renderTarget();
  showUnseenTourSteps([
    { idStoredWhenSeen: "bars", targetSelector: "main button", title: "Did you know?", text: "Tap them" },
  ]);
  await vi.waitFor(() => expect(document.body.textContent).toContain("Did you know?"));
  const newTarget = renderTarget();
  // The former button reports that it is hidden, but the selector now finds the new button, which
  // is rendered. The tour therefore moves to step 0 again instead of ending.
  hideTarget(formerTarget);
  expect(document.body.textContent).toContain("Did you know?");
  await vi.waitFor(() => expect(newTarget.classList).toContain("driver-active-element"));
  // This time the selector finds the same hidden button, so there is nothing to move to and the
  // tour ends.
  hideTarget(newTarget);
  await vi.waitFor(() => expect(document.body.textContent).not.toContain("Did you know?"));
});

test("moves a tour's highlight when its target moves", async () => {
  document.body.innerHTML = "<main><button>Bars</button></main>";
  registerMock("SettingsProvider", { showCases: [], addShowCase: () => {} });
  registerMock("Navigation", { dialogs: [] });
  // Disables animations, so that only the tour's timer can move the highlight.
  vi.stubGlobal("matchMedia", () => ({ matches: true }));
  let top = 100;
  // Reads `top` at each call, so assigning the variable moves the button without any event. Only
  // the tour's refresh every 200 ms can notice it.
  document.querySelector("button")!.getBoundingClientRect = () => new DOMRect(10, top, 50, 20);
  showUnseenTourSteps([
    { idStoredWhenSeen: "bars", targetSelector: "main button", title: "Did you know?", text: "Tap them" },
  ]);
  // The overlay's path starts at the cutout's top left, after the rounded corner: x is 10 - 4
  // (`stagePadding`) + 5 (driver.js's default radius) = 11, and y is the target's top - 4. A top
  // of 100 gives "M11,96 " and 135 gives "M11,131 ". The space at the end keeps longer numbers
  // from matching.
  const expectHighlightAt = (targetTop: number) =>
    vi.waitFor(() =>
      expect(document.querySelector(".driver-overlay path")?.getAttribute("d")).toContain(`M11,${targetTop - 4} `),
    );
  await expectHighlightAt(100);
  top = 135;
  await expectHighlightAt(135);
});

test("repeats a tour that was interrupted by a dialog, from the step where it stopped", async () => {
  document.body.innerHTML = "<main><button>Bars</button><button>Clock</button></main>";
  const shownStepIds = new Set<string>();
  registerMock("SettingsProvider", {
    // A getter, so that the second call of `showUnseenTourSteps` sees what the first tour stored
    // and took back.
    get showCases() {
      return [...shownStepIds];
    },
    addShowCase: (id) => void shownStepIds.add(id),
    markGuidedTourStepUnseen: (id) => void shownStepIds.delete(id),
  });
  const navigation = registerMock("Navigation", observable({ dialogs: [] as never[] }));
  const setOpenDialogs = (dialogs: unknown[]) => runInAction(() => Object.assign(navigation, { dialogs }));
  const tourSteps = ["Bars", "Clock"].map((id, index) => ({
    idStoredWhenSeen: id,
    targetSelector: `main button:nth-child(${index + 1})`,
    title: `About ${id}`,
    text: "Tap",
  }));
  showUnseenTourSteps(tourSteps);
  await vi.waitFor(() => expect(document.body.textContent).toContain("About Bars"));
  document.querySelector<HTMLElement>(".driver-popover-next-btn")!.click();
  await vi.waitFor(() => expect(document.body.textContent).toContain("About Clock"));
  // Both ids were stored when the tour started. The dialog opens at step index 1, so only the ids
  // from there on, here "Clock", are taken back. The reaction runs as soon as the action ends,
  // hence no waiting below.
  setOpenDialogs([{}]);
  expect(document.body.textContent).not.toContain("About Clock");
  expect([...shownStepIds]).toEqual(["Bars"]);
  // The dialog must be gone first, because no tour starts while `dialogs` has an entry.
  setOpenDialogs([]);
  showUnseenTourSteps(tourSteps);
  await vi.waitFor(() => expect(document.body.textContent).toContain("About Clock"));
});

test("ignores a tap outside that began before the tour appeared, and ends the tour on a later one", async () => {
  document.body.innerHTML = "<main><button>Bars</button></main>";
  registerMock("SettingsProvider", { showCases: [], addShowCase: () => {} });
  registerMock("Navigation", { dialogs: [] });
  // With the clock at 5000 when the first step becomes visible, taps count only after 5500.
  const performanceNow = vi.spyOn(performance, "now").mockReturnValue(5000);
  onTestFinished(() => performanceNow.mockRestore());
  showUnseenTourSteps([
    { idStoredWhenSeen: "bars", targetSelector: "main button", title: "Did you know?", text: "Tap them" },
  ]);
  await vi.waitFor(() => expect(document.body.textContent).toContain("Did you know?"));
  const tapOutside = (tappedAt: number) => {
    const tap = new MouseEvent("click", { bubbles: true });
    vi.stubGlobal("event", { timeStamp: tappedAt });
    document.querySelector(".driver-overlay path")!.dispatchEvent(tap);
  };
  performanceNow.mockReturnValue(8000);
  // Handled at 8000 but made at 5100, which is before 5500. A tour that compared the time of
  // handling would end here.
  tapOutside(5100);
  expect(document.body.textContent).toContain("Did you know?");
  // The popover's text can appear before the highlight is complete, and until then no tap counts.
  // Each try therefore moves the clock on by 1000, more than the 500 ms of ignored taps, and taps
  // again.
  await vi.waitFor(() => {
    performanceNow.mockReturnValue(performance.now() + 1000);
    tapOutside(performance.now());
    expect(document.body.textContent).not.toContain("Did you know?");
  });
});
