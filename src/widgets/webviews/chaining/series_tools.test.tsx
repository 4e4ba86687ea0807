import { act, fireEvent, render, screen } from "@testing-library/react";
import { observable, runInAction } from "mobx";
import { expect, onTestFinished, test, vi } from "vitest";
import { loadSavedSeries } from "../../../providers/chain/saved_series.ts";
import { getAttackUrl } from "../../../services/open_link.ts";
import { createTestApp, registerMock } from "../../../testing.ts";
import { clock } from "../../../utils/clock.ts";
import type { TabPage } from "../page/page_module.ts";
import { AttackNavigator } from "./attack_navigator.ts";
import { attackSeriesPanelAndSavingModule } from "./series_module.tsx";
import { AttackSeriesTools } from "./series_tools.tsx";

test(`doesn't end the series by a second tap on "Next attack" while the last target's page is loading`, async () => {
  const app = await createTestApp();
  onTestFinished(app.end);
  const page = observable({
    currentUrl: "",
    openedPageCount: 0,
    loadUrl: () => undefined,
    setBackButtonClosesBrowser: () => undefined,
  });
  const navigator = new AttackNavigator(page, {
    areSplitScreenToastsOverBrowser: true,
    getTargetSkipSettings: () => ({ skipsAtStart: false, skipsLater: false }),
  });
  const seriesLists = { attackNameList: ["A", "B"], attackNotesList: [null, null], attackNotesColorList: [null, null] };
  const noteSettings = { showNotes: false, showBlankNotes: false, showOnlineFactionWarning: false };
  navigator.startSeriesWithoutOpeningPage({ attackIdList: ["11", "12"], ...seriesLists, ...noteSettings });
  const onEndSeries = vi.fn();
  render(<AttackSeriesTools attackNavigator={navigator} onEndSeries={onEndSeries} />);
  fireEvent.click(screen.getByRole("button", { name: "Next attack" }));

  const endButton = screen.getByRole("button", { name: "End the series" });
  fireEvent.click(endButton);
  expect(onEndSeries).not.toHaveBeenCalled();
  await act(async () => runInAction(() => Object.assign(page, { currentUrl: getAttackUrl("12") })));
  fireEvent.click(endButton);
  expect(onEndSeries).toHaveBeenCalledOnce();
});

test("refreshes a target again that is attacked after the user has returned to the browser", async () => {
  const app = await createTestApp();
  onTestFinished(app.end);
  const refreshedIds: string[][] = [];
  registerMock("WarController", {});
  registerMock("TargetsProvider", {
    findTarget: (playerId) => ({ playerId }),
    updateTargetsAfterAttacks: async (ids) => void refreshedIds.push([...ids]),
  });
  const attackPage = {
    currentUrl: getAttackUrl("11"),
    openedPageCount: 0,
    loadUrl: () => undefined,
    setBackButtonClosesBrowser: () => undefined,
  };
  const page = observable({ ...attackPage, isVisible: true });
  const navigator = new AttackNavigator(page, {
    areSplitScreenToastsOverBrowser: true,
    getTargetSkipSettings: () => ({ skipsAtStart: false, skipsLater: false }),
  });
  const seriesLists = { attackNameList: ["A"], attackNotesList: [null], attackNotesColorList: [null] };
  const noteSettings = { showNotes: false, showBlankNotes: false, showOnlineFactionWarning: false };
  navigator.startSeriesWithoutOpeningPage({ attackIdList: ["11"], ...seriesLists, ...noteSettings });
  const tabPage = {
    attackNavigator: navigator,
    get isVisible() {
      return page.isVisible;
    },
  };
  const { onBrowserHidden, dispose } = attackSeriesPanelAndSavingModule(tabPage as TabPage);
  const closeAndReopenBrowser = () => {
    void onBrowserHidden?.();
    for (const isVisible of [false, true]) runInAction(() => Object.assign(page, { isVisible }));
  };

  closeAndReopenBrowser();
  closeAndReopenBrowser();
  expect(refreshedIds).toEqual([["11"], ["11"]]);
  // Opens another page, where the user attacks nobody.
  runInAction(() => Object.assign(page, { currentUrl: "" }));
  closeAndReopenBrowser();
  closeAndReopenBrowser();
  expect(refreshedIds).toHaveLength(3);
  dispose?.();
});

test("saves what is left of the series for the user's next device, until the series ends", async () => {
  const app = await createTestApp();
  onTestFinished(app.end);
  clock.stopAt(1_790_000_000_000);
  onTestFinished(() => clock.reset());
  const page = observable({
    currentUrl: getAttackUrl("11"),
    openedPageCount: 0,
    isVisible: true,
    loadUrl: (url: string) => runInAction(() => Object.assign(page, { currentUrl: url })),
    setBackButtonClosesBrowser: () => undefined,
  });
  const attackNavigator = new AttackNavigator(page, {
    areSplitScreenToastsOverBrowser: true,
    getTargetSkipSettings: () => ({ skipsAtStart: false, skipsLater: false }),
  });
  const { dispose } = attackSeriesPanelAndSavingModule(Object.assign(page, { attackNavigator }) as unknown as TabPage);
  const seriesLists = {
    attackNameList: ["A", "B"],
    attackNotesList: [null, "Weak"],
    attackNotesColorList: [null, "z"],
  };
  const settings = { showNotes: false, showBlankNotes: false, showOnlineFactionWarning: false };
  attackNavigator.startSeriesWithoutOpeningPage({ attackIdList: ["11", "12"], ...seriesLists, ...settings });
  await vi.waitFor(async () => expect((await loadSavedSeries())?.attackNameList).toEqual(["A", "B"]));
  attackNavigator.openNextTarget();
  await vi.waitFor(async () =>
    expect(await loadSavedSeries()).toEqual({
      attackIdList: ["12"],
      attackNameList: ["B"],
      attackNotesList: ["Weak"],
      attackNotesColorList: ["z"],
      previouslyAttackedIds: ["11", "12"],
      lastAttackTime: clock.now(),
      ...settings,
    }),
  );
  attackNavigator.endSeriesAndRefreshTargets();
  await vi.waitFor(async () => expect(await loadSavedSeries()).toBeNull());
  dispose?.();
});
