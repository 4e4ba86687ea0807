import { type JsonWritable, writeJson } from "../src/utils/exact_json.ts";
import { apiErrorTexts } from "./api_call.ts";
import {
  ControlError,
  requireNumber,
  requirePlayerByIdOrName,
  toFieldsOrEmpty,
  type UncheckedJsonFields,
} from "./control_fields.ts";
import { controlPage, controlScript } from "./control_page.ts";
import type { Player } from "./state.ts";
import type { Subject } from "./subject.ts";
import { getBar } from "./subjects/bars.ts";
import { getStatus } from "./subjects/status.ts";
import { subjectList } from "./subjects/subjects.ts";
import type { World } from "./world.ts";

/** A logged request to the local game. API keys are removed. */
export interface LoggedRequest {
  /** Time of the request by the machine's clock, in epoch milliseconds. */
  at: number;
  /** Duration of the response in milliseconds. */
  ms: number;
  /** Which of the local game's servers was requested: a subdomain such as "api" or "www". */
  name: string;
  method: string;
  path: string;
  /** URL-encoded form data that a page of the game's website has sent; "" without any, and for logins. */
  form: string;
  /** Name of the player who owns the request's API key or website session. */
  player: string | null;
  /** The response's HTTP status; 0 if the connection closed before its end. */
  status: number;
}

/** A simulated fault of the local game. */
interface Fault {
  /** Text that the address of a faulty request contains. */
  addressPart: string;
  /** Number of matching requests that still succeed before the fault begins. */
  successesLeft: number;
  /** Number of requests that still fail. */
  failuresLeft: number;
  /** Delay of the response. */
  delaySeconds: number;
  /** Name of the response in `faultyResponseBuilders`; "" for the correct one. */
  responseName: string;
  /** The game's error code, for the response "error". */
  errorCode: number;
  /** HTTP status of the response; 0 for the usual one. */
  httpStatus: number;
}

export interface ControlResponse {
  status: number;
  type: string;
  body: string;
}

const createJsonResponse = (status: number, body: JsonWritable): ControlResponse => ({
  status,
  type: "application/json",
  body: writeJson(body),
});
const maintenancePageHtml = "<!DOCTYPE html><title>Zendra</title><h1>The city sleeps</h1><p>Back in a moment.</p>";

/** Faulty responses by name. "refuse" closes the connection without a response. */
const faultyResponseBuilders: Record<string, (fault: Fault) => ControlResponse | null> = {
  refuse: () => null,
  nonsense: () => ({ status: 200, type: "application/json", body: '{"bars": [1, 2, ' }),
  html: ({ httpStatus }) => ({
    status: httpStatus || 200,
    type: "text/html; charset=utf-8",
    body: maintenancePageHtml,
  }),
  "502": () => ({ status: 502, type: "text/html", body: "<html><h1>502 Bad Gateway</h1></html>" }),
  empty: ({ httpStatus }) => createJsonResponse(httpStatus || 200, {}),
  error: ({ errorCode, httpStatus }) =>
    createJsonResponse(httpStatus || 200, {
      error: { code: errorCode, error: apiErrorTexts[errorCode] ?? "Unknown error" },
    }),
};

const playerPropertySetters: NonNullable<Subject["playerPropertySetters"]> = Object.assign(
  {},
  ...subjectList.map((subject) => subject.playerPropertySetters),
);

const summarizePlayer = (world: World, player: Player) => ({
  id: player.id,
  name: player.name,
  key: player.key || undefined,
  email: player.login.email,
  status: getStatus(world, player),
  wallet: player.money.wallet,
  energy: getBar(world, player, "energy"),
  nerve: getBar(world, player, "nerve"),
  happy: getBar(world, player, "happy"),
  life: getBar(world, player, "life"),
  cooldowns: player.cooldowns,
});

/** Lets tests and developers control the local game, by JSON over HTTP or on a small web page. */
export class ControlServer {
  private readonly _world: World;
  private _loggedRequests: LoggedRequest[] = [];
  private _faults: Fault[] = [];

  constructor(world: World) {
    this._world = world;
  }

  logRequest(loggedRequest: LoggedRequest) {
    this._loggedRequests.push(loggedRequest);
    if (this._loggedRequests.length > 5_000) this._loggedRequests.shift();
  }

  /**
   * Returns the delay and the response of the fault that affects this request, if any, and counts the request. The
   * reply is undefined for the correct response, and null to close the connection.
   */
  takeFaultDelayAndResponse(
    address: string,
  ): { seconds: number; reply: ControlResponse | null | undefined } | undefined {
    const fault = this._faults.find(
      ({ addressPart, failuresLeft }) => failuresLeft > 0 && address.includes(addressPart),
    );
    if (!fault || fault.successesLeft-- > 0) return undefined;
    fault.failuresLeft--;
    return {
      seconds: fault.delaySeconds,
      reply: fault.responseName ? faultyResponseBuilders[fault.responseName]!(fault) : undefined,
    };
  }

  handleRequest(method: string, path: string, body: string, type: string): ControlResponse {
    const name = `${method} ${path}`;
    if (method === "GET" && path === "/") return { status: 200, type: "text/html; charset=utf-8", body: controlPage };
    if (method === "GET" && path === "/control.js")
      return { status: 200, type: "text/javascript", body: controlScript };
    if (!Object.hasOwn(this._handlersByRoute, name))
      return createJsonResponse(404, { error: "There is no such call", calls: Object.keys(this._handlersByRoute) });
    // Refuses other content types. Browsers let any website send them, so other sites could control the game.
    if (method === "POST" && !type.startsWith("application/json"))
      return createJsonResponse(415, { error: "Send application/json" });
    try {
      const reply = this._handlersByRoute[name]!(toFieldsOrEmpty(body ? JSON.parse(body) : {}));
      if (method === "POST") this._world.save();
      return createJsonResponse(200, reply);
    } catch (error) {
      if (error instanceof ControlError || error instanceof SyntaxError)
        return createJsonResponse(400, { error: error.message });
      throw error;
    }
  }

  private _getTimeAndOffset() {
    const { clock } = this._world;
    return { now: clock.date().toISOString(), seconds: clock.getEpochSeconds(), offset: clock.offsetMs };
  }

  private readonly _handlersByRoute: Record<
    string,
    (sentData: UncheckedJsonFields) => { [key: string]: JsonWritable }
  > = {
    "GET /clock": () => this._getTimeAndOffset(),
    /**
     * Changes the clock. `set`: a time as ISO text or in epoch seconds; `step`: seconds to add; `offset`: milliseconds
     * ahead of the machine's clock.
     */
    "POST /clock": ({ set, step, offset }) => {
      const { clock } = this._world;
      if (set !== undefined) {
        const newTime = typeof set === "string" ? Date.parse(set) : requireNumber(set, "set") * 1000;
        if (Number.isNaN(newTime)) throw new ControlError('"set" is no moment');
        clock.step(newTime - clock.now());
      }
      if (step !== undefined) clock.step(requireNumber(step, "step") * 1000);
      if (offset !== undefined) clock.setOffset(requireNumber(offset, "offset"));
      return this._getTimeAndOffset();
    },
    "GET /players": () => {
      const playablePlayers = this._world.state.players.filter(({ key }) => key);
      return { players: playablePlayers.map((player) => summarizePlayer(this._world, player)) };
    },
    "POST /player": ({ player: idOrName, ...sentData }) => {
      const player = requirePlayerByIdOrName(this._world, idOrName);
      for (const [name, value] of Object.entries(sentData)) {
        if (!Object.hasOwn(playerPropertySetters, name))
          throw new ControlError(
            `A player has no "${name}"; there are: ${Object.keys(playerPropertySetters).join(", ")}`,
          );
        playerPropertySetters[name]!(this._world, player, value);
      }
      return summarizePlayer(this._world, player);
    },
    /**
     * Makes requests fail whose address contains `on`: first `after` requests pass, then `times` requests wait
     * `seconds` and get the faulty response `answer`, or the correct one if `answer` is empty. Replaces an earlier
     * fault with the same `on`; `times` 0 only removes that fault.
     */
    "POST /fault": (sentData) => {
      const { on = "api/", after = 0, times = 1, seconds: wait = 0, answer = "", code = 0, status = 0 } = sentData;
      const answerNames = Object.keys(faultyResponseBuilders);
      if (answer !== "" && !answerNames.includes(String(answer)))
        throw new ControlError(`"answer" must be one of: ${answerNames.join(", ")}`);
      this._faults = this._faults.filter((fault) => fault.addressPart !== on && fault.failuresLeft > 0);
      this._faults.push({
        addressPart: String(on),
        successesLeft: requireNumber(after, "after"),
        failuresLeft: requireNumber(times, "times"),
        delaySeconds: requireNumber(wait, "seconds"),
        responseName: String(answer),
        errorCode: requireNumber(code, "code"),
        httpStatus: requireNumber(status, "status"),
      });
      return { faults: this._faults.map((fault) => ({ ...fault })) };
    },
    /** Sets the selections, separated by commas, that API version 2 returns in the old format by default. */
    "POST /legacy": ({ selections = "" }) => {
      this._world.legacyFormatApiSelectionsCsv = String(selections);
      return { selections: this._world.legacyFormatApiSelectionsCsv };
    },
    "GET /log": () => ({ visits: this._loggedRequests.map((visit) => ({ ...visit })) }),
    /** Starts a new world at the machine's time, and clears the request log and all faults. */
    "POST /reset": () => {
      this._loggedRequests = [];
      this._faults = [];
      this._world.legacyFormatApiSelectionsCsv = "";
      this._world.clock.setOffset(0);
      this._world.reset();
      return this._getTimeAndOffset();
    },
  };
}
