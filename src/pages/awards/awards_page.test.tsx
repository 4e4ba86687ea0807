import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { the } from "../../config/registry.ts";
import { awardFromJson } from "../../models/awards/award.ts";
import { PlatformError } from "../../platform/platform_error.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { ApiError } from "../../providers/api/api_error.ts";
import { type TestApp, testApp } from "../../testing.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { hearToasts } from "../../utils/testing.ts";
import { AwardProgress } from "./award_progress.tsx";
import AwardsPage from "./awards_page.tsx";
import { PinButton } from "./pin_button.tsx";

let app: TestApp;
beforeEach(async () => {
  app = await testApp({ plays: true });
});
afterEach(async () => {
  cleanup();
  await app.end();
});

async function signIn(userApiKey: string) {
  const profile = await ApiCallsV1.getOwnProfileBasic({ forcedApiKey: userApiKey });
  if (profile instanceof ApiError) throw new Error(profile.zendraErrorDetails);
  act(() => the("UserController").setUserDetails({ ...profile, userApiKey, userApiKeyValid: true }));
}

const awardOf = (id: string, name: string) =>
  awardFromJson(id, "Crimes", readJsonObject(`{"awardType":"Honor","achieve":0.5,"name":"${name}"}`))!;

async function openAwards() {
  await signIn(app.game.key);
  act(() => the("DrawerPageState").openSection("awards"));
  render(<AwardsPage />);
  fireEvent.click(await screen.findByRole("button", { name: "Show my awards" }));
  await screen.findByText("AWARDS LIST");
}

test("the next player sees nobody else's awards, and is asked before their own key leaves for the site", async () => {
  const list = vi.spyOn(app.awards, "list");
  await openAwards();
  act(() => the("DrawerPageState").openSection("settings"));
  await signIn("KuvoLocalPlayer2");
  act(() => the("DrawerPageState").openSection("awards"));
  await screen.findByRole("button", { name: "Show my awards" });
  expect(screen.queryByText("AWARDS LIST")).toBeNull();
  expect(list.mock.calls).toEqual([[app.game.key]]);
});

test("a player whom the site doesn't know any more learns what to do, in place of older figures", async () => {
  const list = vi.spyOn(app.awards, "list");
  await openAwards();
  list.mockRejectedValueOnce(new PlatformError("refused", "Who is that?"));
  act(() => the("DrawerPageState").openSection("settings"));
  act(() => the("DrawerPageState").openSection("awards"));
  fireEvent.click(await screen.findByRole("button", { name: "Try again" }));
  await screen.findByText("AWARDS LIST");
});

test("a pinned award has two buttons, but its pin is taken off once, also when the player taps on until they see it", async () => {
  const award = awardOf("12", "Thief");
  the("AwardsProvider").setPinned([award]);
  const toggled = vi.spyOn(app.awards, "togglePin").mockResolvedValue('{"pinnedAwards":[]}');
  render(
    <>
      <PinButton award={award} />
      <PinButton award={award} />
    </>,
  );
  for (const button of screen.getAllByRole("button", { name: "Unpin Thief" })) fireEvent.click(button);
  await vi.waitFor(() => expect(the("AwardsProvider").pinnedList).toEqual([]));
  for (const button of screen.getAllByRole("button")) fireEvent.click(button);
  expect(await screen.findAllByRole("button", { name: "Pin Thief" })).toHaveLength(2);
  expect(toggled).toHaveBeenCalledOnce();
});

test("the next player hears nothing of a pin that the former one waited for", async () => {
  await signIn(app.game.key);
  const said = hearToasts(({ text }) => text);
  const answer = Promise.withResolvers<string>();
  vi.spyOn(app.awards, "togglePin").mockReturnValue(answer.promise);
  const award = awardOf("12", "Thief");
  render(<PinButton award={award} />);
  fireEvent.click(screen.getByRole("button"));
  await signIn("KuvoLocalPlayer2");
  answer.resolve('{"pinnedAwards":["12"]}');
  await vi.waitFor(() => expect(the("AwardsProvider").isAsked(award)).toBe(false));
  expect(said).toEqual([]);
});

test("who taps on one pin too many in a row reads that there is no room, not that they should try again", async () => {
  const said = hearToasts(({ text }) => text);
  const taken: string[] = [];
  vi.spyOn(app.awards, "togglePin").mockImplementation(async (_, id) => {
    if (taken.length < 3) taken.push(id);
    return JSON.stringify({ pinnedAwards: taken });
  });
  const awards = ["1", "2", "3", "4"].map((id) => awardOf(id, `Thief ${id}`));
  render(awards.map((award) => <PinButton key={award.id} award={award} />));
  for (const pin of screen.getAllByRole("button")) fireEvent.click(pin);
  await vi.waitFor(() => expect(said).toHaveLength(4));
  expect(said.at(-1)).toBe("Could not pin Thief 4! Only 3 pinned awards are allowed!");
});

test.each([
  [0.29, "29%"],
  [0.57, "57%"],
  [0.999, "99%"],
  [1, "100%"],
])("of an award that is done to %d the player reads %s", (achieve, percent) => {
  render(<AwardProgress award={{ ...awardOf("12", "Thief"), achieve }} />);
  expect(screen.getByRole("meter").textContent).toBe(`${percent} - 0/0`);
});
