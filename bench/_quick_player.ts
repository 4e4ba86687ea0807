import type { Browser, Page } from "playwright-core";
import { desktopSize } from "../e2e/app.ts";
import type { Point } from "../e2e/fingers.ts";
import { controlGame, getGameRequests } from "../e2e/game_control.ts";
import { Player } from "../e2e/player.ts";
import { maxCallsPerMinute } from "../sandbox/api.ts";
import type { LoggedRequest } from "../sandbox/control.ts";
import { createPlayersAndFactions } from "../sandbox/population.ts";
import { fightAddress, hitsPerFight } from "../sandbox/subjects/attacks.ts";
import type { SettingValue } from "../src/platform/stores.ts";
import { getMedian } from "./start.ts";

export interface BenchmarkRow {
  what: string;
  value: string;
  aim: string;
}

/** Time in which the player sees the game's answer and clicks again. */
export const reactionMs = 250;
/** Time after which the player notices that a click had no effect, and clicks again. */
const maxMsUntilEffect = 3000;

export const wait = (ms: number) => new Promise<void>((done) => setTimeout(done, Math.max(0, ms)));
export const formatSeconds = (ms: number) => `${(ms / 1000).toFixed(1)} s`;
export const formatMedianAndMax = (times: number[]) =>
  times.length > 0 ? [getMedian(times), Math.max(...times)].map(formatSeconds).join(", ") : "not seen";

export const { players: gamePlayers, factions } = createPlayersAndFactions();
export const changePlayer = ({ app }: Player, player: string | number, changes: object) =>
  controlGame(app.dataFolder, "player", { player, ...changes }) as Promise<{ name: string; status: { state: string } }>;
export const changeOwnPlayer = (player: Player, changes: object) => changePlayer(player, "MaraQuill", changes);

export const pressButton = (player: Player, name: string) =>
  player.getButton(name).locator("visible=true").first().click();

export async function openSection(player: Player, section: string) {
  const link = player.page.getByRole("link", { name: section, exact: true });
  // On wide screens, the menu is always open.
  if (!(await link.isVisible())) await pressButton(player, "Menu");
  await link.click();
}

export interface StartOptions {
  /** Size of the screen, by default that of a desktop. */
  size?: typeof desktopSize;
  /** Time after which the game answers each click of a fight. */
  answerSeconds?: number;
  settings?: Record<string, SettingValue>;
}

/** Starts the app for a player who wins all fights and has energy for them. */
export async function startPlayer(
  browser: Browser,
  { size = desktopSize, answerSeconds = 0.2, settings }: StartOptions,
): Promise<Player> {
  const player = await Player.start({
    browserOrWebSocketUrl: browser,
    size,
    settings: { kuvo_chainingCurrentPage: 2, ...settings },
  });
  await player.enterLocalGameKey();
  await changeOwnPlayer(player, { war: 0, energy: 10_000, strength: 1e12 });
  await controlGame(player.app.dataFolder, "fault", { on: fightAddress, seconds: answerSeconds, times: 1e6 });
  return player;
}

/**
 * Returns the first expected request since `startedAt` that the game has answered, with the time of the answer;
 * undefined if there is none in time.
 */
export async function waitForAnswer(
  { app }: Player,
  startedAt: number,
  maxMs: number,
  isExpected: (request: LoggedRequest) => boolean,
): Promise<{ path: string; answeredAt: number } | undefined> {
  while (Date.now() - startedAt < maxMs) {
    const request = (await getGameRequests(app.dataFolder)).find((one) => one.at >= startedAt && isExpected(one));
    if (request) return { path: request.path, answeredAt: request.at + request.ms };
    await wait(50);
  }
  return undefined;
}

/** Returns all calls to the game's API in their order, and which of them the game has refused as too many. */
export async function getApiCalls({ app }: Player) {
  const calls = (await getGameRequests(app.dataFolder))
    .filter(({ name }) => name === "api")
    .sort((one, other) => one.at - other.at);
  // Refused calls don't count towards the game's limit.
  const acceptedTimes: number[] = [];
  return calls.map(({ at, path }) => {
    const isRefused = acceptedTimes.filter((time) => time > at - 60_000).length >= maxCallsPerMinute;
    if (!isRefused) acceptedTimes.push(at);
    return { at, path, isRefused };
  });
}

/**
 * Returns the result rows about calls to the game's API since `startedAt`: their number in the busiest minute, and how
 * many the game has refused.
 */
export async function createCallsRows(player: Player, startedAt: number): Promise<BenchmarkRow[]> {
  const calls = (await getApiCalls(player)).filter(({ at }) => at >= startedAt);
  const counts = calls.map(({ at: start }) => calls.filter(({ at }) => at >= start && at < start + 60_000).length);
  const refusedCount = calls.filter(({ isRefused }) => isRefused).length;
  return [
    { what: "API calls in the busiest minute", value: String(Math.max(0, ...counts)), aim: "75" },
    { what: "API calls that the game refused", value: String(refusedCount), aim: "0" },
  ];
}

/** Brings players home, out of hospital and out of jail, where they then stay until somebody beats them. */
export async function makePlayersOkay(player: Player, others: readonly { id: number }[]) {
  for (const { id } of others)
    await changePlayer(player, id, { travel: { to: "Zendra", seconds: 0 }, jail: 0, hospital: 0 });
}

/** Makes all members of the factions attackable, and opens the war list, which then hides those who are beaten. */
export async function openWarList(player: Player, factionIds: readonly number[] = [9533]) {
  const { page } = player;
  await makePlayersOkay(
    player,
    gamePlayers.filter(({ faction }) => factionIds.includes(faction)),
  );
  await openSection(player, "Chaining");
  await pressButton(player, "Add faction");
  for (const factionId of factionIds) {
    await page.getByLabel("Insert faction ID").fill(String(factionId));
    await page.keyboard.press("Enter");
    await page.getByText(`Added ${factions.find(({ id }) => id === factionId)!.name}`).waitFor();
  }
  await pressButton(player, "Close");
  await pressButton(player, "Only who is okay");
  await pressButton(player, "Only who is at home");
  await recordWarList(page);
  // Waits until the cards stand still.
  await wait(2000);
}

/** Opens the browser and the war list side by side. */
export async function openSplitScreen(player: Player, factionIds?: readonly number[]) {
  await openWarList(player, factionIds);
  await pressButton(player, "Split screen");
  const { width, height } = (await player.page.locator(".k-picture").locator("visible=true").last().boundingBox())!;
  await player.referenceBrowser.page.setViewportSize({ width: Math.round(width), height: Math.round(height) });
}

declare const leftAtByName: Record<string, number>;
declare const pressedEnemyNames: string[];
declare const apiFailureTexts: string[];
/**
 * Records when each enemy leaves the list, where on the list the player presses, and what the chain watcher shows when it
 * reports that the game's API has failed.
 */
const recordWarList = (page: Page) =>
  page.evaluate(() => {
    Object.assign(window, { leftAtByName: {}, pressedEnemyNames: [], apiFailureTexts: [] });
    const getName = (card: Element) => card.getAttribute("aria-label")!;
    const getCards = () => [...document.querySelectorAll(".pc-name")].map((name) => name.closest("article")!);
    let previousNames: string[] = [];
    let previousFailureText: string | undefined;
    setInterval(() => {
      const names = getCards().map(getName);
      for (const name of previousNames) if (!names.includes(name)) leftAtByName[name] = Date.now();
      // The list is hidden while the browser covers it.
      if (names.length > 0) previousNames = names;
      const failureText = document.querySelector(".c-failed[role=alert]")?.textContent;
      if (failureText && !previousFailureText) apiFailureTexts.push(failureText);
      previousFailureText = failureText;
    }, 50);
    // Compares positions, because a card that ignores presses isn't the event's target.
    const recordPressedEnemy = ({ clientX: x, clientY: y }: PointerEvent) => {
      const pressedCard = getCards().find((card) => {
        const { left, right, top, bottom } = card.getBoundingClientRect();
        return x >= left && x <= right && y >= top && y <= bottom;
      });
      pressedEnemyNames.push(pressedCard ? getName(pressedCard) : "");
    };
    window.addEventListener("pointerdown", recordPressedEnemy, { capture: true });
  });

export const getApiFailureTexts = ({ page }: Player) => page.evaluate(() => apiFailureTexts);

/** Waits until beaten enemies have left the list, for a minute at most. Returns how long each stayed after the fight. */
export async function waitUntilEnemiesLeft(
  { page }: Player,
  fightEndByName: Record<string, number>,
): Promise<number[]> {
  await page
    .waitForFunction((names) => names.every((name) => leftAtByName[name]), Object.keys(fightEndByName), {
      timeout: 60_000,
    })
    .catch(() => undefined);
  const leftAt = await page.evaluate(() => leftAtByName);
  return Object.entries(fightEndByName).map(([name, endedAt]) => Math.max(0, (leftAt[name] ?? Date.now()) - endedAt));
}

export const isPhone = ({ page }: Player) => page.viewportSize()!.width < 800;

/** Lets another member of the player's faction beat the enemy on top of the list. */
export async function letOtherBeatTopEnemy(player: Player) {
  const topCard = player.page.locator("article", { has: player.page.locator(".pc-name") }).locator("visible=true");
  const name = await topCard.first().getAttribute("aria-label");
  await changePlayer(player, name!, { hit: "OdetteMarsh" });
}

/** Returns the place on the screen where the list shows its first enemy's name. */
export async function getTopEnemyPlace({ page }: Player): Promise<Point> {
  const { x, y, height } = (await page.locator("article .pc-name").locator("visible=true").first().boundingBox())!;
  return { x: x + 40, y: y + height / 2 };
}
/**
 * Presses a place on the screen without waiting for anything there to stand still. Returns the name of the enemy whom
 * the list showed there at that moment, or an empty text.
 */
export async function pressPlace(player: Player, { x, y }: Point): Promise<string> {
  const { page } = player;
  await (isPhone(player) ? page.touchscreen.tap(x, y) : page.mouse.click(x, y));
  return page.evaluate(() => pressedEnemyNames.at(-1)!);
}

/** Waits until the browser has opened an attack page. Returns the attacked player's id; undefined if nothing happens. */
export async function waitForAttackPage(player: Player, pressedAt: number, maxMs = maxMsUntilEffect) {
  const page = await waitForAnswer(player, pressedAt, maxMs, ({ path }) => path.includes("sid=attack&"));
  return page && Number(/user2ID=(\d+)/.exec(page.path)![1]);
}

/** Opens an attack page in the reference browser, which tells where the buttons of such a page are. */
export async function prepareForFights({ referenceBrowser }: Player) {
  await referenceBrowser.page.goto(`${referenceBrowser.siteUrl}/page.php?sid=attack&user2ID=2431676`);
}

interface FightOptions {
  /** Time after which the game answers each click. */
  answerSeconds?: number;
  /** Called for each click that has no effect. The player then clicks again. */
  onIgnoredClick?: () => void;
}

/**
 * Fights against the enemy on the attack page that the browser shows. Returns whether the player has won, and when the
 * game has answered the last click. The game refuses the first click if somebody else has beaten the enemy.
 */
export async function fight(player: Player, enemyId: number, { answerSeconds = 0.2, onIgnoredClick }: FightOptions) {
  const button = "[data-fight] button";
  for (let hits = 0; ; hits++) {
    const isEnemyOkay = (await changePlayer(player, enemyId, {})).status.state === "Okay";
    const isAnswer = ({ path, form }: LoggedRequest) =>
      path.startsWith(`/${fightAddress}&user2ID=${enemyId}`) && form === `hits=${hits}`;
    let endedAt: number | undefined;
    for (let tries = 0; !endedAt; tries++) {
      if (tries === 3) throw new Error(`click ${hits + 1} of a fight has no effect`);
      if (tries > 0) onIgnoredClick?.();
      const pressedAt = Date.now();
      await (isPhone(player) ? player.tapWebPageElement(button) : player.clickWebPageElement(button));
      endedAt = (await waitForAnswer(player, pressedAt, answerSeconds * 1000 + maxMsUntilEffect, isAnswer))?.answeredAt;
    }
    await wait(endedAt + reactionMs - Date.now());
    if (!isEnemyOkay || hits === hitsPerFight) return { isWon: isEnemyOkay, endedAt };
  }
}
