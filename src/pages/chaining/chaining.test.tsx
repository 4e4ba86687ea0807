import { act, cleanup, fireEvent, render, screen, waitFor } from "@testing-library/react";
import { observable, runInAction } from "mobx";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { provide, registerAndInitInstance } from "../../config/registry.ts";
import { PanicTargetModel } from "../../models/chaining/panic_target_model.ts";
import { TargetModel } from "../../models/chaining/target_model.ts";
import type { ConnectionState } from "../../platform/host_connection.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { AudioController } from "../../providers/audio_controller.ts";
import { ChainStatusController } from "../../providers/chain/chain_status_controller.ts";
import { Navigation } from "../../providers/navigation.ts";
import { OwnStatusController } from "../../providers/own_status/own_status_controller.ts";
import { SettingsProvider } from "../../providers/settings_provider.ts";
import { UserController } from "../../providers/user_controller.ts";
import { prefs } from "../../services/prefs.ts";
import { registerMock } from "../../testing.ts";
import { redirectLogTo } from "../../utils/log.ts";
import { recordToasts } from "../../utils/testing.ts";
import { ValueStream } from "../../utils/value_stream.ts";
import { ChainWidget } from "../../widgets/chaining/chain_widget.tsx";
import { useOnLeaveSection } from "../../widgets/chaining/chaining_tab.ts";
import { SectionInFrontProvider, useIsPageVisible } from "../../widgets/common/use_is_page_visible.ts";
import AddChainTargetDialog from "./add_chain_target_dialog.tsx";
import ChainWidgetOptions from "./chain_widget_options.tsx";
import { ChainingTabs } from "./chaining_page.tsx";
import type { ChainingTab } from "./chaining_tabs.ts";

let platform: TestPlatform;
let stopLogListener: () => void;
let chainController: ChainStatusController;
beforeEach(async () => {
  stopLogListener = redirectLogTo(() => undefined);
  platform = await createTestPlatform();
  provide("Navigation", () => new Navigation());
  provide("SettingsProvider", () => new SettingsProvider());
  registerAndInitInstance("UserController", new UserController());
  registerAndInitInstance("AudioController", new AudioController());
  registerAndInitInstance("OwnStatusController", new OwnStatusController());
  chainController = registerAndInitInstance("ChainStatusController", new ChainStatusController());
  await chainController.watcherSettings.whenLoaded;
});
afterEach(async () => {
  cleanup();
  vi.restoreAllMocks();
  await platform.end();
  stopLogListener();
});

const tapElement = (role: string, name: string) => fireEvent.click(screen.getByRole(role, { name }));

function ClickCounter() {
  const [count, setCount] = useState(0);
  return (
    <button type="button" onClick={() => setCount(count + 1)}>
      Counted {count}
    </button>
  );
}
const ThirdTabView = () => <p>Page Three</p>;

test("keeps each tab's state, and remembers the last tab even if others appear or disappear", async () => {
  const secondTab = { has: true };
  const tabs = ["One", "Two", "Three"].map(
    (label, id): ChainingTab => ({
      id,
      label,
      analyticsName: label,
      icon: "",
      View: label === "Three" ? ThirdTabView : ClickCounter,
      isAvailable: () => label !== "Two" || secondTab.has,
    }),
  );
  await prefs.setChainingCurrentPage(2);
  const { unmount } = render(<ChainingTabs tabs={tabs} />);
  await screen.findByText("Page Three");
  expect(screen.queryByText("Counted 0")).toBeNull();
  tapElement("tab", "One");
  fireEvent.click(screen.getByText("Counted 0"));
  tapElement("tab", "Two");
  tapElement("tab", "One");
  screen.getByText("Counted 1");
  tapElement("tab", "Two");
  unmount();

  secondTab.has = false;
  render(<ChainingTabs tabs={tabs} />);
  await screen.findByText("Counted 0");
  expect(screen.getAllByRole("tab", { selected: true }).map((one) => one.textContent)).toEqual(["One"]);
});

test("shows an error in a tab that fails, and keeps the other tabs usable", async () => {
  vi.spyOn(console, "error").mockReturnValue();
  const tabViews = {
    Broken: () => {
      throw new Error("no such star");
    },
    Third: ThirdTabView,
  };
  const tabs = Object.entries(tabViews).map(
    ([label, View], id): ChainingTab => ({ id, label, analyticsName: label, icon: "", View }),
  );
  await prefs.setChainingCurrentPage(0);
  render(<ChainingTabs tabs={tabs} />);
  await screen.findByText("There was an error: no such star");
  tapElement("tab", "Third");
  screen.getByText("Page Three");
});

test("calls a tab's leave callback when another section opens, but not for another tab or the browser in front", async () => {
  const drawerState = registerMock("DrawerPageState", observable({ currentSection: "chaining" }));
  const browser = registerMock("WebViewProvider", observable({ browserShowInForeground: false }));
  const onLeaveSection = vi.fn();
  const TabWithLeaveCallback = observer(() => {
    useOnLeaveSection(onLeaveSection);
    return <p>{useIsPageVisible() ? "in front" : "covered"}</p>;
  });
  const tabs = [TabWithLeaveCallback, ThirdTabView].map(
    (View, id): ChainingTab => ({ id, label: `Tab ${id}`, analyticsName: "", icon: "", View }),
  );
  await prefs.setChainingCurrentPage(0);
  render(
    <SectionInFrontProvider section="chaining">
      <ChainingTabs tabs={tabs} />
    </SectionInFrontProvider>,
  );
  await screen.findByText("in front");
  act(() => runInAction(() => Object.assign(browser, { browserShowInForeground: true })));
  await screen.findByText("covered");
  act(() => runInAction(() => Object.assign(browser, { browserShowInForeground: false })));
  tapElement("tab", "Tab 1");
  expect(onLeaveSection).not.toHaveBeenCalled();
  act(() => runInAction(() => Object.assign(drawerState, { currentSection: "profile" })));
  expect(onLeaveSection).toHaveBeenCalledTimes(1);
});

/** Mock `IntersectionObserver` that reports every element as visible, even in tabs that are hidden behind another. */
class AlwaysVisibleObserver {
  observe = () => this._callback([{ isIntersecting: true } as IntersectionObserverEntry], this as never);
  disconnect = () => undefined;
  private readonly _callback: IntersectionObserverCallback;
  constructor(callback: IntersectionObserverCallback) {
    this._callback = callback;
  }
}

test("requests the chain only while its bar is in the current tab and the app is visible", async () => {
  vi.stubGlobal("IntersectionObserver", AlwaysVisibleObserver);
  vi.spyOn(ApiCallsV1, "getChainStatus").mockResolvedValue(new ApiError());
  const tabs = [ChainWidget, ThirdTabView].map(
    (View, id): ChainingTab => ({ id, label: `Tab ${id}`, analyticsName: "", icon: "", View }),
  );
  await prefs.setChainingCurrentPage(0);
  render(<ChainingTabs tabs={tabs} />);
  await waitFor(() => expect(chainController.statusTimersActive).toBe(true));
  tapElement("tab", "Tab 1");
  expect(chainController.statusTimersActive).toBe(false);
  tapElement("tab", "Tab 0");
  expect(chainController.statusTimersActive).toBe(true);
  const documentHidden = vi.spyOn(document, "hidden", "get").mockReturnValue(true);
  fireEvent(document, new Event("visibilitychange"));
  expect(chainController.statusTimersActive).toBe(false);
  documentHidden.mockReturnValue(false);
  fireEvent(document, new Event("visibilitychange"));
  expect(chainController.statusTimersActive).toBe(true);
  vi.unstubAllGlobals();
});

test("says that other devices don't follow while the connection is lost", () => {
  vi.stubGlobal("IntersectionObserver", AlwaysVisibleObserver);
  onTestFinished(() => void vi.unstubAllGlobals());
  const stateStream = new ValueStream<ConnectionState>("open");
  registerMock("HostConnection", { stateStream });
  const toastTexts = recordToasts(({ text }) => text);
  runInAction(() => Object.assign(chainController, { watcherActive: true }));
  render(<ChainWidget />);
  stateStream.set("lost");
  tapElement("button", "Chain watcher");
  expect(toastTexts).toEqual([expect.stringMatching(/deactivated!\s+Without a connection/)]);
});

test("changes and resets the alert levels, and switches panic mode on", async () => {
  render(<ChainWidgetOptions />);
  tapElement("switch", "Orange pulse + warning");
  const [, redMax] = screen.getAllByRole("slider", { name: /Red pulse \+ caution/ });
  expect(redMax!.getAttribute("aria-valuetext")).toBe("01:30");
  tapElement("button", "Reset the alert levels");
  tapElement("button", "Reset");
  expect(chainController.watcherSettings.alertBands.getBand("orange2")).toEqual({ enabled: true, min: 60, max: 90 });

  tapElement("switch", "Enable Panic Mode");
  expect(screen.getByRole("slider", { name: "Panic threshold" }).getAttribute("aria-valuetext")).toBe("00:40");
  expect(chainController.watcherSettings.panicModeEnabled).toBe(true);
});

test("adds only valid panic targets, and each only once", async () => {
  const faction = { factionName: "Crew" };
  const knownTarget = {
    ...TargetModel.createEmptyRecord(),
    playerId: 42,
    name: "Ann",
    level: 9,
    faction,
  } as TargetModel;
  vi.spyOn(ApiCallsV1, "getTarget").mockImplementation(async (id) =>
    id === "42" ? knownTarget : new ApiError({ errorId: 6 }),
  );
  render(<AddChainTargetDialog />);
  const submitTargetId = (id: string) => {
    fireEvent.change(screen.getByLabelText("Insert user ID"), { target: { value: id } });
    tapElement("button", "Add");
  };
  submitTargetId(" 42 ");
  await screen.findByText(/Ann \[42\]/);
  await screen.findByText("(Crew) - L9");
  const errorMessages = { "": "Cannot be empty!", x1: "x1 is not a valid ID!", "42": "Already in the list!" };
  for (const [id, fault] of Object.entries(errorMessages)) {
    submitTargetId(id);
    screen.getByText(fault);
  }
  submitTargetId("43");
  await waitFor(() => expect(ApiCallsV1.getTarget).toHaveBeenCalledTimes(2));
  runInAction(() => {
    for (let id = 100; id < 108; id++) chainController.addPanicTarget({ ...PanicTargetModel.createEmptyRecord(), id });
  });
  // The tenth target is still being added.
  vi.mocked(ApiCallsV1.getTarget).mockReturnValue(new Promise(() => undefined));
  submitTargetId("44");
  submitTargetId("45");
  screen.getByText("Maximum 10 targets!");
  tapElement("button", "Remove Ann");
  expect(screen.queryByText(/Ann/)).toBeNull();
});
