import type { Readable, Writable } from "node:stream";
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.d.ts";
import { PlatformError } from "../../src/platform/platform_error.ts";
import { log } from "../../src/utils/log.ts";
import { unawaited } from "../../src/utils/unawaited.ts";

type Commands = ProtocolMapping.Commands;
type Events = ProtocolMapping.Events;
export type Params<M extends keyof Commands> = Commands[M]["paramsType"][0];
export type Result<M extends keyof Commands> = Commands[M]["returnType"];
export type EventOf<E extends keyof Events> = Events[E][0];

/** Maximum size of a message. Larger ones are skipped, as a web page may log any amount of text. */
const mostBytes = 16 * 1024 * 1024;
/** Number of bytes kept of a skipped message, to find out its type. */
const headBytes = 400;

/** Splits a stream of bytes into messages, each of which ends with a zero byte. */
export class MessageReader {
  private readonly _onMessage: (text: string) => void;
  private readonly _onSkipped: (head: string) => void;
  private readonly _most: number;
  private _parts: Buffer[] = [];
  private _size = 0;

  constructor(onMessage: (text: string) => void, onSkipped: (head: string) => void, most = mostBytes) {
    this._onMessage = onMessage;
    this._onSkipped = onSkipped;
    this._most = most;
  }

  read(bytes: Buffer) {
    let start = 0;
    for (let end = bytes.indexOf(0); end !== -1; end = bytes.indexOf(0, start)) {
      this._add(bytes.subarray(start, end));
      start = end + 1;
      this._finish();
    }
    if (start < bytes.length) this._add(bytes.subarray(start));
  }

  private _add(part: Buffer) {
    this._size += part.length;
    if (this._size <= this._most) this._parts.push(part);
    else if (this._parts.length > 1 || this._parts[0]?.length !== headBytes) {
      this._parts = [Buffer.from(Buffer.concat([...this._parts, part]).subarray(0, headBytes))];
    }
  }

  private _finish() {
    const parts = this._parts;
    const isWhole = this._size <= this._most;
    this._parts = [];
    this._size = 0;
    const text = (parts.length === 1 ? parts[0]! : Buffer.concat(parts)).toString("utf8");
    if (isWhole) this._onMessage(text);
    else this._onSkipped(text);
  }
}

interface Call {
  session: string;
  done(result: never): void;
  fail(error: PlatformError): void;
}

interface Message {
  id?: number;
  sessionId?: string;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string; code: number };
}

/** One session of the browser's debugging protocol: with the browser as a whole, or with one page or frame. */
export class Session {
  readonly id: string;
  private readonly _line: ProtocolLine;
  private readonly _listeners = new Map<string, ((event: never) => unknown)[]>();

  constructor(line: ProtocolLine, id: string) {
    this._line = line;
    this.id = id;
  }

  send<M extends keyof Commands>(method: M, params?: Params<M>): Promise<Result<M>> {
    return this._line.send(this.id, method, params);
  }

  /** Sends a command whose response doesn't matter, such as the movement of a finger. */
  post<M extends keyof Commands>(method: M, params?: Params<M>) {
    this.send(method, params).catch(() => undefined);
  }

  /** Returns the session for a frame that runs in a process of its own. */
  inner(id: string): Session {
    return this._line.session(id);
  }
  end() {
    this._line.endSession(this.id);
  }

  /** Adds a listener. Returns a function that removes it. */
  on<E extends keyof Events>(event: E, listener: (event: EventOf<E>) => unknown): () => void {
    const others = () => (this._listeners.get(event) ?? []).filter((one) => one !== listener);
    this._listeners.set(event, [...others(), listener]);
    return () => void this._listeners.set(event, others());
  }

  /** Rejects all open calls, as Chromium never answers them after a page has crashed. */
  rejectCalls(error: PlatformError) {
    this._line.rejectCalls(this.id, error);
  }

  happened(event: string, params: unknown) {
    for (const listener of this._listeners.get(event) ?? []) unawaited(async () => listener(params as never), event);
  }
}

/** The connection to Chromium through a pipe. When the pipe closes, all open calls fail. */
export class ProtocolLine {
  /** Session for commands that concern the browser as a whole. */
  readonly browser: Session;
  private readonly _out: Writable;
  private readonly _sessions = new Map<string, Session>();
  private readonly _calls = new Map<number, Call>();
  private _count = 0;
  private _isOpen = true;
  private _onEnd: (() => void) | undefined;

  constructor(out: Writable, input: Readable) {
    this._out = out;
    this.browser = this.session("");
    const reader = new MessageReader(
      (text) => this._receive(JSON.parse(text) as Message),
      (head) => this._skipped(head),
    );
    const end = () => {
      if (!this._isOpen) return;
      this._isOpen = false;
      for (const call of this._calls.values()) call.fail(new PlatformError("disposed", "The browser ended"));
      this._calls.clear();
      this._onEnd?.();
    };
    input.on("data", (bytes: Buffer) => reader.read(bytes));
    input.on("close", end);
    input.on("error", end);
    out.on("error", end);
  }

  /** Sets the function that is called once when the connection to Chromium has ended. */
  onEnd(listener: () => void) {
    this._onEnd = listener;
    if (!this._isOpen) listener();
  }

  session(id: string): Session {
    let session = this._sessions.get(id);
    if (!session) {
      session = new Session(this, id);
      this._sessions.set(id, session);
    }
    return session;
  }

  endSession(id: string) {
    this.rejectCalls(id, new PlatformError("disposed", "The web view is gone"));
    this._sessions.delete(id);
  }

  send<M extends keyof Commands>(session: string, method: M, params?: Params<M>): Promise<Result<M>> {
    return new Promise((done, fail) => {
      if (!this._isOpen) {
        fail(new PlatformError("disposed", "The browser ended"));
        return;
      }
      const id = ++this._count;
      this._calls.set(id, { session, done, fail });
      this._out.write(`${JSON.stringify({ id, method, params, sessionId: session || undefined })}\0`);
    });
  }

  rejectCalls(session: string, error: PlatformError) {
    for (const [id, call] of this._calls) {
      if (call.session !== session) continue;
      this._calls.delete(id);
      call.fail(error);
    }
  }

  close() {
    this._out.end();
  }

  private _receive({ id, sessionId, method, params, result, error }: Message) {
    if (id === undefined) {
      if (method) this._sessions.get(sessionId ?? "")?.happened(method, params);
      return;
    }
    const call = this._calls.get(id);
    this._calls.delete(id);
    if (error) call?.fail(new PlatformError("other", withoutAddresses(error.message), error.code));
    else call?.done(result as never);
  }

  private _skipped(head: string) {
    const id = Number(/^{"id":(\d+)/.exec(head)?.[1]);
    const call = this._calls.get(id);
    this._calls.delete(id);
    call?.fail(new PlatformError("other", "The answer is too large"));
    log(`Passed over ${/"method":"([\w.]+)"/.exec(head)?.[1] ?? "an answer"}: too large`, "browser");
  }
}

const withoutAddresses = (text: string) => text.replace(/\b\w+:\/\/\S+/g, "…");
