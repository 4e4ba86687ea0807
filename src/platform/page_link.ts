import { clock } from "../utils/clock.ts";
import { errorText, log } from "../utils/log.ts";
import { unawaited } from "../utils/unawaited.ts";
import { ValueStream } from "../utils/value_stream.ts";
import type { Push } from "./background.ts";
import { BrowserPush } from "./browser_push.ts";
import type { Hand } from "./hand.ts";
import type { HttpRequest } from "./http.ts";
import type { HostServices, PageQuestions, Platform, PlatformEvents } from "./platform.ts";
import { PlatformError } from "./platform_error.ts";
import { SettingsCache } from "./settings_cache.ts";
import type { SettingsStore, StorageState } from "./stores.ts";
import {
  answers,
  beatMs,
  fromSent,
  type Hello,
  largeBytes,
  mostMessageBytes,
  onItsWayMs,
  pack,
  silenceMs,
  type ToHost,
  type ToPage,
  toSent,
  unpack,
  type Welcome,
} from "./wire.ts";

export type LinkState =
  | "connecting"
  | "open"
  /** The connection broke. Calls wait and are sent again after the reconnect. */
  | "lost"
  /** Another client is active. `takeOver` activates this one. */
  | "elsewhere"
  /** The user wants to use the app here. This client becomes active as soon as the host answers. */
  | "taking"
  /** This browser isn't signed in. */
  | "refused"
  /** The host answers HTTP requests, but no WebSocket reaches it. The client keeps trying. */
  | "barred"
  /**
   * The host has restarted, or this client has missed events. The client must reload once the user has stored what they
   * are writing.
   */
  | "restarted"
  /** Another client was active meanwhile. This one must reload and must not overwrite newer data. */
  | "overtaken";

interface Call {
  frame: Uint8Array<ArrayBuffer>;
  isRepeatable: boolean;
  done(value: unknown): void;
  fail(error: unknown): void;
}

const standardLimitMs = 30_000;
const firstWaitMs = 100;
const longestWaitMs = 5000;
const probeMs = 3000;
/** Minimum time between connection checks triggered by user input. */
const probeEveryMs = 250;
/** Maximum time for opening a socket after the host has answered an HTTP request. */
const openMs = 10_000;
const mostUnopened = 2;
/** Smaller differences between the clocks of client and host are ignored, as they may only be network delay. */
const mostSkewMs = 2000;
const gotTogetherMs = 100;

/** Whether another client is or was active, so that this client's data may be outdated. */
const isOver = (state: LinkState) => ["elsewhere", "taking", "refused", "overtaken"].includes(state);
const isConnected = (state: LinkState) => state === "open" || state === "restarted";

/** Returns the timeout of a call in ms. Infinite: the service has its own timeout. */
function limitOf(service: string, method: string, args: unknown[]): number {
  if (service === "http") return ((args[0] as HttpRequest | undefined)?.totalMs ?? 120_000) + 5000;
  if (service === "settings" || service === "keyValue") return Number.POSITIVE_INFINITY;
  if (service === "webViews") return method === "callAsync" ? Number.POSITIVE_INFINITY : 60_000;
  return service === "cloud" ? 65_000 : standardLimitMs;
}

/**
 * Methods that can safely run twice. If the host ends before it answers such a call, the call is sent to the restarted
 * host. Unsaved settings are sent separately.
 */
const repeatable: { [S in keyof HostServices]?: readonly (keyof HostServices[S])[] } = {
  alarms: ["pending", "set", "cancel"],
  cloud: ["currentUser", "readDocument", "writeDocument"],
  gameLogin: ["forget"],
  keyValue: ["get", "set", "remove"],
  notifications: ["pending", "schedule", "cancel", "dismiss", "cancelShown"],
  webViews: ["endSession"],
  widgets: ["save", "remove"],
};

export interface LinkOptions {
  url: string;
  /**
   * Requests the token for opening a socket. Null: this browser isn't signed in. `entered` is a sign-in link that the
   * user has entered.
   */
  askForToken(entered?: string): Promise<string | null>;
  tab: string;
  /** Whether the user has opened the client. False: the browser tab has only reloaded. */
  opened: boolean;
  hand: Hand;
}

/** The client's side of the connection to the host. */
export class PageLink {
  readonly state = new ValueStream<LinkState>("connecting");
  /** Whether the host doesn't respond to user input. The connection may recover or turn out to be broken. */
  readonly stalls = new ValueStream(false);
  private _probedAt = 0;
  private _stall: ReturnType<typeof setTimeout> | undefined;
  private readonly _options: LinkOptions;
  private readonly _page = crypto.randomUUID?.() ?? `${Math.random()}${performance.now()}`;
  private readonly _calls = new Map<number, Call>();
  private readonly _listeners = new Map<string, Set<(event: never) => void>>();
  private readonly _answers = new Map<string, (...args: never[]) => unknown>();
  private _count = 0;
  /** Numbers of received results that the host still has to forget. */
  private readonly _got: number[] = [];
  private _seen = 0;
  private _token = "";
  /** When the user opened the client or came back to it. */
  private _openedAt: number;
  /** When the user last used the client. Null: the client isn't in front. */
  private _usedAt: number | null = Date.now();
  /** When the host was last informed about the client's use. */
  private _aliveAt = 0;
  private _socket: WebSocket | undefined;
  /** Number of the current connection attempt. Results of earlier attempts are ignored. */
  private _attempt = 0;
  /** Number of consecutive sockets that didn't open although the host had just answered an HTTP request. */
  private _unopened = 0;
  private _welcome: Welcome | undefined;
  private _mustReload = false;
  private _opened!: (welcome: Welcome) => void;
  private readonly _open = new Promise<Welcome>((opened) => {
    this._opened = opened;
  });
  private _waitMs = firstWaitMs;
  private _retry: ReturnType<typeof setTimeout> | undefined;
  private _silence: ReturnType<typeof setTimeout> | undefined;
  private _settings: SettingsCache | undefined;

  constructor(options: LinkOptions) {
    this._options = options;
    this._openedAt = options.opened ? Date.now() : 0;
  }

  /** Connects to the host and returns the platform interface. */
  async connect(): Promise<Platform> {
    this._connect();
    const { config } = await this._open;
    this._settings = new SettingsCache(this._service("settings") as SettingsStore);
    const made = new Map<string, unknown>([["settings", this._settings]]);
    if (config.cloudPush) made.set("push", new BrowserPush(this._service("push") as Push, config.cloudPush));
    const own = {
      config,
      hand: this._options.hand,
      on: <T extends keyof PlatformEvents>(topic: T, listener: (event: PlatformEvents[T]) => void) => {
        const all = this._listeners.get(topic) ?? new Set();
        this._listeners.set(topic, all.add(listener as (event: never) => void));
        return () => void all.delete(listener as (event: never) => void);
      },
      answer: <Q extends keyof PageQuestions>(question: Q, handler: PageQuestions[Q]) => {
        this._answers.set(question, handler as (...args: never[]) => unknown);
        return () => void (this._answers.get(question) === handler && this._answers.delete(question));
      },
      line: (path: string) => ({
        url: new URL(path, this._options.url).href,
        protocols: [this._token, this._page],
      }),
    };
    return new Proxy(own, {
      get: (target, name) => {
        // The platform must not have a method "then", or `await` would treat it as a promise.
        if (typeof name !== "string" || name in target || name === "then") return Reflect.get(target, name);
        if (!made.has(name)) made.set(name, this._service(name as keyof HostServices));
        return made.get(name);
      },
    }) as unknown as Platform;
  }

  /** Makes this client the active one, even if another one is in use. */
  takeOver() {
    this.state.set("taking");
    this._connect();
  }

  /** Signs this browser in with a link that the user has entered. Returns false if the link isn't valid. */
  async letIn(entered: string): Promise<boolean> {
    if ((await this._options.askForToken(entered)) === null) return false;
    this._openedAt = this._usedAt = Date.now();
    this.state.set("connecting");
    this._connect();
    return true;
  }

  /**
   * Handles user input: checks the connection, and informs the host that this client is in use, so that no other one
   * replaces it without asking.
   */
  used() {
    const now = Date.now();
    this._usedAt = now;
    if (now - this._aliveAt >= beatMs) this._tellAlive();
    if (this.state.value !== "open" || this._stall !== undefined || now - this._probedAt < probeEveryMs) return;
    this._probedAt = now;
    this._send(["ping"]);
    this._stall = setTimeout(() => this.stalls.set(true), probeMs);
  }

  private _heard() {
    clearTimeout(this._stall);
    this._stall = undefined;
    if (this.stalls.value) this.stalls.set(false);
  }

  /** Handles the user's return to this client, which then becomes active unless another one is in use. */
  cameToFront() {
    this._openedAt = this._usedAt = Date.now();
    if (this.state.value === "elsewhere") this._connect();
    else this.hurry();
  }

  /** Informs the host that this client is no longer in front. */
  leftFront() {
    this._openedAt = 0;
    this._usedAt = null;
    this._tellAlive();
  }

  /** Checks the connection at once, or reconnects, e.g. after the network has returned. */
  hurry() {
    if (isConnected(this.state.value)) {
      this._send(["ping"]);
      this._listenOn(probeMs);
    } else if (this._retry !== undefined) {
      this._connect();
    }
  }

  /** Whether the host is offline and this client holds changes that would be lost if it closed. */
  get isHolding(): boolean {
    return this.state.value === "lost" && (this._settings?.unconfirmed().length ?? 0) > 0;
  }

  /** Closes the connection. Only `connect` or `takeOver` opens it again. */
  close() {
    this._drop();
  }

  private _service(service: keyof HostServices): object {
    const methods = new Map<string, unknown>();
    return new Proxy(
      {},
      {
        get: (_, method) => {
          // A service must not have a method "then", or `await` would treat it as a promise.
          if (typeof method !== "string" || method === "then") return undefined;
          if (!methods.has(method)) methods.set(method, (...args: unknown[]) => this._call(service, method, args));
          return methods.get(method);
        },
      },
    );
  }

  private _call(
    service: string,
    method: string,
    args: unknown[],
    now = isConnected(this.state.value),
  ): Promise<unknown> {
    return new Promise((done, fail) => {
      // Web views end with their host, so calls to a restarted host can't reach them.
      if (isOver(this.state.value) || (this._mustReload && service === "webViews")) {
        fail(new PlatformError("gone", "This page no longer has the app"));
        return;
      }
      const number = ++this._count;
      const frame = pack(["call", number, service, method, args]);
      if (frame.length > mostMessageBytes) {
        fail(new PlatformError("refused", "That is too much at once"));
        return;
      }
      const limit = limitOf(service, method, args);
      const timer = Number.isFinite(limit)
        ? setTimeout(() => {
            this._calls.delete(number);
            fail(new PlatformError("timeout", `${service}.${method} took too long`));
          }, limit)
        : undefined;
      const call: Call = {
        frame,
        isRepeatable:
          (repeatable[service as keyof HostServices] as readonly string[] | undefined)?.includes(method) ?? false,
        done: (value) => {
          clearTimeout(timer);
          done(value);
        },
        fail: (error) => {
          clearTimeout(timer);
          fail(error);
        },
      };
      this._calls.set(number, call);
      if (now) this._sendBytes(frame);
    });
  }

  private _send(frame: ToHost) {
    this._sendBytes(pack(frame));
  }

  /**
   * Confirms received results in batches. Many can arrive at once, and a message for each would slow the browser down.
   */
  private _tellGot(number: number) {
    if (this._got.push(number) > 1) return;
    setTimeout(() => this._send(["got", ...this._got.splice(0)]), gotTogetherMs);
  }

  private _tellAlive() {
    this._aliveAt = Date.now();
    this._send(["alive", this._seen, this._usedAt && this._aliveAt - this._usedAt]);
  }

  private _sendBytes(frame: Uint8Array<ArrayBuffer>) {
    if (this._socket?.readyState !== WebSocket.OPEN) return;
    if (frame.length > largeBytes) this._socket.send(pack(["ping", frame.length]));
    this._socket.send(frame);
  }

  private _connect() {
    this._drop();
    this._listenOn(silenceMs);
    unawaited(this._ask(this._attempt), "way in");
  }

  /**
   * Requests the token and then opens a socket. The host has to answer an HTTP request first: another program on its
   * port must not get the token, and Firefox delays new sockets by up to a minute after some have failed.
   */
  private async _ask(attempt: number) {
    const token = await this._options.askForToken().catch(() => undefined);
    if (attempt !== this._attempt) return;
    if (token === undefined) {
      this._unopened = 0;
      this._lost();
    } else if (token === null) {
      this._drop();
      this._giveUp("refused");
    } else {
      this._token = token;
      this._unopened++;
      this._listenOn(openMs);
      this._openSocket();
    }
  }

  private _openSocket() {
    const socket = new WebSocket(this._options.url, [this._token]);
    this._socket = socket;
    socket.binaryType = "arraybuffer";
    socket.onopen = () => {
      this._unopened = 0;
      this._listenOn(silenceMs);
      const { tab } = this._options;
      const { timeZone } = Intl.DateTimeFormat().resolvedOptions();
      const waiting = [...this._calls.keys()];
      const hello: Hello = {
        tab,
        timeZone,
        page: this._page,
        takeOver: this.state.value === "taking",
        begins: !this._welcome,
        // It takes up to this long to notice a broken connection, so an earlier opening still counts.
        opened: Date.now() - this._openedAt < silenceMs,
        waiting,
        seen: this._seen,
      };
      socket.send(pack(["hello", hello]));
    };
    socket.onmessage = ({ data }) => {
      if (socket !== this._socket) return;
      this._heard();
      this._listenOn(silenceMs);
      this._receive(unpack(new Uint8Array(data as ArrayBuffer)) as ToPage);
    };
    socket.onclose = () => {
      if (socket === this._socket) this._lost();
    };
  }

  /** Closes the socket and ignores its later events, as a broken socket reports its end late. */
  private _drop() {
    clearTimeout(this._retry);
    clearTimeout(this._silence);
    this._heard();
    this._retry = undefined;
    this._attempt++;
    const socket = this._socket;
    this._socket = undefined;
    socket?.close();
  }

  private _listenOn(ms: number) {
    clearTimeout(this._silence);
    this._silence = setTimeout(() => this._lost(), ms);
  }

  private _lost() {
    this._drop();
    const state = this.state.value;
    if (isOver(state) && state !== "taking") return;
    if (state !== "taking") this.state.set(!this._welcome && this._unopened >= mostUnopened ? "barred" : "lost");
    this._retry = setTimeout(() => this._connect(), this._waitMs);
    this._waitMs = Math.min(this._waitMs * 2, longestWaitMs);
  }

  private _receive(frame: ToPage) {
    switch (frame[0]) {
      case "welcome":
        this._welcomed(frame[1]);
        return;
      case "elsewhere":
        this._giveUp("elsewhere");
        return;
      case "beat":
        this._tellAlive();
        if (frame[1]) this._listenOn(silenceMs + onItsWayMs(frame[1]));
        return;
      case "reply": {
        const [, number, ok, value] = frame;
        this._tellGot(number);
        const call = this._calls.get(number);
        this._calls.delete(number);
        if (ok) call?.done(value);
        else call?.fail(fromSent(value));
        return;
      }
      case "event":
      case "ask":
        // The message had already arrived before the reconnect.
        if (frame[1] <= this._seen) return;
        this._seen = frame[1];
        if (frame[0] === "event") this._happened(frame[2], frame[3], frame[1]);
        else unawaited(this._answer(frame[1], frame[2], frame[3]), frame[2]);
    }
  }

  private _happened(topic: string, event: unknown, number: number) {
    // A delayed clock event would set the clock back. The welcome message has a newer time.
    if (topic === "clock" && number > this._welcome!.told) this._setClock(event as PlatformEvents["clock"]);
    if (topic === "storage" && this._settings) this._settings.isStoring = (event as StorageState).trouble === null;
    for (const listener of [...(this._listeners.get(topic) ?? [])]) {
      try {
        listener(event as never);
      } catch (error) {
        log(`${topic}: ${errorText(error)}`);
      }
    }
  }

  private async _answer(number: number, question: string, args: unknown[]) {
    let answer: unknown[];
    try {
      const handler = this._answers.get(question);
      if (!handler) throw new PlatformError("unsupported", `Nobody answers ${question}`);
      answer = [number, true, await handler(...(args as never[]))];
    } catch (error) {
      answer = [number, false, toSent(error)];
    }
    await this._call(answers, "give", answer).catch((error) =>
      this._call(answers, "give", [number, false, toSent(error)]),
    );
  }

  /** Sets the app's clock. `now` corrects it if this device's clock differs from the host's. */
  private _setClock({ offset, now }: PlatformEvents["clock"]) {
    const skew = now - Date.now();
    clock.setOffset(offset + (Math.abs(skew) > mostSkewMs ? skew : 0));
  }

  private _welcomed(welcome: Welcome) {
    this._waitMs = firstWaitMs;
    this._tellAlive();
    this._setClock({ offset: welcome.clockOffset, now: welcome.now });
    const before = this._welcome;
    const isNewHost = before !== undefined && before.run !== welcome.run;
    this._welcome = welcome;
    // The host numbers messages of a new session from 1.
    if (!welcome.resumed) this._seen = 0;
    if (before && (isNewHost || !welcome.resumed || welcome.missed || this._mustReload)) {
      const isOurs = isNewHost || welcome.resumed;
      unawaited(this._leave(isOurs && this.state.value === "lost"), "restart");
      return;
    }
    this.state.set("open");
    for (const { frame } of this._calls.values()) this._sendBytes(frame);
    if (!before) this._opened(welcome);
  }

  /**
   * Sends unconfirmed changes to the host before this client has to reload. If another client was active meanwhile,
   * nothing is sent, as its settings are newer.
   */
  private async _leave(isOurs: boolean) {
    this._mustReload = true;
    const changes = isOurs ? (this._settings?.unconfirmed() ?? []) : [];
    const old = [...this._calls].filter(([, { isRepeatable }]) => !isOurs || !isRepeatable);
    for (const [number] of old) this._calls.delete(number);
    await Promise.allSettled(
      changes.map(([key, value]) =>
        value === undefined
          ? this._call("settings", "remove", [key], true)
          : this._call("settings", "put", [key, value], true),
      ),
    );
    // Includes calls that were made while the settings were being sent.
    if (isOurs) for (const { frame } of this._calls.values()) this._sendBytes(frame);
    this.state.set(isOurs ? "restarted" : "overtaken");
    // Updates the storage state, as a full disk may only have concerned the former host.
    if (isOurs) unawaited(this._call("storage", "tell", []), "storage");
    for (const [, call] of old) call.fail(new PlatformError("gone", "The host was started anew"));
  }

  private _giveUp(state: "elsewhere" | "refused") {
    this.state.set(state);
    if (!this._welcome) return;
    for (const call of this._calls.values()) call.fail(new PlatformError("gone", "This page no longer has the app"));
    this._calls.clear();
  }
}
