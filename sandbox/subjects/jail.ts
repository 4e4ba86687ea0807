/*
 * Shows who is in jail and lets the player free them for money or nerve. Players' terms come from
 * their status, whereas invented inmates are calculated from the current time and a seed, so they
 * need no storage and stay the same between requests. Only an early release of an invented inmate
 * is stored, as the end of the term that was cut short. Each click on a link builds the list
 * again, asks for confirmation and then charges the player before it frees the inmate.
 */
import { createNthSimulatedPlayer } from "../population.ts";
import { getSeededRandomNumber, seededInteger } from "../seeded_random.ts";
import { html } from "../site/html.ts";
import { drawPlayerLink, type PageRequest } from "../site/page.ts";
import { definePagedList } from "../site/paged_list.ts";
import type { Subject } from "../subject.ts";
import { formatDollars } from "../texts.ts";
import { minuteSeconds } from "../times.ts";
import type { World } from "../world.ts";
import { getBar, setBar } from "./bars.ts";
import { getStatus, getStatusCauses, getUnableToActReason } from "./status.ts";

declare module "../state.ts" {
  interface LocalGameState {
    /** When the jail terms of invented inmates who were freed early would have ended, by inmate id. */
    freedInmateTermEnds: Record<string, number>;
  }
}

interface Inmate {
  id: number;
  name: string;
  level: number;
  termEndsAt: number;
}

const inventedInmateCount = 34;
const bustNerveCost = 5;

/**
 * Returns all inmates: players in jail, and invented ones who exist nowhere else. After an invented inmate's term,
 * another one takes their place.
 */
function getInmates(world: World): Inmate[] {
  const now = world.nowSeconds();
  const jailedPlayers = world.state.players.flatMap((player) => {
    const { state, until } = getStatus(world, player);
    return state === "Jail" ? [{ ...player, termEndsAt: until }] : [];
  });
  const inventedInmates = Array.from({ length: inventedInmateCount }, (_, cell) => {
    // Every third cell, starting with 0, can have terms of up to 1,500 minutes; the others stop at
    // 200.
    const termSeconds = seededInteger(10, cell % 3 ? 200 : 1500, "cell", cell) * minuteSeconds;
    // Shifts each cell's schedule, so that the terms don't all begin at the same moment.
    const termOffset = seededInteger(0, termSeconds, "since", cell);
    // With terms of 600 seconds, an offset of 100 and the time 1,450, this is term 2 (1,550 / 600
    // rounded down). It ends at 3 * 600 - 100 = 1,700.
    const termIndex = Math.floor((now + termOffset) / termSeconds);
    // Cell and term together give the number of the inmate: cell 2 in term 5 has 1000 + 2 + 5 * 34
    // = 1172. Multiplying by the number of cells keeps two cells from having the same inmate.
    const { id, name, level } = createNthSimulatedPlayer(1000 + cell + (termIndex % 1000) * inventedInmateCount);
    return { id, name, level, termEndsAt: (termIndex + 1) * termSeconds - termOffset };
  });
  return [
    ...jailedPlayers,
    ...inventedInmates.filter(({ id, termEndsAt }) => world.state.freedInmateTermEnds[id] !== termEndsAt),
  ];
}

function formatTimeLeft(seconds: number) {
  // Rounds up, so a running term never shows "0m": 61 seconds give "2m", and 3,700 give "1h 2m".
  const totalMinutes = Math.ceil(seconds / minuteSeconds);
  const hours = Math.floor(totalMinutes / 60);
  return hours > 0 ? `${hours}h ${totalMinutes % 60}m` : `${totalMinutes}m`;
}

/**
 * 100 dollars for each level and minute, with the product rounded up first. Level 10 with 90
 * seconds left costs 15 * 100 = 1,500.
 */
const getBailPrice = ({ level, termEndsAt }: Inmate, now: number) => Math.ceil((level * (termEndsAt - now)) / 60) * 100;

function drawInmateRows({ world }: PageRequest) {
  const now = world.nowSeconds();
  return getInmates(world).map((inmate) => {
    const player = world.getPlayer(inmate.id);
    const getRescueAddress = (step: string) => `jailview.php?XID=${inmate.id}&action=rescue&step=${step}`;
    return html`<li><span class="user name">${player ? drawPlayerLink(player) : inmate.name}</span>
      <span class="level">Level: ${inmate.level}</span> <span class="time">Time left: ${formatTimeLeft(inmate.termEndsAt - now)}</span>
      <a class="bye" href="${getRescueAddress("buy")}"><span class="bye-icon">$</span> Bail</a>
      <a class="bust" href="${getRescueAddress("breakout")}"><span class="bust-icon">!</span> Bust</a></li>`;
  });
}

function freeInmate(world: World, inmate: Inmate) {
  const player = world.getPlayer(inmate.id);
  // Keeps the player's other causes, such as a hospital stay, and clears only the jail term.
  if (player) player.storedStatusCauses = { ...getStatusCauses(world, player), jail: undefined };
  else world.state.freedInmateTermEnds[inmate.id] = inmate.termEndsAt;
}

/** Handles the links "Bail" and "Bust". Asks for confirmation first, unless the parameter `step` ends in "1". */
function handleBailOrBust({ world, player, query }: PageRequest) {
  // Someone whose term has ended since the page was drawn is no longer in the list, nor is someone
  // freed meanwhile.
  const inmate = getInmates(world).find(({ id }) => String(id) === query.get("XID"));
  if (!inmate) return html`<p>This one is out already.</p>`;
  // "buy1" gives "buy" and "1", which means confirmed. "buy" gives an empty second part, which
  // leads to the question.
  const [, step, isConfirmed] = /^(buy|breakout)(1?)$/.exec(query.get("step") ?? "") ?? [];
  // Calculated on each request, so the price after confirming can be lower than the one in the
  // question.
  const bailPrice = getBailPrice(inmate, world.nowSeconds());
  if (!isConfirmed) {
    const question =
      step === "buy" ? `Bail ${inmate.name} out for ${formatDollars(bailPrice)}?` : `Try to bust ${inmate.name} out?`;
    const confirmAddress = `jailview.php?XID=${inmate.id}&action=rescue&step=${step}1`;
    return html`<p>${question} <a class="button" href="${confirmAddress}">Yes</a> <a class="button" href="jailview.php">No</a></p>`;
  }
  const blockedReason = getUnableToActReason(world, player);
  if (blockedReason) return html`<p>${blockedReason}</p>`;
  if (step === "buy") {
    if (player.money.wallet < bailPrice) return html`<p>You don't have ${formatDollars(bailPrice)}.</p>`;
    player.money.wallet -= bailPrice;
  } else {
    const currentNerve = getBar(world, player, "nerve").current;
    if (currentNerve < bustNerveCost) return html`<p>You don't dare.</p>`;
    // The nerve is gone whether or not the attempt succeeds. The result depends on the nerve
    // before it, so another try with less nerve is a new draw.
    setBar(world, player, "nerve", currentNerve - bustNerveCost);
    if (getSeededRandomNumber("bust", player.id, inmate.id, currentNerve) < 0.2)
      return html`<p>The guard was awake. ${inmate.name} stays.</p>`;
  }
  freeInmate(world, inmate);
  return html`<p>${inmate.name} is free.</p><p><a href="jailview.php">Back to the jail</a></p>`;
}

/**
 * The list and the confirmation share one path; the pattern for "step" below tells them apart.
 */
const { page, listAjaxRoute } = definePagedList("jailview.php", "Jail", drawInmateRows, "users-list");

export const jailSubject: Subject = {
  initialLocalGameValueGetters: { freedInmateTermEnds: () => ({}) },
  pages: [
    { path: "jailview.php", queryPatterns: { step: /^(buy|breakout)1?$/ }, title: "Jail", draw: handleBailOrBust },
    page,
  ],
  ajaxRoutes: [listAjaxRoute],
  cityMapEntries: [["Getting into trouble", "jailview.php", "Jail"]],
};
