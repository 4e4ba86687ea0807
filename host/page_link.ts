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
import type { HostConfig } from "./config.ts";
import type { Browser } from "./context.ts";
import { answerForPage, errorForPage } from "./refusals.ts";

/** One load of the page. It outlives its sockets, and has the lease as long as it is the active one. */
interface Session {
  page: string;
  tab: string;
  browser: Browser;
  socket: WebSocket | undefined;
  /** When the page last said anything. */
  heardAt: number;
  /** Until then a large message may be on its way, in whichever direction, and the page can say nothing. */
  busyUntil: number;
  /** When the player last did something on it: never while it isn't in front, for ever until it tells. */
  usedAt: number;
  /** It was closed, or is just loading again. */
  isClosed: boolean;
  /** Its calls wait for that. */
  ready: Promise<unknown>;
  /** What each numbered call came to, until the page confirms that it knows. */
  results: Map<number, Promise<Uint8Array>>;
  /** What it was told and hasn't confirmed yet, by number. */
  told: Map<number, Uint8Array>;
  toldCount: number;
  /** Those of them that are lines of a console. */
  lines: Set<number>;
  /** The last one that there was no room for, lines aside. */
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
  /** Another page has the app from now on. */
  onPage?(page: string): void;
  /** What has to be done before a page that is new gets its first answer. */
  beforePage?(): Promise<unknown>;
}

/** A page that is away must not fill the memory. When it comes back after more than this, it has to load anew. */
const mostTold = 1000;
const patienceMs = 5000;
/** So long a page that loads again waits for what it said last before. A line that died unseen never ends. */
const lastWordsMs = 2000;
/** A page that was used more recently isn't left without asking. */
const inUseMs = 60_000;
/** What browsers close a socket with when its page ends. */
const goingAway = 1001;

/**
 * The host's end of the line. One page has the app at a time: the one that the player opened or came back to last. Where
 * they may still need the other one, they are asked. A call is done once, however often a page with a bad connection
 * repeats it, and what the host tells arrives once.
 */
export class HostPageLink {
  readonly run = randomUUID();
  private readonly _options: PageLinkOptions;
  private _active: Session | undefined;
  /** The same tab as it was before it loaded again. What the player did there last may still be on its way. */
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

  /** Where the connected page is open. */
  get browser() {
    return this.isOpen ? this._active?.browser : undefined;
  }

  /** The page that has the app now. */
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
          // A handler that a page script calls must hear why it failed; every other question has its default answer.
          if (question === "webView.handler") finish(Promise.reject(error));
          else {
            log(`${question}: ${errorText(error)}`, "host");
            finish(fallback);
          }
        },
      });
    });
  }

  /** Takes the socket of a page that has shown its browser's token. */
  accept(socket: WebSocket, browser: Browser) {
    let session: Session | undefined;
    // Whoever doesn't say within some seconds which page they are is none of ours.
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
        // What an overtaken page or a socket that was replaced still sends counts for nothing.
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

  /** Whoever had the app is let in no more. Let in again, they come as another browser, whose page has to load anew. */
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
    // What a page says may be nested too deep to be sent: that fails here, once, and not at each reconnect.
    const bytes = pack([is, number, topic, value] as Told);
    session.toldCount = number;
    told.set(number, bytes);
    if (isConsole(topic, value)) session.lines.add(number);
    if (told.size > mostTold) makeRoom(session);
    this._send(session, bytes);
    return number;
  }

  private _enter(hello: Hello, socket: WebSocket, browser: Browser): Session | undefined {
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
        // One that lived through the host's restart would store its old settings over those of a backup. It loads anew.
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
        config: config.page,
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
        // All that was on its way has arrived: from now on silence means again that the line is dead.
        if (session.results.size === 0) session.busyUntil = 0;
        return;
      case "alive":
        this._confirm(session, frame[1]);
        // A page of an older build doesn't tell: it counts as in use.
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
      return pack(["reply", number, true, answerForPage(service, await work.apply(target, args))]);
    } catch (error) {
      return pack(["reply", number, false, errorForPage(error)]);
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

/** A script may write thousands of lines while the page is away. It needn't load anew for them. */
function makeRoom(session: Session) {
  const { told, lines } = session;
  const [line] = lines;
  const [oldest = 0] = told.keys();
  if (line === undefined) session.lost = oldest;
  else lines.delete(line);
  told.delete(line ?? oldest);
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
