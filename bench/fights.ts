import { type Browser, chromium, type Page } from "playwright-core";
import { desktopSize, phoneSize } from "../e2e/app.ts";
import { findChromium } from "../e2e/browser.ts";
import type { Point } from "../e2e/fingers.ts";
import { controlGame, getGameRequests } from "../e2e/game_control.ts";
import { Player } from "../e2e/player.ts";
import { maxCallsPerMinute } from "../sandbox/api.ts";
import type { LoggedRequest } from "../sandbox/control.ts";
import { fightAddress, hitsPerFight } from "../sandbox/subjects/attacks.ts";
import type { SettingValue } from "../src/platform/stores.ts";
import { getMedian } from "./start.ts";

// Arguments choose routines by their names below, and add a userscript that requests something each second:
// npm run bench fights desk 7 noisy

export const benchmarkTitle = "Playing at full speed";

const defaultAnswerSeconds = 0.2;
const fightCount = 15;
/** Time in which the player sees the game's answer and clicks again. */
const reactionMs = 250;
/** Time after which a click on a card counts as ignored if the browser hasn't opened an attack page. */
const ignoredClickMs = 3000;

const noisyUserscript = {
  ...{ enabled: true, name: "Noise", version: "1.0.0", edited: true, time: "end", matches: ["*"] },
  source: "setInterval(() => fetch('/header.php?noise'), 1000);",
};

interface FightOptions {
  isPhone: boolean;
  /** Time after which the game answers each click of a fight. */
  answerSeconds: number;
  /** Time from one fight to the next. 0 for the next click one second after each win. */
  msPerFight: number;
}
interface StartOptions {
  browser: Browser;
  settings: Record<string, SettingValue>;
}

const wait = (ms: number) => new Promise<void>((done) => setTimeout(done, Math.max(0, ms)));
const formatMedianAndMax = (times: number[]) =>
  times.length > 0
    ? [getMedian(times), Math.max(...times)].map((ms) => `${(ms / 1000).toFixed(1)} s`).join(", ")
    : "not seen";

const changeOwnPlayer = ({ app }: Player, changes: object) =>
  controlGame(app.dataFolder, "player", { player: "MaraQuill", ...changes });
const pressButton = (player: Player, name: string) => player.getButton(name).locator("visible=true").first().click();

async function openSection(player: Player, section: string) {
  const link = player.page.getByRole("link", { name: section, exact: true });
  // On wide screens, the menu is always open.
  if (!(await link.isVisible())) await pressButton(player, "Menu");
  await link.click();
}

/** Starts the app for a player who wins all fights and has energy for them. */
async function startPlayer(
  { browser, settings }: StartOptions,
  size: typeof phoneSize,
  answerSeconds = defaultAnswerSeconds,
) {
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

/** Returns when the game has answered the first expected request since `startedAt`; undefined if it hasn't in time. */
async function waitForAnswer(
  { app }: Player,
  startedAt: number,
  maxMs: number,
  isExpected: (request: LoggedRequest) => boolean,
): Promise<number | undefined> {
  while (Date.now() - startedAt < maxMs) {
    const answeredRequest = (await getGameRequests(app.dataFolder)).find(
      (request) => request.at >= startedAt && isExpected(request),
    );
    if (answeredRequest) return answeredRequest.at + answeredRequest.ms;
    await wait(50);
  }
  return undefined;
}

/** Returns the game's API calls in the busiest minute since `startedAt`, and whether the game refused some. */
async function createCallsRow({ app }: Player, startedAt: number) {
  const callTimes = (await getGameRequests(app.dataFolder))
    .filter(({ name, at }) => name === "api" && at >= startedAt)
    .map(({ at }) => at);
  const counts = callTimes.map((start) => callTimes.filter((at) => at >= start && at < start + 60_000).length);
  const busiestCount = Math.max(...counts);
  return {
    what: "API calls in the busiest minute",
    value: `${busiestCount}${busiestCount > maxCallsPerMinute ? ", refused" : ""}`,
    aim: "75",
  };
}

/** Opens the war list with only those enemies who can be attacked. */
async function openWarList(player: Player) {
  const { page } = player;
  await openSection(player, "Chaining");
  await pressButton(player, "Add faction");
  await page.getByLabel("Insert faction ID").fill("9533");
  await page.keyboard.press("Enter");
  await page.getByText("Added Fox & Thistle").waitFor();
  await pressButton(player, "Close");
  await pressButton(player, "Only who is okay");
  await pressButton(player, "Only who is at home");
  // Waits until the cards stand still.
  await wait(2000);
}

declare const leftAtByName: Record<string, number>;
declare const pressedEnemyNames: string[];
/** Records when each enemy leaves the list, and where on the list the player presses. */
const recordEnemies = (page: Page) =>
  page.evaluate(() => {
    Object.assign(window, { leftAtByName: {}, pressedEnemyNames: [] });
    const getName = (card: Element) => card.getAttribute("aria-label")!;
    const getCards = () => [...document.querySelectorAll(".pc-name")].map((name) => name.closest("article")!);
    let previousNames: string[] = [];
    setInterval(() => {
      const names = getCards().map(getName);
      for (const name of previousNames) if (!names.includes(name)) leftAtByName[name] = Date.now();
      // The list is hidden while the browser covers it.
      if (names.length > 0) previousNames = names;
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

/** Returns the place on the screen where the list shows its first enemy's name. */
async function getTopEnemyPlace({ page }: Player): Promise<Point> {
  const { x, y, height } = (await page.locator("article .pc-name").locator("visible=true").first().boundingBox())!;
  return { x: x + 40, y: y + height / 2 };
}
/**
 * Presses the top of the list without waiting for the list to stand still. Returns the name of the enemy who was there
 * at that moment, or an empty text.
 */
async function pressTopEnemy({ page }: Player, { x, y }: Point, isPhone: boolean): Promise<string> {
  await (isPhone ? page.touchscreen.tap(x, y) : page.mouse.click(x, y));
  return page.evaluate(() => pressedEnemyNames.at(-1)!);
}

/** Whether the game lets the player attack this enemy, whom somebody else may have beaten. */
async function isOkay({ app }: Player, name: string): Promise<boolean> {
  const { status } = (await controlGame(app.dataFolder, "player", { player: name })) as { status: { state: string } };
  return status.state === "Okay";
}

/**
 * Fights on the attack page that the browser shows. Returns when the game has answered the last click; undefined if
 * somebody else has beaten the enemy meanwhile.
 */
async function fight(player: Player, { isPhone, answerSeconds }: FightOptions): Promise<number | undefined> {
  const button = "[data-fight] button";
  let answeredAt: number | undefined;
  for (let hits = 0; hits <= hitsPerFight; hits++) {
    const isClick = ({ path, form }: LoggedRequest) => path.startsWith(`/${fightAddress}`) && form === `hits=${hits}`;
    answeredAt = undefined;
    for (let tries = 0; !answeredAt; tries++) {
      if (tries === 3) return undefined;
      const pressedAt = Date.now();
      await (isPhone ? player.tapWebPageElement(button) : player.clickWebPageElement(button));
      answeredAt = await waitForAnswer(player, pressedAt, answerSeconds * 1000 + 3000, isClick);
    }
    await wait(answeredAt + reactionMs - Date.now());
  }
  return answeredAt;
}

/** Fights against the enemy on top of the list, again and again. */
async function fightFromWarList(player: Player, options: FightOptions) {
  const { isPhone, msPerFight } = options;
  const { page, referenceBrowser } = player;
  await referenceBrowser.page.goto(`${referenceBrowser.siteUrl}/page.php?sid=attack&user2ID=2431676`);
  await recordEnemies(page);
  const topEnemyPlace = await getTopEnemyPlace(player);
  const wonAtByName: Record<string, number> = {};
  let pressesOnBeatenCount = 0;
  let ignoredPressCount = 0;
  const routineStartedAt = Date.now();
  for (let n = 0; n < fightCount; n++) {
    const pressedAt = Date.now();
    const name = await pressTopEnemy(player, topEnemyPlace, isPhone);
    const isAttackPage = ({ path }: LoggedRequest) => path.includes("sid=attack&");
    const isPageOpen = await waitForAnswer(player, pressedAt, ignoredClickMs, isAttackPage);
    if (wonAtByName[name]) pressesOnBeatenCount++;
    else if (!isPageOpen) ignoredPressCount++;
    else if (await isOkay(player, name)) {
      const wonAt = await fight(player, options);
      if (wonAt) wonAtByName[name] = wonAt;
    }
    if (isPhone && isPageOpen) await pressButton(player, "Close browser");
    // The player has to see the list before the next press, even if the fight took longer than planned.
    await wait(Math.max(2 * reactionMs, msPerFight ? pressedAt + msPerFight - Date.now() : 1000 - reactionMs));
  }
  const callsRow = await createCallsRow(player, routineStartedAt);
  const beatenNames = Object.keys(wonAtByName);
  await page
    .waitForFunction((names) => names.every((name) => leftAtByName[name]), beatenNames, { timeout: 60_000 })
    .catch(() => undefined);
  const leftAt = await page.evaluate(() => leftAtByName);
  const leaveTimes = beatenNames.map((name) => Math.max(0, (leftAt[name] ?? Date.now()) - wonAtByName[name]!));
  return [
    { what: "Beaten enemy leaves the list: median, maximum", value: formatMedianAndMax(leaveTimes), aim: "2 s" },
    { what: `Presses on beaten enemies, of ${fightCount}`, value: String(pressesOnBeatenCount), aim: "2 or fewer" },
    { what: "Ignored presses", value: String(ignoredPressCount), aim: "0" },
    callsRow,
  ];
}

/** Returns how long the chain's clock runs on after hits in the chain's last half minute. */
async function measureChainClockDelays(player: Player, options: FightOptions): Promise<number[]> {
  const { page } = player;
  const waitForClock = async (minSeconds: number, maxSeconds: number) => {
    const shownAt = await page.waitForFunction(
      ([min, max]) => {
        const [minutes, seconds] = document.querySelector(".c-clock b")!.textContent.split(":").map(Number);
        const secondsLeft = minutes! * 60 + seconds!;
        return secondsLeft >= min! && secondsLeft <= max! && Date.now();
      },
      [minSeconds, maxSeconds],
      { timeout: 90_000, polling: 50 },
    );
    return Number(await shownAt.jsonValue());
  };
  const delays: number[] = [];
  for (let n = 0; n < 3; n++) {
    await changeOwnPlayer(player, { chain: { hits: 47, timeout: 60 } });
    await waitForClock(1, 29);
    await pressTopEnemy(player, await getTopEnemyPlace(player), false);
    await player.waitForTitle("Attacking");
    // The chain may break before the end of a slow fight.
    const resetPromise = waitForClock(200, 300).catch(() => undefined);
    const wonAt = await fight(player, options);
    const resetAt = await resetPromise;
    if (wonAt && resetAt) delays.push(resetAt - wonAt);
  }
  return delays;
}

/** Opens the war list on the left and the browser on the right. */
async function openSplitScreen(player: Player) {
  await openWarList(player);
  await pressButton(player, "Split screen");
  const { width, height } = (await player.page.locator(".k-picture").locator("visible=true").last().boundingBox())!;
  await player.referenceBrowser.page.setViewportSize({ width: Math.round(width), height: Math.round(height) });
}

async function fightAtDesk(options: StartOptions, answerSeconds: number) {
  const player = await startPlayer(options, desktopSize, answerSeconds);
  await openSplitScreen(player);
  const fightOptions = { isPhone: false, answerSeconds, msPerFight: 0 };
  const rows = await fightFromWarList(player, fightOptions);
  const clockDelays = await measureChainClockDelays(player, fightOptions);
  await player.end();
  return [...rows, { what: "Chain's clock runs on after a hit", value: formatMedianAndMax(clockDelays), aim: "2 s" }];
}

async function fightOnPhone(options: StartOptions) {
  const player = await startPlayer(options, phoneSize);
  await openWarList(player);
  const rows = await fightFromWarList(player, { isPhone: true, answerSeconds: defaultAnswerSeconds, msPerFight: 4500 });
  await player.end();
  return rows;
}

/** Taps the energy bar, trains and closes the browser, again and again for somewhat more than a minute. */
async function trainOnPhone(options: StartOptions, msPerRound: number) {
  const player = await startPlayer(options, phoneSize);
  const { page } = player;
  await openSection(player, "Profile");
  const energyBar = page.locator(".p-bar button").first();
  const oldEnergyTimes: number[] = [];
  const routineStartedAt = Date.now();
  for (let n = 0; Date.now() - routineStartedAt < 70_000; n++) {
    const roundStartedAt = Date.now();
    await energyBar.tap();
    await player.waitForTitle("Gym");
    // Training leaves the energy that isn't enough for another time, here another amount in each round.
    const energyLeft = n % 5;
    await changeOwnPlayer(player, { energy: 100 + energyLeft });
    await player.tapWebPageElement("button[name=train]", "gym.php");
    await waitForAnswer(player, roundStartedAt, 10_000, ({ method, path }) => method === "POST" && path === "/gym.php");
    await wait(reactionMs);
    await pressButton(player, "Close browser");
    const closedAt = Date.now();
    const roundEndsAt = roundStartedAt + msPerRound;
    const newEnergyText = new RegExp(`\\b${energyLeft}/`);
    while (Date.now() < roundEndsAt && !newEnergyText.test(await energyBar.innerText())) await wait(50);
    oldEnergyTimes.push(Date.now() - closedAt);
    await wait(roundEndsAt - Date.now());
  }
  const callsRow = await createCallsRow(player, routineStartedAt);
  await player.end();
  return [
    callsRow,
    { what: "Old energy on the dashboard: median, maximum", value: formatMedianAndMax(oldEnergyTimes), aim: "" },
  ];
}

/** Clicks in the game beside the war list without a pause for somewhat more than a minute, while the chain runs out. */
async function clickWhileChainRunsOut(options: StartOptions) {
  const player = await startPlayer(options, desktopSize);
  await openSplitScreen(player);
  await changeOwnPlayer(player, { chain: { hits: 47, timeout: 45 } });
  const startedAt = Date.now();
  let clickCount = 0;
  for (; Date.now() - startedAt < 70_000; clickCount++) {
    const clickedAt = Date.now();
    await player.clickWebPageElement('nav a:text-is("Messages")');
    await waitForAnswer(player, clickedAt, 1000, ({ path }) => path === "/messages.php");
  }
  const callsRow = await createCallsRow(player, startedAt);
  await player.end();
  return [callsRow, { what: "Clicks", value: String(clickCount), aim: "" }];
}

/** Each routine with the arguments that choose it. */
const routines = [
  ...["0.2", "2", "4", "7"].map((seconds) => ({
    names: ["desk", seconds],
    title: `War list beside the game, which answers after ${seconds} s`,
    play: (options: StartOptions) => fightAtDesk(options, Number(seconds)),
  })),
  { names: ["clicks"], title: "Clicks without a pause while the chain runs out", play: clickWhileChainRunsOut },
  { names: ["phone"], title: "War list on the phone, a fight every 4.5 s", play: fightOnPhone },
  ...["6.5", "5"].map((seconds) => ({
    names: ["gym", seconds],
    title: `Dashboard and gym on the phone, a round every ${seconds} s`,
    play: (options: StartOptions) => trainOnPhone(options, Number(seconds) * 1000),
  })),
];

export async function runBenchmarkAndGetResults(args: readonly string[]) {
  const chosenNames = args.filter((arg) => routines.some(({ names }) => names.includes(arg)));
  const settings: Record<string, SettingValue> = args.includes("noisy")
    ? { kuvo_userScriptsList: JSON.stringify([noisyUserscript]) }
    : {};
  const browser = await chromium.launch({ executablePath: findChromium() });
  const rows = [];
  for (const { names, title, play } of routines) {
    if (!chosenNames.every((name) => names.includes(name))) continue;
    rows.push({ what: title, value: "", aim: "" }, ...(await play({ browser, settings })));
  }
  await browser.close();
  return rows;
}
