import { clock } from "../utils/clock.ts";
import { errorText, log } from "../utils/log.ts";
import { unawaited } from "../utils/unawaited.ts";
import { ValueStream } from "../utils/value_stream.ts";
import type { Hand } from "./hand.ts";
import type { HttpRequest } from "./http.ts";
import type { HostServices, PageQuestions, Platform, PlatformEvents } from "./platform.ts";
import { PlatformError } from "./platform_error.ts";
import { SettingsCache } from "./settings_cache.ts";
import type { SettingsStore } from "./stores.ts";
import { beatMs, fromSent, pack, type ToHost, type ToPage, toSent, unpack, type Welcome } from "./wire.ts";

export type LinkState =
  | "connecting"
  | "open"
  /** The line broke; calls wait and go out again. */
  | "lost"
  /** Another page has the app: `takeOver` brings it here. */
  | "elsewhere"
  /** This browser was never let in, or no longer is. */
  | "refused"
  /** The host was started anew: this page belongs to the old run. */
  | "restarted";

interface Call {
  frame: Extract<ToHost, ["call", ...unknown[]]>;
  done(value: unknown): void;
  fail(error: unknown): void;
}

const standardLimitMs = 30_000;

/** How long a call may take; infinite where the service keeps its own limit. */
function limitOf(service: string, method: string, args: unknown[]): number {
  if (service === "http") return ((args[0] as HttpRequest | undefined)?.totalMs ?? 120_000) + 5000;
  if (service === "settings" || service === "keyValue") return Number.POSITIVE_INFINITY;
  if (service === "webViews") return method === "callAsync" ? Number.POSITIVE_INFINITY : 60_000;
  return service === "cloud" ? 65_000 : standardLimitMs;
}

export interface LinkOptions {
  url: string;
  token: string;
  tab: string;
  hand: Hand;
}

/** The page's end of the line to the host. */
export class PageLink {
  readonly state = new ValueStream<LinkState>("connecting");
  private readonly _options: LinkOptions;
  private readonly _page = crypto.randomUUID?.() ?? `${Math.random()}${performance.now()}`;
  private readonly _calls = new Map<number, Call>();
  private readonly _listeners = new Map<string, Set<(event: never) => void>>();
  private readonly _answers = new Map<string, (...args: never[]) => unknown>();
  private _count = 0;
  private _socket: WebSocket | undefined;
  private _welcome: Welcome | undefined;
  private _opened!: (welcome: Welcome) => void;
  private readonly _open = new Promise<Welcome>((opened) => {
    this._opened = opened;
  });
  private _waitMs = 100;
  private _retry: ReturnType<typeof setTimeout> | undefined;
  private _silence: ReturnType<typeof setTimeout> | undefined;
  private _takeOver = false;
  private _settings: SettingsCache | undefined;

  constructor(options: LinkOptions) {
    this._options = options;
  }

  /** Resolves with the platform once the host has let this page in. */
  async connect(): Promise<Platform> {
    this._connect();
    const { config } = await this._open;
    this._settings = new SettingsCache(this._service("settings") as SettingsStore);
    const made = new Map<string, unknown>([["settings", this._settings]]);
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
    };
    return new Proxy(own, {
      get: (target, name) => {
        if (typeof name !== "string" || name in target) return Reflect.get(target, name);
        if (!made.has(name)) made.set(name, this._service(name as keyof HostServices));
        return made.get(name);
      },
    }) as unknown as Platform;
  }

  /** Brings the app here from wherever it is in use. */
  takeOver() {
    this._takeOver = true;
    this._connect();
  }

  /** Tries at once, not when the next wait is over: the page is visible again, or the network is back. */
  hurry() {
    if (this.state.value === "lost") this._connect();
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

  private _call(service: string, method: string, args: unknown[]): Promise<unknown> {
    return new Promise((done, fail) => {
      const number = ++this._count;
      const limit = limitOf(service, method, args);
      const timer = Number.isFinite(limit)
        ? setTimeout(() => {
            this._calls.delete(number);
            fail(new PlatformError("timeout", `${service}.${method} took too long`));
          }, limit)
        : undefined;
      const call: Call = {
        frame: ["call", number, service, method, args],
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
      if (this.state.value === "restarted") call.fail(new PlatformError("gone", "The host was started anew"));
      else if (this.state.value === "open") this._send(call.frame);
    });
  }

  private _send(frame: ToHost) {
    if (this._socket?.readyState === WebSocket.OPEN) this._socket.send(pack(frame) as Uint8Array<ArrayBuffer>);
  }

  private _connect() {
    clearTimeout(this._retry);
    const old = this._socket;
    this._socket = undefined;
    old?.close();
    const socket = new WebSocket(this._options.url);
    this._socket = socket;
    socket.binaryType = "arraybuffer";
    socket.onopen = () => {
      const { token, tab } = this._options;
      const timeZone = Intl.DateTimeFormat().resolvedOptions().timeZone;
      socket.send(pack(["hello", { token, tab, timeZone, page: this._page, takeOver: this._takeOver }]) as never);
      this._takeOver = false;
    };
    socket.onmessage = ({ data }) => {
      if (socket !== this._socket) return;
      this._listenOn();
      this._receive(unpack(new Uint8Array(data as ArrayBuffer)) as ToPage);
    };
    socket.onclose = () => {
      if (socket === this._socket) this._lost();
    };
  }

  /** A phone's socket can be dead without saying so: after a while of silence it counts as lost. */
  private _listenOn() {
    clearTimeout(this._silence);
    this._silence = setTimeout(() => this._socket?.close(), beatMs * 2.5);
  }

  private _lost() {
    clearTimeout(this._silence);
    this._socket = undefined;
    const state = this.state.value;
    if (state === "elsewhere" || state === "refused" || state === "restarted") return;
    if (this._welcome) this.state.set("lost");
    this._retry = setTimeout(() => this._connect(), this._waitMs);
    this._waitMs = Math.min(this._waitMs * 2, 5000);
  }

  private _receive(frame: ToPage) {
    switch (frame[0]) {
      case "welcome":
        return this._welcomed(frame[1]);
      case "refused":
        this.state.set(frame[1] === "token" ? "refused" : "elsewhere");
        return;
      case "reply": {
        const [, number, ok, value] = frame;
        this._send(["got", number]);
        const call = this._calls.get(number);
        this._calls.delete(number);
        if (ok) call?.done(value);
        else call?.fail(fromSent(value));
        return;
      }
      case "event": {
        const [, topic, event] = frame;
        if (topic === "clock") clock.setOffset(event as number);
        for (const listener of [...(this._listeners.get(topic) ?? [])]) {
          try {
            listener(event as never);
          } catch (error) {
            log(`${topic}: ${errorText(error)}`);
          }
        }
        return;
      }
      case "ask":
        unawaited(this._answer(frame[1], frame[2], frame[3]), frame[2]);
    }
  }

  private async _answer(number: number, question: string, args: unknown[]) {
    try {
      const handler = this._answers.get(question);
      if (!handler) throw new PlatformError("unsupported", `Nobody answers ${question}`);
      this._send(["answer", number, true, await handler(...(args as never[]))]);
    } catch (error) {
      this._send(["answer", number, false, toSent(error)]);
    }
  }

  private _welcomed(welcome: Welcome) {
    this._waitMs = 100;
    clock.setOffset(welcome.clockOffset);
    if (this._welcome && this._welcome.run !== welcome.run) {
      unawaited(this._leaveOldRun(), "restart");
      return;
    }
    const first = !this._welcome;
    this._welcome = welcome;
    this.state.set("open");
    for (const { frame } of this._calls.values()) this._send(frame);
    if (first) this._opened(welcome);
  }

  /** Nothing that the player entered may be lost: what the old host never confirmed goes to the new one first. */
  private async _leaveOldRun() {
    const changes = this._settings?.unconfirmed() ?? [];
    const old = [...this._calls.values()];
    this._calls.clear();
    this.state.set("open");
    for (const [key, value] of changes) {
      await this._call("settings", value === undefined ? "remove" : "put", value === undefined ? [key] : [key, value]);
    }
    this.state.set("restarted");
    for (const call of old) call.fail(new PlatformError("gone", "The host was started anew"));
  }
}
