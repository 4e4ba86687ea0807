import { randomUUID } from "node:crypto";
import { setTimeout as pause } from "node:timers/promises";
import type { WebSocket } from "ws";
import type { HostServices, PageQuestions, PlatformEvents } from "../src/platform/platform.ts";
import { PlatformError } from "../src/platform/platform_error.ts";
import {
  answers,
  beatMs,
  fromSent,
  type Hello,
  largeBytes,
  onItsWayMs,
  pack,
  type SentError,
  silenceMs,
  type ToHost,
  type Told,
  type ToPage,
  unpack,
} from "../src/platform/wire.ts";
import { clock } from "../src/utils/clock.ts";
import { errorText, log } from "../src/utils/log.ts";
import type { SignedInBrowser } from "./context.ts";
import type { HostConfig } from "./host_config.ts";
import { redactError, redactResult } from "./redact_secrets.ts";

/** One load of the client. A session continues when the client reconnects. */
interface Session {
  page: string;
  tab: string;
  browser: SignedInBrowser;
  socket: WebSocket | undefined;
  /** When the last message from the client arrived. */
  heardAt: number;
  /** Until then a large message may occupy the connection, so that silence doesn't mean a broken one. */
  busyUntil: number;
  /** When the user last used the client. 0: the client isn't in front. Infinite: the client hasn't reported it yet. */
  usedAt: number;
  /** Whether the browser has closed the client, which also happens at a reload. */
  isClosed: boolean;
  /** Calls wait until this promise resolves. */
  ready: Promise<unknown>;
  /** Results of calls by number, kept until the client confirms them. */
  results: Map<number, Promise<Uint8Array>>;
  /** Messages to the client by number, kept until the client confirms them. */
  told: Map<number, Uint8Array>;
  toldCount: number;
  /** Numbers of the unconfirmed messages that are console lines. */
  lines: Set<number>;
  /** Number of the last message that was dropped for lack of room, not counting console lines. */
  lost: number;
}

interface Question {
  done(value: unknown): void;
  fail(error: unknown): void;
}

export interface PageLinkOptions {
  config: HostConfig;
  services: HostServices;
  onTimeZone(zone: string): void;
  /** Called when another client becomes active. */
  onPage?(page: string): void;
  /** Runs before a newly loaded client gets its first result. */
  beforePage?(): Promise<unknown>;
}

/** Maximum number of messages kept for a disconnected client. If more are missed, the client has to reload. */
const mostTold = 1000;
const patienceMs = 5000;
/**
 * When a client reloads, maximum wait for the last messages of its former load. Some broken connections never close.
 */
const lastWordsMs = 2000;
/** A client that was used more recently is only replaced after the user confirms. */
const inUseMs = 60_000;
/** WebSocket close code that browsers send when a page is closed. */
const goingAway = 1001;

/**
 * The host's side of the connections to clients. One client is active at a time: the one that the user opened or
 * returned to last. If the other one may still be in use, the user is asked first. Each call runs once and each message
 * arrives once, even if they are sent again after a reconnect.
 */
export class HostPageLink {
  readonly run = randomUUID();
  private readonly _options: PageLinkOptions;
  private _active: Session | undefined;
  /** The former load of the client in the same browser tab. Its last messages may still arrive. */
  private _leaving: Session | undefined;
  private readonly _questions = new Map<number, Question>();
  private readonly _beat: NodeJS.Timeout;

  constructor(options: PageLinkOptions) {
    this._options = options;
    this._beat = setInterval(() => this._beatNow(), beatMs);
    this._beat.unref();
  }

  get isOpen() {
    return this._active?.socket !== undefined;
  }

  /** The browser of the active client, while connected. */
  get browser() {
    return this.isOpen ? this._active?.browser : undefined;
  }

  isActivePage(page: string) {
    return this._active?.page === page;
  }

  emit(topic: string, event: unknown) {
    if (this._active) this._tell(this._active, "event", topic, event);
  }

  ask<Q extends keyof PageQuestions>(question: Q, args: unknown[], limitMs: number, fallback: unknown) {
    return new Promise<never>((done) => {
      const session = this._active;
      if (!session?.socket) return done(fallback as never);
      const number = this._tell(session, "ask", question, args);
      const finish = (value: unknown) => {
        clearTimeout(timer);
        this._questions.delete(number);
        done(value as never);
      };
      const timer = setTimeout(() => finish(fallback), limitMs);
      this._questions.set(number, {
        done: finish,
        fail: (error) => {
          // Errors of a handler that a web page has called are returned to that web page. All other requests use their
          // fallback.
          if (question === "webView.handler") finish(Promise.reject(error));
          else {
            log(`${question}: ${errorText(error)}`, "host");
            finish(fallback);
          }
        },
      });
    });
  }

  /** Handles a new socket from a signed-in browser. */
  accept(socket: WebSocket, browser: SignedInBrowser) {
    let session: Session | undefined;
    // Closes sockets that don't say within some seconds which client they belong to.
    const patience = setTimeout(() => socket.terminate(), patienceMs);
    socket.on("message", (data) => {
      let frame: ToHost;
      try {
        frame = unpack(data as Uint8Array) as ToHost;
      } catch {
        socket.terminate();
        return;
      }
      if (session) {
        // Ignores messages from clients that are no longer active and from replaced sockets.
        const counts = session === this._active || session === this._leaving;
        if (counts && session.socket === socket) this._receive(session, frame);
        return;
      }
      clearTimeout(patience);
      session = Array.isArray(frame) && frame[0] === "hello" ? this._enter(frame[1], socket, browser) : undefined;
      if (!session) socket.close();
    });
    socket.on("close", (code) => {
      clearTimeout(patience);
      if (session?.socket !== socket) return;
      session.socket = undefined;
      session.isClosed ||= code === goingAway;
    });
    socket.on("error", () => socket.terminate());
  }

  /**
   * Ends the active session, as all browsers are signed out. A browser that signs in again has to reload the client.
   */
  signOut() {
    this._active = undefined;
    this._leaving = undefined;
  }

  end() {
    clearInterval(this._beat);
    this._active?.socket?.close();
  }

  private _beatNow() {
    const session = this._active;
    if (!session?.socket) return;
    if (Date.now() - Math.max(session.heardAt, session.busyUntil) > silenceMs) session.socket.terminate();
    else this._send(session, ["beat"]);
  }

  private _send(session: Session, frame: ToPage | Uint8Array) {
    if (session.socket?.readyState !== 1) return;
    const bytes = frame instanceof Uint8Array ? frame : pack(frame);
    if (bytes.length > largeBytes) {
      session.socket.send(pack(["beat", bytes.length]));
      this._allow(session, bytes.length);
    }
    session.socket.send(bytes);
  }

  private _allow(session: Session, bytes: number) {
    session.busyUntil = Math.max(session.busyUntil, Date.now()) + onItsWayMs(bytes);
  }

  private _tell(session: Session, is: Told[0], topic: string, value: unknown): number {
    const { told } = session;
    const number = session.toldCount + 1;
    // Encodes the message only once. A value that is nested too deep to be sent fails here instead of at each
    // reconnect.
    const bytes = pack([is, number, topic, value] as Told);
    session.toldCount = number;
    told.set(number, bytes);
    if (isConsole(topic, value)) session.lines.add(number);
    if (told.size > mostTold) makeRoom(session);
    this._send(session, bytes);
    return number;
  }

  private _enter(hello: Hello, socket: WebSocket, browser: SignedInBrowser): Session | undefined {
    const old = this._active;
    const resumed = old?.page === hello.page;
    const isTaken = old && !resumed && old.tab !== hello.tab && !old.isClosed;
    if (isTaken && !hello.takeOver && (!hello.opened || isInUse(old))) {
      socket.send(pack(["elsewhere"]));
      return undefined;
    }
    const before = old?.socket;
    let session: Session;
    if (resumed) {
      session = old;
      session.socket = socket;
      session.isClosed = false;
      before?.terminate();
    } else {
      this._leaving = hello.begins && old?.tab === hello.tab ? old : undefined;
      session = {
        page: hello.page,
        tab: hello.tab,
        browser,
        socket,
        heardAt: 0,
        busyUntil: 0,
        usedAt: Number.POSITIVE_INFINITY,
        isClosed: false,
        // Preparations may restore a backup. They only run for a newly loaded client: one that survived the host's
        // restart would overwrite the restored settings.
        ready: hello.begins ? this._prepare() : Promise.resolve(),
        results: new Map(),
        told: new Map(),
        toldCount: 0,
        lines: new Set(),
        lost: 0,
      };
      this._active = session;
      if (before) {
        before.send(pack(["elsewhere"]));
        before.close();
      }
      for (const question of [...this._questions.values()]) {
        question.fail(new PlatformError("gone", "The page that was asked is gone"));
      }
      this._options.onPage?.(hello.page);
    }
    session.heardAt = Date.now();
    session.busyUntil = 0;
    const wanted = new Set(hello.waiting);
    for (const number of session.results.keys()) if (!wanted.has(number)) session.results.delete(number);
    if (typeof hello.timeZone === "string") this._options.onTimeZone(hello.timeZone);
    const { config } = this._options;
    const missed = session.lost > hello.seen;
    this._send(session, [
      "welcome",
      {
        run: this.run,
        resumed,
        missed,
        now: Date.now(),
        clockOffset: clock.offset,
        told: session.toldCount,
        config: config.client,
      },
    ]);
    this._confirm(session, hello.seen);
    for (const bytes of session.told.values()) this._send(session, bytes);
    return session;
  }

  private async _prepare() {
    await this._hearOut();
    try {
      await this._options.beforePage?.();
    } catch (error) {
      log(`before the page: ${errorText(error)}`, "host");
    }
  }

  private async _hearOut() {
    const leaving = this._leaving;
    const { socket } = leaving ?? {};
    if (socket) await Promise.race([new Promise((done) => socket.once("close", done)), pause(lastWordsMs)]);
    if (leaving === this._leaving) this._leaving = undefined;
  }

  private _confirm({ told, lines }: Session, seen: number) {
    for (const number of told.keys()) if (number <= seen) told.delete(number);
    for (const number of lines) if (number <= seen) lines.delete(number);
  }

  private _receive(session: Session, frame: ToHost) {
    session.heardAt = Date.now();
    switch (frame[0]) {
      case "call": {
        const [, number, service, method, args] = frame;
        let result = session.results.get(number);
        if (!result) {
          result = session.ready.then(() => this._do(number, service, method, args));
          session.results.set(number, result);
        }
        void result.then((reply) => this._send(session, reply));
        return;
      }
      case "got":
        for (const number of frame.slice(1) as number[]) session.results.delete(number);
        // No results are pending any more, so silence means a broken connection again.
        if (session.results.size === 0) session.busyUntil = 0;
        return;
      case "alive":
        this._confirm(session, frame[1]);
        // Clients of an older build don't report when they were used. They always count as in use.
        if (frame[2] !== undefined) session.usedAt = frame[2] === null ? 0 : Date.now() - frame[2];
        return;
      case "ping":
        if (frame[1]) this._allow(session, frame[1]);
        this._send(session, ["beat"]);
    }
  }

  private async _do(number: number, service: string, method: string, args: unknown[]): Promise<Uint8Array> {
    try {
      if (service === answers) return pack(["reply", number, true, this._answered(args)]);
      const target = Object.hasOwn(this._options.services, service)
        ? (this._options.services as unknown as Record<string, object>)[service]
        : undefined;
      const work = target && methodOf(target, method);
      if (!work || !Array.isArray(args)) throw new PlatformError("unsupported", "There is no such call");
      return pack(["reply", number, true, redactResult(service, await work.apply(target, args))]);
    } catch (error) {
      return pack(["reply", number, false, redactError(error)]);
    }
  }

  private _answered([number, ok, value]: unknown[]) {
    const question = this._questions.get(number as number);
    if (ok) question?.done(value);
    else question?.fail(fromSent(value as SentError));
  }
}

const isInUse = ({ socket, usedAt }: Session) => socket !== undefined && Date.now() - usedAt < inUseMs;

const isConsole = (topic: string, value: unknown) =>
  topic === "webView" && (value as PlatformEvents["webView"]).is === "console";

/** Drops the oldest unconfirmed message, preferably a console line. Only other lost messages make the client reload. */
function makeRoom(session: Session) {
  const { told, lines } = session;
  const [line] = lines;
  const [oldest = 0] = told.keys();
  if (line === undefined) session.lost = oldest;
  else lines.delete(line);
  told.delete(line ?? oldest);
}

/** Returns the service's method with this name. Private members and those inherited from Object can't be called. */
function methodOf(target: object, name: string): ((...args: unknown[]) => unknown) | undefined {
  if (typeof name !== "string" || name.startsWith("_") || name === "constructor") return undefined;
  for (let at: object | null = target; at && at !== Object.prototype; at = Object.getPrototypeOf(at)) {
    if (!Object.hasOwn(at, name)) continue;
    const found = Object.getOwnPropertyDescriptor(at, name)?.value;
    return typeof found === "function" ? found : undefined;
  }
  return undefined;
}
