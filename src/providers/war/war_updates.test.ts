/*
 * Runs a `WarController` against a local sandbox of the game and follows one release reminder from
 * planning through rescheduling to removal. The test changes a player through the sandbox's
 * control requests, lets the controller update, then compares the platform's pending
 * notifications. The app's clock is stopped and moves only by explicit steps, which makes the
 * remaining milliseconds exact.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { type TestPlatform, testPlatform } from "../../../host/testing.ts";
import { type SandboxInfo, startSandbox } from "../../../sandbox/main.ts";
import { register } from "../../config/registry.ts";
import { clock } from "../../utils/clock.ts";
import { ApiCallerController } from "../api/api_caller_controller.ts";
import { SettingsProvider } from "../settings_provider.ts";
import { WarController } from "./war_controller.ts";

const enemies = "9533";
let folder: string;
let game: SandboxInfo;
let platform: TestPlatform;
let war: WarController;

// The sandbox starts first, because the platform and the API key come from it. Its new state
// folder keeps tests independent of each other.
beforeEach(async () => {
  folder = mkdtempSync(join(tmpdir(), "kuvo-war-"));
  game = await startSandbox({ stateFolder: folder });
  platform = await testPlatform({ game });
  clock.stopAt(Date.UTC(2026, 4, 4, 12));
  register("UserController", { apiKey: game.key, playerId: 7 } as never);
  register("SettingsProvider", new SettingsProvider());
  register("ApiCallerController", new ApiCallerController());
  war = new WarController();
  expect(await war.addFaction(enemies)).toMatchObject({ success: true });
});
// Closes the sandbox before deleting its folder, and resets the clock so that the stopped time
// doesn't reach other tests.
afterEach(async () => {
  await platform.end();
  await game.close();
  rmSync(folder, { recursive: true, force: true });
  clock.reset();
});

/**
 * Checks the status at once, so that a rejected control request fails here and not as a puzzling
 * reminder later.
 */
const steer = async (path: string, body: object) => {
  const headers = { "content-type": "application/json" };
  const url = `http://127.0.0.1:${game.port}/control/${path}`;
  expect((await fetch(url, { method: "POST", headers, body: JSON.stringify(body) })).status).toBe(200);
};
const hit = (player: string, seconds: number) => steer("player", { player, hit: { by: "MaraQuill", seconds } });

test("a reminder comes 15 seconds before a member's release, follows a new stay and goes when they are free", async () => {
  const { memberId, name } = war.members.find(({ status }) => status.state === "Okay")!;
  const planned = async () =>
    (await platform.notifications.pending()).map(({ id, at, title, body }) => ({
      id,
      ms: at - clock.now(),
      text: `${title}: ${body}`,
    }));
  // The update must precede the toggle, so that the controller knows about the stay. The reminder
  // is then due in 60 - 15 = 45 seconds.
  await hit(name!, 60);
  await war.updates.quick();
  await war.releases.toggle(memberId);
  expect(await planned()).toEqual([
    { id: memberId, ms: 45_000, text: `War target: ${name} is about to be released from hospital!` },
  ]);
  // One second before the first reminder, a new stay of 20 seconds moves it to 20 - 15 = 5 seconds
  // from now. `waitFor` allows for rescheduling that outlasts `quick()`.
  clock.step(44_000);
  await hit(name!, 20);
  await war.updates.quick();
  await vi.waitFor(async () => expect(await planned()).toMatchObject([{ id: memberId, ms: 5_000 }]));
  await steer("player", { player: name, hospital: 0 });
  await war.updates.quick();
  await vi.waitFor(async () => expect(await planned()).toEqual([]));
  expect(war.releases.due(memberId)).toBeNull();
});
