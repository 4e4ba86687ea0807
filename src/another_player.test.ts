import { isDeepStrictEqual } from "node:util";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { getSecureStore } from "../host/services/secure_store.ts";
import { getAllCreated, the } from "./config/registry.ts";
import { ApiCallsV1 } from "./providers/api/api_calls_v1.ts";
import { ApiError } from "./providers/api/api_error.ts";
import { FFScouterComm } from "./providers/ffscouter/ffscouter_comm.ts";
import { fetchNaturalNerves } from "./providers/natural_nerve/natural_nerve.ts";
import "./providers/targets/attacks_provider.ts";
import { drainFcmInbox, messagingBackgroundHandler } from "./services/background_push.ts";
import { getPlainAccessors, prefs } from "./services/prefs.ts";
import { defaultSettings, playerSettings, type SettingKey } from "./services/prefs_table.ts";
import { standIn, type TestApp, testApp } from "./testing.ts";

let app: TestApp;
beforeEach(async () => {
  app = await testApp({ withLocalGame: true });
});
afterEach(() => app.end());

async function signIn(userApiKey: string) {
  const profile = await ApiCallsV1.getOwnProfileBasic({ forcedApiKey: userApiKey });
  if (profile instanceof ApiError) throw new Error(profile.zendraErrorDetails);
  the("UserController").setUserDetails({ ...profile, userApiKey, userApiKeyValid: true });
  return profile;
}

/** Returns the paths in the app's memory that contain one of these texts. */
function placesOf(texts: readonly string[]): string[] {
  const found: string[] = [];
  const seen = new Set<unknown>();
  const look = (value: unknown, path: string) => {
    if (typeof value === "string" && texts.some((text) => value.includes(text))) found.push(path);
    if (typeof value !== "object" || value === null || seen.has(value)) return;
    seen.add(value);
    const inside = value instanceof Map || value instanceof Set ? [...value] : value;
    for (const key of Object.keys(inside)) look((inside as Record<string, unknown>)[key], `${path}.${key}`);
  };
  for (const [name, one] of getAllCreated()) look(one, name);
  return found;
}

test("clears everything about the previous player after another one signs in, and keeps their lists", async () => {
  const user = the("UserController");
  const settingsProvider = the("SettingsProvider");
  await Promise.all([settingsProvider.loaded, user.loadPreferences()]);
  const mara = await signIn(app.game.key);
  const address = "mara@quill.example";
  const personalTexts = [mara.name!, app.game.key, address];
  await app.cloud.signInAnonymously();
  await the("FirestoreHelper").uploadUsersProfileDetail(user.basic!);
  await the("GameCalendar").load();
  await the("OwnStatusController").getOrSetStatus();
  await the("ChainStatusController").getChainStatus();
  await the("AttacksProvider").load();
  await the("RetalsController").update();
  await the("SpiesController").fetchSpies();
  await fetchNaturalNerves("ovik");
  await the("NativeAuthProvider").requestZendraFirstStandardLoginAuth(address, "kuvo");
  settingsProvider.ffScouterEnabledStatus = 1;
  await FFScouterComm.registerKey(user.apiKey);
  const attacked = the("AttacksProvider").attacks.find(({ targetId }) => targetId !== "")!.targetId;
  const targets = the("TargetsProvider");
  const added = await targets.addTarget(await targets.getAttacks(), attacked);
  expect(added).toMatchObject({ success: true });
  await the("FFScouterCacheController").ensureFresh([Number(attacked)]);
  expect(targets.targets[0]!.respectGain).not.toBe(-1);
  const getLoadedData = () => [
    the("SpiesController").lists.ovik.spies.length > 0,
    the("FFScouterCacheController").hasFresh(Number(attacked)),
  ];
  expect([getLoadedData(), placesOf(personalTexts).length > 9]).toEqual([[true, true], true]);

  const secure = getSecureStore(app.context);
  expect(await secure.get("kuvo_nativePasswordHash")).not.toBeNull();

  // Settings that still have their default get another value, so that the test notices whether they are reset.
  for (const key of Object.keys(defaultSettings) as SettingKey[]) {
    const { read, write } = getPlainAccessors(key);
    const start = defaultSettings[key];
    if (!isDeepStrictEqual(await read(), start)) continue;
    const others = { boolean: !start, number: 77, string: "x", object: ["x"] };
    await write(others[typeof start as keyof typeof others] as never);
  }
  // An alert that arrived while the app was closed.
  const alert = { title: "Stocks", body: "SOU has reached $20" };
  await messagingBackgroundHandler({ data: { channelId: "Alerts stocks" }, notification: alert });
  const stored = async (): Promise<Record<string, unknown>> => Object.fromEntries(await app.settings.all());
  const before = await stored();
  const piet = await signIn("KuvoLocalPlayer4");
  expect([getLoadedData(), placesOf(personalTexts)]).toEqual([[false, false], []]);
  await vi.waitFor(async () => expect(await prefs.getAlternativeKeysPlayer()).toBe(piet.playerId));
  const after = await stored();
  await drainFcmInbox();
  expect(await prefs.getDataStockMarket()).toBe("");
  expect([await app.gameLogin.known(mara.playerId!), await secure.get("kuvo_nativePasswordHash")]).toEqual([
    null,
    null,
  ]);
  const changed = Object.keys(before).filter((key) => !isDeepStrictEqual(before[key], after[key]));
  const own = ["kuvo_ownDetails", "kuvo_alternativeKeysPlayer", "pfa_lastKnownFaction", "pfa_lastKnownCompany"];
  const fights = ["kuvo_targetsList", "kuvo_warFactions"];
  expect(changed.sort()).toEqual([...Object.keys(playerSettings), ...own, ...fights].sort());
  expect(targets.targets).toMatchObject([{ playerId: Number(attacked), respectGain: -1 }]);
});

test("ends the previous player's series of attacks when another player signs in", async () => {
  await the("UserController").loadPreferences();
  await signIn(app.game.key);
  const cancelChainingBrowser = vi.fn();
  standIn("WebViewProvider", { cancelChainingBrowser });
  await signIn("KuvoLocalPlayer4");
  expect(cancelChainingBrowser).toHaveBeenCalled();
});
