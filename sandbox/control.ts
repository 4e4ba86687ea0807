import { type Writable, writeJson } from "../src/utils/exact_json.ts";
import { errorTexts } from "./call.ts";
import { ControlError, type Fields, fields, found, number } from "./control_fields.ts";
import { controlPage, controlScript } from "./control_page.ts";
import type { Player } from "./state.ts";
import type { Subject } from "./subject.ts";
import { barOf } from "./subjects/bars.ts";
import { statusOf } from "./subjects/status.ts";
import { subjects } from "./subjects/subjects.ts";
import type { World } from "./world.ts";

/** A request that the game got. Keys never stand in it. */
export interface Visit {
  /** By the machine's clock, in milliseconds. */
  at: number;
  /** How long the answer took. */
  ms: number;
  name: string;
  method: string;
  path: string;
  /** What a page of the website sent. */
  form: string;
  player: string | null;
  status: number;
}

interface Fault {
  on: string;
  after: number;
  times: number;
  seconds: number;
  answer: string;
  code: number;
  status: number;
}

export interface Reply {
  status: number;
  type: string;
  body: string;
}

const json = (status: number, body: Writable): Reply => ({ status, type: "application/json", body: writeJson(body) });
const maintenance = "<!DOCTYPE html><title>Zendra</title><h1>The city sleeps</h1><p>Back in a moment.</p>";

/** Wrong answers by name. "refuse" has none: the connection just ends. */
const faultyAnswers: Record<string, (fault: Fault) => Reply | null> = {
  refuse: () => null,
  nonsense: () => ({ status: 200, type: "application/json", body: '{"bars": [1, 2, ' }),
  html: ({ status }) => ({ status: status || 200, type: "text/html; charset=utf-8", body: maintenance }),
  "502": () => ({ status: 502, type: "text/html", body: "<html><h1>502 Bad Gateway</h1></html>" }),
  empty: ({ status }) => json(status || 200, {}),
  error: ({ code, status }) => json(status || 200, { error: { code, error: errorTexts[code] ?? "Unknown error" } }),
};

const changes: NonNullable<Subject["changes"]> = Object.assign({}, ...subjects.map((subject) => subject.changes));

const overview = (world: World, player: Player) => ({
  id: player.id,
  name: player.name,
  key: player.key || undefined,
  status: statusOf(world, player),
  wallet: player.money.wallet,
  energy: barOf(world, player, "energy"),
  nerve: barOf(world, player, "nerve"),
  happy: barOf(world, player, "happy"),
  life: barOf(world, player, "life"),
  cooldowns: player.cooldowns,
});

/** How tests and curious players steer the game: JSON over HTTP, and a small page. */
export class Control {
  private readonly _world: World;
  private _visits: Visit[] = [];
  private _faults: Fault[] = [];

  constructor(world: World) {
    this._world = world;
  }

  note(visit: Visit) {
    this._visits.push(visit);
    if (this._visits.length > 5_000) this._visits.shift();
  }

  /** The next fault for this address. Each request uses one up. */
  faultFor(address: string): { seconds: number; reply: Reply | null | undefined } | undefined {
    const fault = this._faults.find(({ on, times }) => times > 0 && address.includes(on));
    if (!fault || fault.after-- > 0) return undefined;
    fault.times--;
    return { seconds: fault.seconds, reply: fault.answer ? faultyAnswers[fault.answer]!(fault) : undefined };
  }

  answer(method: string, path: string, body: string, type: string): Reply {
    const name = `${method} ${path}`;
    if (method === "GET" && path === "/") return { status: 200, type: "text/html; charset=utf-8", body: controlPage };
    if (method === "GET" && path === "/control.js")
      return { status: 200, type: "text/javascript", body: controlScript };
    if (!Object.hasOwn(this._calls, name))
      return json(404, { error: "There is no such call", calls: Object.keys(this._calls) });
    // Only a page of our own can send this type without being asked first, so no foreign site steers the game.
    if (method === "POST" && !type.startsWith("application/json")) return json(415, { error: "Send application/json" });
    try {
      const reply = this._calls[name]!(fields(body ? JSON.parse(body) : {}));
      if (method === "POST") this._world.save();
      return json(200, reply);
    } catch (error) {
      if (error instanceof ControlError || error instanceof SyntaxError) return json(400, { error: error.message });
      throw error;
    }
  }

  private _time() {
    const { clock } = this._world;
    return { now: clock.date().toISOString(), seconds: clock.seconds(), offset: clock.offset };
  }

  private readonly _calls: Record<string, (sent: Fields) => { [key: string]: Writable }> = {
    "GET /clock": () => this._time(),
    /** `set`: a moment (ISO text or seconds since the epoch); `step`: seconds; `offset`: milliseconds before the machine's. */
    "POST /clock": ({ set, step, offset }) => {
      const { clock } = this._world;
      if (set !== undefined) {
        const moment = typeof set === "string" ? Date.parse(set) : number(set, "set") * 1000;
        if (Number.isNaN(moment)) throw new ControlError('"set" is no moment');
        clock.step(moment - clock.now());
      }
      if (step !== undefined) clock.step(number(step, "step") * 1000);
      if (offset !== undefined) clock.setOffset(number(offset, "offset"));
      return this._time();
    },
    "GET /players": () => {
      const played = this._world.state.players.filter(({ key }) => key);
      return { players: played.map((player) => overview(this._world, player)) };
    },
    "POST /player": ({ player: who, ...sent }) => {
      const player = found(this._world, who);
      for (const [name, value] of Object.entries(sent)) {
        if (!Object.hasOwn(changes, name))
          throw new ControlError(`A player has no "${name}"; there are: ${Object.keys(changes).join(", ")}`);
        changes[name]!(this._world, player, value);
      }
      return overview(this._world, player);
    },
    /**
     * The next `times` requests whose address contains `on`, or as many `after` so many others, wait `seconds`, then get
     * that answer (none: the right one).
     * It takes the place of an earlier fault for the same `on`; 0 times just ends that.
     */
    "POST /fault": (sent) => {
      const { on = "api/", after = 0, times = 1, seconds: wait = 0, answer = "", code = 0, status = 0 } = sent;
      const known = Object.keys(faultyAnswers);
      if (answer !== "" && !known.includes(String(answer)))
        throw new ControlError(`"answer" must be one of: ${known.join(", ")}`);
      this._faults = this._faults.filter((fault) => fault.on !== on && fault.times > 0);
      this._faults.push({
        on: String(on),
        after: number(after, "after"),
        times: number(times, "times"),
        seconds: number(wait, "seconds"),
        answer: String(answer),
        code: number(code, "code"),
        status: number(status, "status"),
      });
      return { faults: this._faults.map((fault) => ({ ...fault })) };
    },
    "POST /legacy": ({ selections = "" }) => {
      this._world.legacy = String(selections);
      return { selections: this._world.legacy };
    },
    "GET /log": () => ({ visits: this._visits.map((visit) => ({ ...visit })) }),
    /** A new world, at the machine's time. */
    "POST /reset": () => {
      this._visits = [];
      this._faults = [];
      this._world.legacy = "";
      this._world.clock.setOffset(0);
      this._world.startAgain();
      return this._time();
    },
  };
}
