/*
 * Lets players commit crimes for nerve and reports their crime skills. The current form and the
 * older request format differ in how they name a crime and its cost, but both end in the same
 * function, which checks the player, takes the nerve and then either pays or jails. Outcomes come
 * from a seed with the player's id and crime count, so the same history leads to the same results.
 * The crimes page is registered under two addresses.
 */
import { getSeededRandomNumber, seededInteger } from "../seeded_random.ts";
import { html } from "../site/html.ts";
import { drawButton, drawHeading, drawPostForm, type PageDefinition, type PageRequest } from "../site/page.ts";
import type { Player } from "../state.ts";
import { createInitialValueGetterByOwnerName, type Subject } from "../subject.ts";
import { formatDollars } from "../texts.ts";
import { minuteSeconds } from "../times.ts";
import type { World } from "../world.ts";
import { getBar, setBar } from "./bars.ts";
import { getStatusCauses, getUnableToActReason } from "./status.ts";

declare module "../state.ts" {
  interface Player {
    /** Number of crimes that the player has committed. */
    crimeCount: number;
  }
}

/** Name, nerve cost, maximum reward in dollars. */
const crimeKinds = [
  ["Look for coins behind the clock tower", 2, 400],
  ["Swap the price tags in the toy shop", 4, 2_500],
  ["Sell a tourist the harbour bridge", 8, 20_000],
] as const;

/** Names of the crime skills by slug. */
const skillNamesBySlug = {
  search_for_cash: "Search for Cash",
  bootlegging: "Bootlegging",
  graffiti: "Graffiti",
  shoplifting: "Shoplifting",
  pickpocketing: "Pickpocketing",
  card_skimming: "Card Skimming",
  burglary: "Burglary",
  hustling: "Hustling",
  disposal: "Disposal",
  cracking: "Cracking",
  forgery: "Forgery",
  scamming: "Scamming",
  racing: "Racing",
  reviving: "Reviving",
  hunting: "Hunting",
  arson: "Arson",
} as const;
/**
 * The seeded integer is in hundredths. At level 38 it is at most 4,180, a skill of 41.80, and the
 * limit of 100 can be reached from level 91.
 */
const getSkillLevel = (player: Player, slug: string) =>
  Math.min(10_000, seededInteger(0, player.level * 110, "skill", player.id, slug)) / 100;

/**
 * Returns the message for the player in every case. A player who is unable to act or has too
 * little nerve loses nothing, because both checks come before the first change.
 */
function commitCrime(world: World, player: Player, nerveCost: number, maxReward: number): string {
  const blockedReason = getUnableToActReason(world, player);
  if (blockedReason) return blockedReason;
  const currentNerve = getBar(world, player, "nerve").current;
  if (currentNerve < nerveCost) return "You don't dare.";
  setBar(world, player, "nerve", currentNerve - nerveCost);
  // Must come before the random value is drawn: the count is part of the seed, and without the
  // increase each crime would end like the one before.
  player.crimeCount++;
  const randomValue = getSeededRandomNumber("crime", player.id, player.crimeCount);
  // The same value decides about jail and reward. Below 0.1 the player is caught, so a success
  // pays at least about a tenth of the maximum; 0.5 pays $200 of $400.
  if (randomValue < 0.1) {
    const jailedUntil = world.nowSeconds() + seededInteger(5, 40, "term", player.id, player.crimeCount) * minuteSeconds;
    // Keeps the player's other status causes and replaces only the one for jail.
    player.storedStatusCauses = {
      ...getStatusCauses(world, player),
      jail: { until: jailedUntil, details: "Caught in the act" },
    };
    return "Somebody was watching. You are in jail.";
  }
  const rewardDollars = Math.round(maxReward * randomValue);
  player.money.wallet += rewardDollars;
  return `That went well: ${formatDollars(rewardDollars)}.`;
}

const drawCrimes = ({
  world,
  player,
}: PageRequest) => html`<p>You have ${getBar(world, player, "nerve").current} nerve.</p>
  ${drawPostForm(crimeKinds.map(([name, nerve], n) => html`<p class="choice"><span>${name} (${nerve}&nbsp;nerve)</span> ${drawButton("Go", "crime", n)}</p>`))}`;

/** Handles a crime from the old crimes page, which sends the crime's name and its nerve cost. */
function handleOldCrimeForm(request: PageRequest, sentForm: URLSearchParams): string {
  const [crime, nerve] = [sentForm.get("crime") ?? "", Number(sentForm.get("nervetake"))];
  // The step in the address has to fit the cost: a nerve of 4 needs "docrime4", and a nerve of 2
  // or 3 needs "docrime2".
  const requiredStep = nerve > 3 ? "docrime4" : "docrime2";
  // The negated comparison also rejects NaN, which `nerve < 2` would let through.
  if (!/^\w+$/.test(crime) || !(nerve >= 2) || request.query.get("step") !== requiredStep)
    return "There is no such crime.";
  // These crimes have no table of rewards, so the maximum grows with the square of the nerve: 4
  // nerve gives 16 * 300 = $4,800.
  return `${crime}: ${commitCrime(request.world, request.player, nerve, nerve ** 2 * 300)}`;
}

const crimesPage: PageDefinition = {
  path: "crimes.php",
  title: "Crimes",
  draw: drawCrimes,
  handleForm({ world, player }, sentForm) {
    // A missing field becomes -1, which matches no crime. Without the fallback, null would turn
    // into 0 and commit the first one.
    const crime = crimeKinds[Number(sentForm.get("crime") ?? -1)];
    return crime ? commitCrime(world, player, crime[1], crime[2]) : "There is no such crime.";
  },
};

export const crimesSubject: Subject = {
  initialPlayerValueGetters: {
    crimeCount: createInitialValueGetterByOwnerName(
      () => ({ MaraQuill: 6_210, TobiasFenn: 14_800, OdetteMarsh: 420, PietNovice: 0, InesCalloway: 41_000 }),
      ({ id, level }) => Math.round(level ** 2 * (1 + getSeededRandomNumber("crimes", id) * 4)),
    ),
  },
  v2UserSelections: {
    skills: {
      newFormat: ({ caller }) => ({
        skills: Object.entries(skillNamesBySlug).map(([slug, name]) => ({
          slug,
          name,
          level: getSkillLevel(caller, slug),
        })),
      }),
      // The old format has the levels as strings with two decimals, such as "41.80", where the new
      // one has the number 41.8.
      oldFormat: ({ caller }) =>
        Object.fromEntries(Object.keys(skillNamesBySlug).map((slug) => [slug, getSkillLevel(caller, slug).toFixed(2)])),
    },
  },
  pages: [crimesPage, { ...crimesPage, path: "page.php", queryPatterns: { sid: /^crimes$/ } }],
  ajaxRoutes: [
    {
      path: "crimes.php",
      queryPatterns: { step: /^docrime/ },
      // The crime is handled before the list is drawn, as the template's values are evaluated from
      // left to right. The list therefore shows the nerve that is left afterwards.
      respondWithHtmlOrJson: (request, sentForm) =>
        html`${drawHeading("Crimes")}<p class="note" role="status">${handleOldCrimeForm(request, sentForm)}</p>${drawCrimes(request)}`,
    },
  ],
  cityMapEntries: [["Getting by", "crimes.php", "Crimes"]],
};
