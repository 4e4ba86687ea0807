import { afterEach, beforeEach, expect, test } from "vitest";
import { type TestPlatform, testPlatform } from "../../../host/testing.ts";
import { register } from "../../config/registry.ts";
import { PlatformError } from "../../platform/platform_error.ts";
import { SettingsProvider } from "../../providers/settings_provider.ts";
import { clock } from "../../utils/clock.ts";
import { downloadStatsChart } from "./stats_chart_download.ts";

let platform: TestPlatform;
let asked: string[];
let answer: () => { status: number; text: string };

const good = JSON.stringify({ status: true, message: "", data: [{ strength: 5, timestamp: 1 }] });

beforeEach(async () => {
  platform = await testPlatform();
  asked = [];
  const request = async ({ url }: { url: string }) => {
    asked.push(url);
    const { status, text } = answer();
    return { status, reason: "", headers: {}, cookies: [], body: new TextEncoder().encode(text) };
  };
  Object.defineProperty(platform, "http", { value: { request } });
  register("SettingsProvider", new SettingsProvider());
  register("UserController", { alternativeZendraStatsKey: "a/../key" } as never);
});
afterEach(() => platform.end());

test("a history is kept for 26 hours, and longer while the site fails", async () => {
  answer = () => ({ status: 200, text: good });
  for (const hours of [0, 25, 1]) {
    clock.step(hours * 3_600_000);
    expect((await downloadStatsChart())?.chart?.data).toHaveLength(1);
  }
  // The key can't lead to another address.
  expect(asked).toEqual(Array(2).fill(expect.stringMatching(/\/api\/v1\/a%2F\.\.%2Fkey\/battlestats\/graph$/)));
  clock.step(48 * 3_600_000);
  answer = () => ({ status: 500, text: "" });
  expect(await downloadStatsChart()).toMatchObject({ chart: { status: true }, error: null });
});

test("a refusal counts for an hour, a site that is out of order for minutes, a broken line until the next try", async () => {
  answer = () => ({ status: 401, text: "" });
  const refused = await downloadStatsChart();
  clock.step(59 * 60_000);
  expect(await downloadStatsChart(refused)).toBe(refused);
  expect(asked).toHaveLength(1);
  register("UserController", { alternativeZendraStatsKey: "another" } as never);
  answer = () => {
    throw new PlatformError("network", "");
  };
  const broken = await downloadStatsChart(refused);
  await downloadStatsChart(broken);
  expect(asked).toHaveLength(3);

  answer = () => ({ status: 502, text: "" });
  const down = await downloadStatsChart(broken);
  clock.step(240_000);
  expect(await downloadStatsChart(down)).toBe(down);
  clock.step(60_000);
  answer = () => ({ status: 200, text: good });
  expect((await downloadStatsChart(down))?.error).toBeNull();
});

test("without the site there is neither a request nor an error", async () => {
  const { zendrastats: _, ...services } = platform.config.services;
  Object.assign(platform, { config: { ...platform.config, services } });
  expect([await downloadStatsChart(), asked]).toEqual([null, []]);
});

test.each([
  ["Zendra Stats had a server problem.", () => ({ status: 502, text: "" })],
  [
    "User not found. Please make sure",
    () => ({ status: 200, text: '{"status":false,"message":"ERROR: User not found."}' }),
  ],
  [
    "User not found. Please make sure",
    () => ({ status: 404, text: '{"status":false,"message":"ERROR: User not found."}' }),
  ],
  [
    "connection timed out",
    () => {
      throw new PlatformError("timeout", "https://stats/a/../key");
    },
  ],
])("without a saved history it says why: %s", async (reason, fails) => {
  answer = fails;
  const outcome = await downloadStatsChart();
  expect(outcome?.error).toContain(`Zendra Stats chart error: ${reason}`);
});
