import { act, fireEvent, render, screen } from "@testing-library/react";
import { observable, runInAction } from "mobx";
import { expect, onTestFinished, test, vi } from "vitest";
import { attackUrl } from "../../../services/open_link.ts";
import { standIn, testApp } from "../../../testing.ts";
import type { ToolPage } from "../page/page_module.ts";
import { AttackNavigator } from "./attack_navigator.ts";
import { seriesModule } from "./series_module.tsx";
import { SeriesTools } from "./series_tools.tsx";

test(`doesn't end the series by a second tap on "Next attack" while the last target's page is loading`, async () => {
  const app = await testApp();
  onTestFinished(app.end);
  const page = observable({
    currentUrl: "",
    destinationUrl: "",
    load: () => undefined,
    setBackButton: () => undefined,
  });
  const walk = new AttackNavigator(page, { ofBrowser: true, getSkipRules: () => ({ first: false, later: false }) });
  const lists = { attackNameList: ["A", "B"], attackNotesList: [null, null], attackNotesColorList: [null, null] };
  const shown = { showNotes: false, showBlankNotes: false, showOnlineFactionWarning: false };
  walk.start({ attackIdList: ["11", "12"], ...lists, ...shown });
  const end = vi.fn();
  render(<SeriesTools attackNavigator={walk} onEnd={end} />);
  fireEvent.click(screen.getByRole("button", { name: "Next attack" }));

  const last = screen.getByRole("button", { name: "End the series" });
  fireEvent.click(last);
  expect(end).not.toHaveBeenCalled();
  await act(async () => runInAction(() => Object.assign(page, { currentUrl: attackUrl("12") })));
  fireEvent.click(last);
  expect(end).toHaveBeenCalledOnce();
});

test("refreshes a target again that is attacked after the user has returned to the browser", async () => {
  const app = await testApp();
  onTestFinished(app.end);
  const updated: string[][] = [];
  standIn("WarController", {});
  standIn("TargetsProvider", {
    findTarget: (playerId) => ({ playerId }),
    updateTargetsAfterAttacks: async (ids) => void updated.push([...ids]),
  });
  const web = {
    currentUrl: attackUrl("11"),
    destinationUrl: "",
    load: () => undefined,
    setBackButton: () => undefined,
  };
  const page = observable({ ...web, isSeen: true });
  const walk = new AttackNavigator(page, { ofBrowser: true, getSkipRules: () => ({ first: false, later: false }) });
  const lists = { attackNameList: ["A"], attackNotesList: [null], attackNotesColorList: [null] };
  const shown = { showNotes: false, showBlankNotes: false, showOnlineFactionWarning: false };
  walk.start({ attackIdList: ["11"], ...lists, ...shown });
  const tool = {
    attackNavigator: walk,
    get isSeen() {
      return page.isSeen;
    },
  };
  const { onBrowserClosed, dispose } = seriesModule(tool as ToolPage);
  const closeAndComeBack = () => {
    void onBrowserClosed?.();
    for (const isSeen of [false, true]) runInAction(() => Object.assign(page, { isSeen }));
  };

  closeAndComeBack();
  closeAndComeBack();
  expect(updated).toEqual([["11"], ["11"]]);
  // On other pages, the user attacks nobody.
  runInAction(() => Object.assign(page, { currentUrl: "" }));
  closeAndComeBack();
  closeAndComeBack();
  expect(updated).toHaveLength(3);
  dispose?.();
});
