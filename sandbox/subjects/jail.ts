import { stranger } from "../cast.ts";
import { between, chance } from "../chance.ts";
import { html } from "../site/html.ts";
import { person, type View } from "../site/page.ts";
import { turningList } from "../site/turning.ts";
import type { Subject } from "../subject.ts";
import { dollars } from "../texts.ts";
import { minute } from "../times.ts";
import type { World } from "../world.ts";
import { barOf, setBar } from "./bars.ts";
import { hindrance, plightOf, statusOf } from "./status.ts";

declare module "../state.ts" {
  interface State {
    /** Who passes through and was freed, with the end of the term. */
    freed: Record<string, number>;
  }
}

interface Inmate {
  id: number;
  name: string;
  level: number;
  until: number;
}

const cells = 34;
const bustingNerve = 5;

/** Players, and others who are only known here: each cell gets a new one when the term is over. */
function inmates(world: World): Inmate[] {
  const now = world.now();
  const players = world.state.players.flatMap((player) => {
    const { state, until } = statusOf(world, player);
    return state === "Jail" ? [{ ...player, until }] : [];
  });
  const others = Array.from({ length: cells }, (_, cell) => {
    const term = between(10, cell % 3 ? 200 : 1500, "cell", cell) * minute;
    const offset = between(0, term, "since", cell);
    const turn = Math.floor((now + offset) / term);
    const { id, name, level } = stranger(1000 + cell + (turn % 1000) * cells);
    return { id, name, level, until: (turn + 1) * term - offset };
  });
  return [...players, ...others.filter(({ id, until }) => world.state.freed[id] !== until)];
}

function timeText(seconds: number) {
  const all = Math.ceil(seconds / minute);
  const hours = Math.floor(all / 60);
  return hours > 0 ? `${hours}h ${all % 60}m` : `${all}m`;
}

const bailFor = ({ level, until }: Inmate, now: number) => Math.ceil((level * (until - now)) / 60) * 100;

function rows({ world }: View) {
  const now = world.now();
  return inmates(world).map((inmate) => {
    const known = world.player(inmate.id);
    const link = (step: string) => `jailview.php?XID=${inmate.id}&action=rescue&step=${step}`;
    return html`<li><span class="user name">${known ? person(known) : inmate.name}</span>
      <span class="level">Level: ${inmate.level}</span> <span class="time">Time left: ${timeText(inmate.until - now)}</span>
      <a class="bye" href="${link("buy")}"><span class="bye-icon">$</span> Bail</a>
      <a class="bust" href="${link("breakout")}"><span class="bust-icon">!</span> Bust</a></li>`;
  });
}

function free(world: World, inmate: Inmate) {
  const player = world.player(inmate.id);
  if (player) player.plight = { ...plightOf(world, player), jail: undefined };
  else world.state.freed[inmate.id] = inmate.until;
}

/** An address that ends in "1" doesn't ask first. */
function rescue({ world, player, query }: View) {
  const inmate = inmates(world).find(({ id }) => String(id) === query.get("XID"));
  if (!inmate) return html`<p>This one is out already.</p>`;
  const [, step, now] = /^(buy|breakout)(1?)$/.exec(query.get("step") ?? "") ?? [];
  const price = bailFor(inmate, world.now());
  if (!now) {
    const question =
      step === "buy" ? `Bail ${inmate.name} out for ${dollars(price)}?` : `Try to bust ${inmate.name} out?`;
    const yes = `jailview.php?XID=${inmate.id}&action=rescue&step=${step}1`;
    return html`<p>${question} <a class="button" href="${yes}">Yes</a> <a class="button" href="jailview.php">No</a></p>`;
  }
  const reason = hindrance(world, player);
  if (reason) return html`<p>${reason}</p>`;
  if (step === "buy") {
    if (player.money.wallet < price) return html`<p>You don't have ${dollars(price)}.</p>`;
    player.money.wallet -= price;
  } else {
    const nerve = barOf(world, player, "nerve").current;
    if (nerve < bustingNerve) return html`<p>You don't dare.</p>`;
    setBar(world, player, "nerve", nerve - bustingNerve);
    if (chance("bust", player.id, inmate.id, nerve) < 0.2)
      return html`<p>The guard was awake. ${inmate.name} stays.</p>`;
  }
  free(world, inmate);
  return html`<p>${inmate.name} is free.</p><p><a href="jailview.php">Back to the jail</a></p>`;
}

const { page, answer } = turningList("jailview.php", "Jail", rows, "users-list");

export const jail: Subject = {
  state: { freed: () => ({}) },
  pages: [{ path: "jailview.php", query: { step: /^(buy|breakout)1?$/ }, title: "Jail", draw: rescue }, page],
  answers: [answer],
  map: [["Getting into trouble", "jailview.php", "Jail"]],
};
