import { act, cleanup, fireEvent, render, screen } from "@testing-library/react";
import { afterEach, expect, test, vi } from "vitest";
import { the } from "../../config/registry.ts";
import { ApiCallsV1 } from "../../providers/api/api_calls_v1.ts";
import { prefs } from "../../services/prefs.ts";
import { createTestApp, type TestApp } from "../../testing.ts";
import { pauseAfterButtonChange } from "../../utils/pause.ts";
import { AddAndRefreshButtons } from "./list_actions.tsx";

let app: TestApp;
afterEach(async () => {
  cleanup();
  vi.restoreAllMocks();
  await app.end();
});

test("doesn't stop the refresh of a list on a double tap, but on a later tap", async () => {
  app = await createTestApp();
  await prefs.setFriendsList(['{"player_id":5,"name":"Otter"}']);
  vi.spyOn(ApiCallsV1, "getFriends").mockReturnValue(new Promise(() => undefined));
  const { friendList } = the("FriendsProvider");
  await friendList.whenLoaded;
  render(<AddAndRefreshButtons list={friendList} successVerb="updated" onAdd={() => undefined} />);
  fireEvent.click(screen.getByRole("button", { name: "Refresh all" }));
  const stopButton = await screen.findByRole("button", { name: "Stop refreshing" });
  fireEvent.click(stopButton);
  expect(friendList.runningRefreshProgress?.isStopped).toBe(false);
  await act(pauseAfterButtonChange);
  fireEvent.click(stopButton);
  await screen.findByRole("button", { name: "Refresh all" });
});
