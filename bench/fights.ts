import { chromium } from "playwright-core";
import { phoneSize } from "../e2e/app.ts";
import { findChromium } from "../e2e/browser.ts";
import { getTapPoint } from "../e2e/fingers.ts";
import { getGameRequests } from "../e2e/game_control.ts";
import type { Player } from "../e2e/player.ts";
import type { LoggedRequest } from "../sandbox/control.ts";
import type { SettingValue } from "../src/platform/stores.ts";
import {
  type BenchmarkRow,
  changeOwnPlayer,
  changePlayer,
  createCallsRows,
  fight,
  formatMedianAndMax,
  formatSeconds,
  gamePlayers,
  getApiCalls,
  getApiFailureTexts,
  getTopEnemyPlace,
  isPhone,
  letOtherBeatTopEnemy,
  makePlayersOkay,
  openSection,
  openSplitScreen,
  openWarList,
  prepareForFights,
  pressButton,
  pressPlace,
  reactionMs,
  type StartOptions,
  startPlayer,
  wait,
  waitForAnswer,
  waitForAttackPage,
  waitUntilEnemiesLeft,
} from "./_quick_player.ts";

// Arguments choose routines by their names below, and add a userscript that requests something each second:
// npm run bench fights desk 7 noisy

export const benchmarkTitle = "Playing at full speed";

/** Minimum duration of a routine. The game counts the calls of a minute, so a shorter one would show too few. */
const minRoutineMs = 120_000;
const minFightCount = 15;

const noisySettings: Record<string, SettingValue> = {
  kuvo_userScriptsList: JSON.stringify([
    {
      ...{ enabled: true, name: "Noise", version: "1.0.0", edited: true, time: "end", matches: ["*"] },
      source: "setInterval(() => fetch('/header.php?noise'), 1000);",
    },
  ]),
};

interface FightOptions {
  /** Time after which the game answers each click of a fight. */
  answerSeconds?: number;
  /** Time from one fight to the next. By default, the next click comes one second after each win. */
  secondsPerFight?: number;
  /** Whether the player goes on by the button "Next attack". Otherwise, they press the top of the war list each time. */
  usesNextAttackButton?: boolean;
  /** Whether somebody else beats every third enemy right before the player presses their card. */
  hasRivals?: boolean;
}

/** Fights against one enemy after the other. */
async function playFights(player: Player, options: FightOptions = {}): Promise<BenchmarkRow[]> {
  const { answerSeconds, secondsPerFight, usesNextAttackButton, hasRivals } = options;
  await prepareForFights(player);
  let topEnemyPlace = await getTopEnemyPlace(player);
  const fightEndByName: Record<string, number> = {};
  let [pressCount, pressesOnBeatenCount, ignoredPressCount, winCount] = [0, 0, 0, 0];
  const onIgnoredClick = () => ignoredPressCount++;
  const startedAt = Date.now();
  for (; pressCount < minFightCount || Date.now() - startedAt < minRoutineMs; pressCount++) {
    if (hasRivals && Object.keys(fightEndByName).length % 3 === 2) await letOtherBeatTopEnemy(player);
    const pressedAt = Date.now();
    let name = "";
    if (usesNextAttackButton && pressCount > 0) await pressButton(player, "Next attack");
    else name = await pressPlace(player, topEnemyPlace);
    const enemyId = await waitForAttackPage(player, pressedAt);
    if (enemyId) ({ name } = await changePlayer(player, enemyId, {}));
    // The player moves the pointer only if a press had no effect, e.g. because a notice has moved the list down.
    if (!enemyId) topEnemyPlace = await getTopEnemyPlace(player);
    // The player has to see the list before the next press, even if the fight took longer than planned.
    let pauseMs = 2 * reactionMs;
    if (fightEndByName[name]) pressesOnBeatenCount++;
    else if (!enemyId) ignoredPressCount++;
    else {
      const { isWon, endedAt } = await fight(player, enemyId, { answerSeconds, onIgnoredClick });
      fightEndByName[name] = endedAt;
      if (isWon) {
        winCount++;
        const plannedPauseMs = secondsPerFight ? pressedAt + secondsPerFight * 1000 - Date.now() : 1000 - reactionMs;
        pauseMs = Math.max(pauseMs, plannedPauseMs);
      }
    }
    if (isPhone(player) && enemyId) await pressButton(player, "Close browser");
    await wait(pauseMs);
  }
  const seconds = (Date.now() - startedAt) / 1000;
  const leaveTimes = await waitUntilEnemiesLeft(player, fightEndByName);
  const plannedWins = secondsPerFight && !hasRivals ? String(Math.floor(seconds / secondsPerFight)) : "";
  return [
    { what: `Wins in ${seconds.toFixed(0)} s`, value: String(winCount), aim: plannedWins },
    { what: `Presses on beaten enemies, of ${pressCount}`, value: String(pressesOnBeatenCount), aim: "2 or fewer" },
    { what: "Ignored presses", value: String(ignoredPressCount), aim: "0" },
    { what: "Beaten enemy leaves the list: median, maximum", value: formatMedianAndMax(leaveTimes), aim: "2 s" },
  ];
}

/**
 * Lets the chain run out until `openAttack` shows an attack page, and saves it by a hit, three times. Returns how long
 * the chain's clock runs on after the hits.
 */
async function measureChainClockDelay(player: Player, openAttack: () => Promise<unknown>, answerSeconds?: number) {
  const hitCount = 3;
  const delays: number[] = [];
  for (let n = 0; n < hitCount; n++) {
    await changeOwnPlayer(player, { chain: { hits: 47, timeout: 60 } });
    const changedAt = Date.now();
    await openAttack();
    const enemyId = await waitForAttackPage(player, changedAt, 60_000);
    if (!enemyId) throw new Error("no attack page has opened");
    // The chain may break before the end of a slow fight.
    const resetPromise = waitForChainClock(player, 200, 300).catch(() => undefined);
    const { endedAt } = await fight(player, enemyId, { answerSeconds });
    const resetAt = await resetPromise;
    if (resetAt) delays.push(resetAt - endedAt);
  }
  const what = `Chain's clock runs on after ${delays.length} of ${hitCount} hits: median, maximum`;
  return [{ what, value: formatMedianAndMax(delays), aim: "2 s" }];
}

/** Waits until the chain's clock shows a time between these. Returns when that was. */
async function waitForChainClock({ page }: Player, minSeconds: number, maxSeconds: number): Promise<number> {
  const shownAt = await page.waitForFunction(
    ([min, max]) => {
      const clocks = [...document.querySelectorAll(".c-clock b")].filter((clock) => clock.checkVisibility());
      const [minutes, seconds] = (clocks.at(-1)?.textContent ?? "").split(":").map(Number);
      const secondsLeft = minutes! * 60 + seconds!;
      return secondsLeft >= min! && secondsLeft <= max! && Date.now();
    },
    [minSeconds, maxSeconds],
    { timeout: 90_000, polling: 50 },
  );
  return Number(await shownAt.jsonValue());
}

async function playFightsAndSaveChain(player: Player, answerSeconds: number) {
  const fightRows = await playFights(player, { answerSeconds });
  const pressTopEnemyInDanger = async () => {
    await waitForChainClock(player, 1, 29);
    await pressPlace(player, await getTopEnemyPlace(player));
  };
  return [...fightRows, ...(await measureChainClockDelay(player, pressTopEnemyInDanger, answerSeconds))];
}

/** Fights while the chain watcher is on and another tool of the player requests something every three seconds. */
async function playFightsBesideOtherTool(player: Player, options: FightOptions) {
  await changeOwnPlayer(player, { chain: { hits: 47, timeout: 300 } });
  await pressButton(player, "Chain watcher");
  const { port } = new URL(player.referenceBrowser.siteUrl);
  const callGame = () => fetch(`http://127.0.0.1:${port}/api/user/?selections=bars&key=${gamePlayers[0]!.key}`);
  const otherTool = setInterval(callGame, 3000);
  const fightRows = await playFights(player, options);
  clearInterval(otherTool);
  const failureTexts = await getApiFailureTexts(player);
  const chainCalls = (await getApiCalls(player)).filter(({ path }) => path.includes("selections=chain"));
  const refusedSeries = chainCalls
    .map(({ isRefused }) => (isRefused ? "x" : " "))
    .join("")
    .split(" ");
  const value = [failureTexts.length, ...failureTexts.map((text) => text.replace(/^.*!/, ""))].join(", ");
  return [
    ...fightRows,
    { what: 'False "API FAILED UNDER WATCH!"', value, aim: "0" },
    {
      what: "Refused requests for the chain in a row (3 cause that)",
      value: String(Math.max(...refusedSeries.map(({ length }) => length))),
      aim: "0",
    },
  ];
}

const watchedPlayers = gamePlayers.filter(({ faction, key }) => faction === 41_207 && !key).slice(0, 15);

/** Returns when the app has checked each watched player, in epoch milliseconds. Refused checks don't count. */
async function getStakeoutCheckTimes(player: Player): Promise<number[][]> {
  const calls = (await getApiCalls(player)).filter(({ isRefused }) => !isRefused);
  return watchedPlayers.map(({ id }) =>
    calls.filter(({ path }) => path.startsWith(`/user/${id}?`)).map(({ at }) => at),
  );
}

async function openSplitScreenWithStakeouts(player: Player) {
  await makePlayersOkay(player, watchedPlayers);
  await openSplitScreen(player);
  // The first check of a player causes no alert, as the app doesn't know their state before.
  const startedAt = Date.now();
  while ((await getStakeoutCheckTimes(player)).some((times) => times.length === 0)) {
    if (Date.now() - startedAt > 60_000) throw new Error("the app doesn't check all stakeouts");
    await wait(500);
  }
}

/** Fights while the app watches other players, of whom three get into hospital. */
async function playFightsWithStakeouts(player: Player) {
  const measureAlertDelay = async (index: number) => {
    await wait((index + 1) * 10_000);
    const { id, name } = watchedPlayers[index]!;
    await changePlayer(player, id, { hospital: 3600 });
    const changedAt = Date.now();
    const alert = player.page.getByRole("alert").getByText(`${name} has been hospitalized!`);
    return alert.waitFor({ timeout: 90_000 }).then(
      () => formatSeconds(Date.now() - changedAt),
      () => "none in 90 s",
    );
  };
  const [fightRows, ...alertDelays] = await Promise.all([
    playFights(player, { secondsPerFight: 5 }),
    ...[0, 1, 2].map(measureAlertDelay),
  ]);
  const longestGaps = (await getStakeoutCheckTimes(player)).map((times) =>
    Math.max(...times.map((at, index) => (times[index + 1] ?? Date.now()) - at)),
  );
  return [
    ...fightRows,
    {
      what: "Longest time without a check, of 15 players: minimum, maximum",
      value: [Math.min(...longestGaps), Math.max(...longestGaps)].map(formatSeconds).join(", "),
      aim: "60 s",
    },
    { what: "Alerts after a change", value: alertDelays.join(", "), aim: "60 s" },
  ];
}

const panicTargets = gamePlayers.filter(({ faction }) => faction === 50_118).slice(0, 3);

/** Saves the chain in the panic browser, which opens by itself. */
async function saveChainInPanicBrowser(player: Player) {
  await prepareForFights(player);
  await openSection(player, "Chaining");
  await pressButton(player, "Panic mode");
  return measureChainClockDelay(player, () => makePlayersOkay(player, panicTargets));
}

const sweetCount = 48;

/** Buys sweets in the ordinary browser, and adds them to the app's quick items. */
async function buySweetsAndOpenItems(player: Player) {
  const { page, referenceBrowser } = player;
  const { page: shopPage, siteUrl } = referenceBrowser;
  await shopPage.goto(`${siteUrl}/shops.php?step=candy`);
  const sweet = shopPage.locator(".shop li", { hasText: "in stock" }).first();
  const name = await sweet.locator(".name").innerText();
  await sweet.getByLabel("Amount").fill(String(sweetCount));
  await sweet.getByRole("button", { name: "Buy" }).click();
  await shopPage.getByText(`You bought ${sweetCount} x ${name}`).waitFor();
  await openSection(player, "Profile");
  await pressButton(player, "Browser");
  await player.followGameMenuLink("Items");
  await pressButton(player, "Add quick items");
  await page.getByText("Choose the items you want to add").waitFor();
  const { y } = await player.getWebElementPointInApp(`#candy-items li[data-sort="${name}"]`, "item.php");
  // The app's button "Add quick" is at the right end of the row.
  await player.tapPointRetryingIfRejected({ x: 350, y });
  await page.getByText(`${name} added to quick items`).waitFor();
  await pressButton(player, "Stop adding");
}

/** Eats sweets quickly, then trains. */
async function eatSweetsAndTrain(player: Player): Promise<BenchmarkRow[]> {
  const sweetPoint = await getTapPoint(player.page.locator("[aria-label='Quick items'] .pp-chip").first());
  for (let n = 0; n < sweetCount; n++) {
    const tappedAt = Date.now();
    await player.fingers.tap(sweetPoint);
    await wait(tappedAt + 400 - Date.now());
  }
  const eatenCount = (await getGameRequests(player.app.dataFolder)).filter(({ form }) =>
    form.startsWith("step=useItem"),
  ).length;
  await pressButton(player, "Close browser");
  const trainRows = await train(player, 5);
  return [{ what: "Sweets eaten", value: String(eatenCount), aim: String(sweetCount) }, ...trainRows];
}

/** Taps the energy bar, trains and closes the browser, again and again. */
async function train(player: Player, secondsPerRound: number): Promise<BenchmarkRow[]> {
  const { page } = player;
  const energyBar = page.locator(".p-bar button").first();
  const oldEnergyTimes: number[] = [];
  let ignoredTapCount = 0;
  const routineStartedAt = Date.now();
  for (let n = 0; Date.now() - routineStartedAt < minRoutineMs; n++) {
    const roundStartedAt = Date.now();
    await energyBar.tap();
    await player.waitForTitle("Gym");
    // Training leaves the energy that isn't enough for another time, here another amount in each round.
    const energyLeft = n % 5;
    await changeOwnPlayer(player, { energy: 100 + energyLeft });
    await player.tapWebPageElement("button[name=train]", "gym.php");
    const isTraining = ({ method, path }: LoggedRequest) => method === "POST" && path === "/gym.php";
    if (!(await waitForAnswer(player, roundStartedAt, 10_000, isTraining))) ignoredTapCount++;
    await wait(reactionMs);
    await pressButton(player, "Close browser");
    const closedAt = Date.now();
    const roundEndsAt = roundStartedAt + secondsPerRound * 1000;
    const newEnergyText = new RegExp(`\\b${energyLeft}/`);
    while (Date.now() < roundEndsAt && !newEnergyText.test(await energyBar.innerText())) await wait(50);
    oldEnergyTimes.push(Date.now() - closedAt);
    await wait(roundEndsAt - Date.now());
  }
  const seconds = (Date.now() - routineStartedAt) / 1000;
  return [
    {
      what: `Rounds in ${seconds.toFixed(0)} s`,
      value: String(oldEnergyTimes.length),
      aim: String(Math.floor(seconds / secondsPerRound)),
    },
    { what: 'Ignored taps on "Train"', value: String(ignoredTapCount), aim: "0" },
    { what: "Old energy on the dashboard: median, maximum", value: formatMedianAndMax(oldEnergyTimes), aim: "" },
  ];
}

/** Clicks in the game beside the war list without a pause while the chain runs out. */
async function clickWhileChainRunsOut(player: Player): Promise<BenchmarkRow[]> {
  await changeOwnPlayer(player, { chain: { hits: 47, timeout: 45 } });
  const startedAt = Date.now();
  let [clickCount, ignoredClickCount] = [0, 0];
  for (; Date.now() - startedAt < minRoutineMs; clickCount++) {
    const clickedAt = Date.now();
    await player.clickWebPageElement('nav a:text-is("Messages")');
    const answer = await waitForAnswer(player, clickedAt, 1000, ({ path }) => path === "/messages.php");
    if (!answer) ignoredClickCount++;
  }
  return [{ what: `Ignored clicks, of ${clickCount}`, value: String(ignoredClickCount), aim: "0" }];
}

interface Routine extends StartOptions {
  /** Arguments that choose the routine. */
  names: readonly string[];
  title: string;
  /** Opens the screens that the player uses. */
  prepare(player: Player): Promise<void>;
  play(player: Player): Promise<BenchmarkRow[]>;
}

const quickFights = { secondsPerFight: 2.7 };

const routines: readonly Routine[] = [
  {
    names: ["quick", "top"],
    title: "Top of the war list beside the game, a fight every 2.7 s",
    settings: noisySettings,
    prepare: openSplitScreen,
    play: (player) => playFights(player, quickFights),
  },
  {
    names: ["quick", "next"],
    title: '"Next attack" beside the war list, a fight every 2.7 s',
    settings: noisySettings,
    prepare: openSplitScreen,
    play: (player) => playFights(player, { ...quickFights, usesNextAttackButton: true }),
  },
  {
    names: ["quick", "shared"],
    title: '"Next attack" while another tool uses the API key every 3 s',
    settings: noisySettings,
    prepare: openSplitScreen,
    play: (player) => playFightsBesideOtherTool(player, { ...quickFights, usesNextAttackButton: true }),
  },
  {
    names: ["quick", "factions"],
    title: "Top of the war list with three factions, a fight every 2.7 s",
    settings: noisySettings,
    prepare: (player) => openSplitScreen(player, [9533, 27_010, 50_118]),
    play: (player) => playFights(player, quickFights),
  },
  {
    names: ["rivals"],
    title: "War list beside the game, where others beat every third enemy first",
    prepare: openSplitScreen,
    play: (player) => playFights(player, { hasRivals: true }),
  },
  {
    names: ["stakeouts"],
    title: "15 stakeouts, and a fight every 5 s",
    settings: {
      kuvo_stakeouts: watchedPlayers.map(({ id, name }) =>
        JSON.stringify({ id: String(id), name, status: {}, lastAction: {}, hospitalEnabled: true }),
      ),
    },
    prepare: openSplitScreenWithStakeouts,
    play: playFightsWithStakeouts,
  },
  {
    names: ["panic"],
    title: "Panic browser on the phone",
    size: phoneSize,
    settings: {
      kuvo_chainWatcherSettings: JSON.stringify({ panicEnabled: true }),
      kuvo_chainWatcherPanicTargets: panicTargets.map(({ id, name }) => JSON.stringify({ id, name })),
    },
    prepare: async () => undefined,
    play: saveChainInPanicBrowser,
  },
  {
    names: ["sweets"],
    title: `${sweetCount} sweets on the phone, one every 0.4 s, then the gym`,
    size: phoneSize,
    prepare: buySweetsAndOpenItems,
    play: eatSweetsAndTrain,
  },
  ...["0.2", "2", "4", "7"].map((seconds) => ({
    names: ["desk", seconds],
    title: `War list beside the game, which answers after ${seconds} s`,
    answerSeconds: Number(seconds),
    prepare: openSplitScreen,
    play: (player: Player) => playFightsAndSaveChain(player, Number(seconds)),
  })),
  {
    names: ["clicks"],
    title: "Clicks without a pause while the chain runs out",
    prepare: openSplitScreen,
    play: clickWhileChainRunsOut,
  },
  {
    names: ["phone"],
    title: "War list on the phone, a fight every 4.5 s",
    size: phoneSize,
    prepare: openWarList,
    play: (player) => playFights(player, { secondsPerFight: 4.5 }),
  },
  ...["6.5", "5"].map((seconds) => ({
    names: ["gym", seconds],
    title: `Dashboard and gym on the phone, a round every ${seconds} s`,
    size: phoneSize,
    prepare: (player: Player) => openSection(player, "Profile"),
    play: (player: Player) => train(player, Number(seconds)),
  })),
];

export async function runBenchmarkAndGetResults(args: readonly string[]) {
  const chosenNames = args.filter((arg) => routines.some(({ names }) => names.includes(arg)));
  const browser = await chromium.launch({ executablePath: findChromium() });
  const rows: BenchmarkRow[] = [];
  for (const { title, names, settings, prepare, play, ...startOptions } of routines) {
    if (!chosenNames.every((name) => names.includes(name))) continue;
    rows.push({ what: title, value: "", aim: "" });
    const allSettings = args.includes("noisy") ? { ...settings, ...noisySettings } : settings;
    const player = await startPlayer(browser, { ...startOptions, settings: allSettings });
    try {
      await prepare(player);
      const startedAt = Date.now();
      rows.push(...(await play(player)), ...(await createCallsRows(player, startedAt)));
    } catch (error) {
      rows.push({ what: `not played: ${(error as Error).message.split("\n")[0]}`, value: "", aim: "" });
    }
    await player.end();
  }
  await browser.close();
  return rows;
}
