import { randomUUID } from "node:crypto";
import type { WebSocket } from "ws";
import type { HostServices, PageQuestions } from "../src/platform/platform.ts";
import { PlatformError } from "../src/platform/platform_error.ts";
import {
  beatMs,
  fromSent,
  type Hello,
  pack,
  type SentError,
  type ToHost,
  type ToPage,
  toSent,
  unpack,
} from "../src/platform/wire.ts";
import { clock } from "../src/utils/clock.ts";
import { errorText, log } from "../src/utils/log.ts";
import type { HostConfig } from "./config.ts";

/** One load of the page. It outlives its sockets. */
interface Session {
  page: string;
  tab: string;
  socket: WebSocket | undefined;
  /** What each numbered call came to, until the page confirms that it knows. */
  results: Map<number, Promise<ToPage>>;
  /** Calls up to here were confirmed: they are never done again. */
  confirmed: Set<number>;
}

interface Question {
  done(value: unknown): void;
  fail(error: unknown): void;
}

export interface PageLinkOptions {
  config: HostConfig;
  services: HostServices;
  isToken(token: string): boolean;
  /** Called with the player's time zone, and when a page comes or goes. */
  onTimeZone(zone: string): void;
  onPage?(isOpen: boolean): void;
}

/**
 * The host's end of the line. One page has the app at a time; a second one is told so and may take over. A call is done
 * once, however often a page with a bad connection repeats it.
 */
export class HostPageLink {
  readonly run = randomUUID();
  private readonly _options: PageLinkOptions;
  private _active: Session | undefined;
  private readonly _questions = new Map<number, Question>();
  private _count = 0;
  private readonly _beat: NodeJS.Timeout;

  constructor(options: PageLinkOptions) {
    this._options = options;
    this._beat = setInterval(() => this._send(this._active, ["beat"]), beatMs);
    this._beat.unref();
  }

  get isOpen() {
    return this._active?.socket !== undefined;
  }

  /** The session of the page that has the app now, for sockets of their own such as the pictures'. */
  isActivePage(page: string) {
    return this._active?.page === page;
  }

  emit(topic: string, event: unknown) {
    this._send(this._active, ["event", topic, event]);
  }

  ask<Q extends keyof PageQuestions>(question: Q, args: unknown[], limitMs: number, fallback: unknown) {
    return new Promise<never>((done) => {
      if (!this.isOpen) return done(fallback as never);
      const number = ++this._count;
      const finish = (value: unknown) => {
        clearTimeout(timer);
        this._questions.delete(number);
        done(value as never);
      };
      const timer = setTimeout(() => finish(fallback), limitMs);
      this._questions.set(number, {
        done: finish,
        fail: (error) => {
          // A handler that a page script calls must hear why it failed; every other question has its default answer.
          if (question === "webView.handler") finish(Promise.reject(error));
          else {
            log(`${question}: ${errorText(error)}`, "host");
            finish(fallback);
          }
        },
      });
      this._send(this._active, ["ask", number, question, args]);
    });
  }

  accept(socket: WebSocket) {
    let session: Session | undefined;
    // Whoever can't say who they are within some seconds is no page of ours.
    const patience = setTimeout(() => socket.close(), 5000);
    socket.on("message", (data) => {
      let frame: ToHost;
      try {
        frame = unpack(data as Uint8Array) as ToHost;
      } catch {
        socket.close();
        return;
      }
      if (session) {
        if (session === this._active) this._receive(session, frame);
        return;
      }
      clearTimeout(patience);
      session = Array.isArray(frame) && frame[0] === "hello" ? this._enter(frame[1], socket) : undefined;
      if (!session) socket.close();
    });
    socket.on("close", () => {
      clearTimeout(patience);
      if (session?.socket !== socket) return;
      session.socket = undefined;
      if (session === this._active) this._options.onPage?.(false);
    });
    socket.on("error", () => socket.terminate());
  }

  end() {
    clearInterval(this._beat);
    this._active?.socket?.close();
  }

  private _send(session: Session | undefined, frame: ToPage) {
    if (session?.socket?.readyState === 1) session.socket.send(pack(frame));
  }

  private _enter(hello: Hello, socket: WebSocket): Session | undefined {
    const refuse = (why: "token" | "elsewhere") => void socket.send(pack(["refused", why]));
    if (typeof hello?.token !== "string" || !this._options.isToken(hello.token)) {
      refuse("token");
      return undefined;
    }
    const old = this._active;
    if (old && old.page !== hello.page && old.tab !== hello.tab && old.socket && !hello.takeOver) {
      refuse("elsewhere");
      return undefined;
    }
    let session = old;
    if (old?.page === hello.page) {
      const before = old.socket;
      old.socket = socket;
      before?.close();
    } else {
      if (old?.socket) {
        this._send(old, ["refused", "elsewhere"]);
        old.socket.close();
      }
      session = { page: hello.page, tab: hello.tab, socket, results: new Map(), confirmed: new Set() };
      this._active = session;
    }
    if (typeof hello.timeZone === "string") this._options.onTimeZone(hello.timeZone);
    this._send(session, ["welcome", { run: this.run, clockOffset: clock.offset, config: this._options.config.page }]);
    this._options.onPage?.(true);
    return session;
  }

  private _receive(session: Session, frame: ToHost) {
    switch (frame[0]) {
      case "call": {
        const [, number, service, method, args] = frame;
        if (session.confirmed.has(number)) return;
        let result = session.results.get(number);
        if (!result) {
          result = this._do(number, service, method, args);
          session.results.set(number, result);
        }
        void result.then((reply) => this._send(session, reply));
        return;
      }
      case "got":
        session.results.delete(frame[1]);
        session.confirmed.add(frame[1]);
        // A page repeats only what it has no answer to, so old confirmations are never needed again.
        if (session.confirmed.size > 2000) session.confirmed = new Set([...session.confirmed].slice(-1000));
        return;
      case "answer": {
        const [, number, ok, value] = frame;
        const question = this._questions.get(number);
        if (ok) question?.done(value);
        else question?.fail(fromSent(value as SentError));
      }
    }
  }

  private async _do(number: number, service: string, method: string, args: unknown[]): Promise<ToPage> {
    try {
      const target = Object.hasOwn(this._options.services, service)
        ? (this._options.services as unknown as Record<string, object>)[service]
        : undefined;
      const work = target && methodOf(target, method);
      if (!work || !Array.isArray(args)) throw new PlatformError("unsupported", "There is no such call");
      return ["reply", number, true, await work.apply(target, args)];
    } catch (error) {
      return ["reply", number, false, toSent(error)];
    }
  }
}

/** Only what the service itself declares: neither inherited from Object nor private. */
function methodOf(target: object, name: string): ((...args: unknown[]) => unknown) | undefined {
  if (typeof name !== "string" || name.startsWith("_") || name === "constructor") return undefined;
  for (let at: object | null = target; at && at !== Object.prototype; at = Object.getPrototypeOf(at)) {
    if (!Object.hasOwn(at, name)) continue;
    const found = Object.getOwnPropertyDescriptor(at, name)?.value;
    return typeof found === "function" ? found : undefined;
  }
  return undefined;
}
