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
  /** The line broke; calls wait and go out again. */
  | "lost"
  /** Another page has the app: `takeOver` brings it here. */
  | "elsewhere"
  /** The player wants the app here; it comes as soon as the host answers. */
  | "taking"
  /** This browser was never let in, or no longer is. */
  | "refused"
  /** The host answers, but nothing lets a socket through to it. It is tried on and on. */
  | "barred"
  /** The host was started anew, or this page was away for long: it must reload, once the player has stored what they write. */
  | "restarted"
  /** Another page had the app meanwhile: this one must reload, and stores nothing over what is newer. */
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
/** At most so often a deed of the player finds out whether the line works. */
const probeEveryMs = 250;
/** How long a socket may take to open once the host has answered. */
const openMs = 10_000;
const mostUnopened = 2;
/** Smaller differences between two machines' clocks are within what the way takes. */
const mostSkewMs = 2000;
const gotTogetherMs = 100;

/** Another page had the app, or has it: what this one knows is old. */
const isOver = (state: LinkState) => ["elsewhere", "taking", "refused", "overtaken"].includes(state);
const isConnected = (state: LinkState) => state === "open" || state === "restarted";

/** How long a call may take; infinite where the service keeps its own limit. */
function limitOf(service: string, method: string, args: unknown[]): number {
  if (service === "http") return ((args[0] as HttpRequest | undefined)?.totalMs ?? 120_000) + 5000;
  if (service === "settings" || service === "keyValue") return Number.POSITIVE_INFINITY;
  if (service === "webViews") return method === "callAsync" ? Number.POSITIVE_INFINITY : 60_000;
  return service === "cloud" ? 65_000 : standardLimitMs;
}

/**
 * What the player wants to be so from now on, and what is asked for it. Nothing comes of doing it twice: the next host does
 * it when the former one ended before it answered. Settings have a way of their own.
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
   * Asks the host by a plain request for the token to open a socket with; null: this browser isn't let in. `entered` is a
   * way in that the player has for it.
   */
  askForToken(entered?: string): Promise<string | null>;
  tab: string;
  /** The player opened this page: it didn't just load again. */
  opened: boolean;
  hand: Hand;
}

/** The page's end of the line to the host. */
export class PageLink {
  readonly state = new ValueStream<LinkState>("connecting");
  /** The player does something, and hears nothing from the host. Such a line may go on, or be found dead later. */
  readonly stalls = new ValueStream(false);
  private _probedAt = 0;
  private _stall: ReturnType<typeof setTimeout> | undefined;
  private readonly _options: LinkOptions;
  private readonly _page = crypto.randomUUID?.() ?? `${Math.random()}${performance.now()}`;
  private readonly _calls = new Map<number, Call>();
  private readonly _listeners = new Map<string, Set<(event: never) => void>>();
  private readonly _answers = new Map<string, (...args: never[]) => unknown>();
  private _count = 0;
  /** Replies that the host still keeps. */
  private readonly _got: number[] = [];
  private _seen = 0;
  private _token = "";
  /** When the player opened the page or came back to it. */
  private _openedAt: number;
  /** When they last did something on it; null: it isn't in front. */
  private _usedAt: number | null = Date.now();
  /** When the host last heard of that. */
  private _aliveAt = 0;
  private _socket: WebSocket | undefined;
  /** Changes with each attempt to connect. */
  private _attempt = 0;
  /** Sockets in a row that didn't open although the host had just answered. */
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

  /** Resolves with the platform once the host has let this page in. */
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
        // `await` on the platform itself must not look like a promise.
        if (typeof name !== "string" || name in target || name === "then") return Reflect.get(target, name);
        if (!made.has(name)) made.set(name, this._service(name as keyof HostServices));
        return made.get(name);
      },
    }) as unknown as Platform;
  }

  /** Brings the app here from wherever it is in use. */
  takeOver() {
    this.state.set("taking");
    this._connect();
  }

  /** The player has a way in for this browser. False: it lets nobody in, or no longer. */
  async letIn(entered: string): Promise<boolean> {
    if ((await this._options.askForToken(entered)) === null) return false;
    this._openedAt = this._usedAt = Date.now();
    this.state.set("connecting");
    this._connect();
    return true;
  }

  /** The player does something on this page: no other one gets the app from it unasked. */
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

  /** The player is back on this page, where the app then opens, unless it is in use elsewhere. */
  cameToFront() {
    this._openedAt = this._usedAt = Date.now();
    if (this.state.value === "elsewhere") this._connect();
    else this.hurry();
  }

  /** The player sees another page, or none. */
  leftFront() {
    this._openedAt = 0;
    this._usedAt = null;
    this._tellAlive();
  }

  /** The page is visible again, or the network is back: finds out at once whether the line works. */
  hurry() {
    if (isConnected(this.state.value)) {
      this._send(["ping"]);
      this._listenOn(probeMs);
    } else if (this._retry !== undefined) {
      this._connect();
    }
  }

  /** The host is away, and the page holds what the player changed since: it would go with the page. */
  get isHolding(): boolean {
    return this.state.value === "lost" && (this._settings?.unconfirmed().length ?? 0) > 0;
  }

  /** Ends the line; only `connect` or `takeOver` opens it again. */
  close() {
    this._drop();
  }

  private _service(service: keyof HostServices): object {
    const methods = new Map<string, unknown>();
    return new Proxy(
      {},
      {
        get: (_, method) => {
          // `await platform().files` must not look like a promise.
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
      // The browser's pages ended with their host.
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

  /** Replies come in swarms, and each message costs the browser more than reading one: the host hears of all at once. */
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
   * No socket is tried before the host answers a plain request: another program on its port must not get the token, and
   * Firefox keeps each new socket back for up to a minute once some have failed.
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
        // A line that died unseen is found out within that time.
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

  /** Lets go of the socket at once: a dead one takes its time to say that it is closed. */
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
        // Told again after a reconnect, though it had arrived.
        if (frame[1] <= this._seen) return;
        this._seen = frame[1];
        if (frame[0] === "event") this._happened(frame[2], frame[3], frame[1]);
        else unawaited(this._answer(frame[1], frame[2], frame[3]), frame[2]);
    }
  }

  private _happened(topic: string, event: unknown, number: number) {
    // One that comes late would set the clock back by as much: the welcome knew better.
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

  /** This device's own clock may be another than the host's. */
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
    // It numbers anew what it tells.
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
   * Nothing that the player entered may be lost: what the host never confirmed goes to it, or to the one that took its
   * place, before this page ends. When another page had the app meanwhile, its newer settings stay.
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
    // Also what was asked for meanwhile.
    if (isOurs) for (const { frame } of this._calls.values()) this._sendBytes(frame);
    this.state.set(isOurs ? "restarted" : "overtaken");
    // The notice of a full disk was about the former host.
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
