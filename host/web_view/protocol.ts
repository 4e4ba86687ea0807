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
const maxMessageBytes = 16 * 1024 * 1024;
/** Number of bytes kept of a skipped message, to find out its type. */
const skippedHeadBytes = 400;

/** Splits a stream of bytes into messages, each of which ends with a zero byte. */
export class MessageReader {
  private readonly _onMessage: (text: string) => void;
  private readonly _onSkipped: (head: string) => void;
  private readonly _maxBytes: number;
  private _parts: Buffer[] = [];
  private _size = 0;

  constructor(onMessage: (text: string) => void, onSkipped: (head: string) => void, most = maxMessageBytes) {
    this._onMessage = onMessage;
    this._onSkipped = onSkipped;
    this._maxBytes = most;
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
    if (this._size <= this._maxBytes) this._parts.push(part);
    else if (this._parts.length > 1 || this._parts[0]?.length !== skippedHeadBytes) {
      this._parts = [Buffer.from(Buffer.concat([...this._parts, part]).subarray(0, skippedHeadBytes))];
    }
  }

  private _finish() {
    const parts = this._parts;
    const isWhole = this._size <= this._maxBytes;
    this._parts = [];
    this._size = 0;
    const text = (parts.length === 1 ? parts[0]! : Buffer.concat(parts)).toString("utf8");
    if (isWhole) this._onMessage(text);
    else this._onSkipped(text);
  }
}

interface PendingCall {
  sessionId: string;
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
  private readonly _connection: ProtocolConnection;
  private readonly _listeners = new Map<string, ((event: never) => unknown)[]>();

  constructor(line: ProtocolConnection, id: string) {
    this._connection = line;
    this.id = id;
  }

  send<M extends keyof Commands>(method: M, params?: Params<M>): Promise<Result<M>> {
    return this._connection.send(this.id, method, params);
  }

  /** Sends a command whose response doesn't matter, such as the movement of a finger. */
  post<M extends keyof Commands>(method: M, params?: Params<M>) {
    this.send(method, params).catch(() => undefined);
  }

  /** Returns the session for a frame that runs in a process of its own. */
  getFrameSession(id: string): Session {
    return this._connection.getSession(id);
  }
  end() {
    this._connection.endSession(this.id);
  }

  /** Adds a listener. Returns a function that removes it. */
  on<E extends keyof Events>(event: E, listener: (event: EventOf<E>) => unknown): () => void {
    const others = () => (this._listeners.get(event) ?? []).filter((one) => one !== listener);
    this._listeners.set(event, [...others(), listener]);
    return () => void this._listeners.set(event, others());
  }

  /** Rejects all open calls, as Chromium never answers them after a page has crashed. */
  rejectCalls(error: PlatformError) {
    this._connection.rejectCalls(this.id, error);
  }

  emit(event: string, params: unknown) {
    for (const listener of this._listeners.get(event) ?? []) unawaited(async () => listener(params as never), event);
  }
}

/** The connection to Chromium through a pipe. When the pipe closes, all open calls fail. */
export class ProtocolConnection {
  /** Session for commands that concern the browser as a whole. */
  readonly browser: Session;
  private readonly _output: Writable;
  private readonly _sessions = new Map<string, Session>();
  private readonly _pendingCalls = new Map<number, PendingCall>();
  private _lastCallId = 0;
  private _isOpen = true;
  private _onEnd: (() => void) | undefined;

  constructor(out: Writable, input: Readable) {
    this._output = out;
    this.browser = this.getSession("");
    const reader = new MessageReader(
      (text) => this._onMessage(JSON.parse(text) as Message),
      (head) => this._onSkippedMessage(head),
    );
    const end = () => {
      if (!this._isOpen) return;
      this._isOpen = false;
      for (const call of this._pendingCalls.values()) call.fail(new PlatformError("disposed", "The browser ended"));
      this._pendingCalls.clear();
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

  getSession(id: string): Session {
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
      const id = ++this._lastCallId;
      this._pendingCalls.set(id, { sessionId: session, done, fail });
      this._output.write(`${JSON.stringify({ id, method, params, sessionId: session || undefined })}\0`);
    });
  }

  rejectCalls(session: string, error: PlatformError) {
    for (const [id, call] of this._pendingCalls) {
      if (call.sessionId !== session) continue;
      this._pendingCalls.delete(id);
      call.fail(error);
    }
  }

  close() {
    this._output.end();
  }

  private _onMessage({ id, sessionId, method, params, result, error }: Message) {
    if (id === undefined) {
      if (method) this._sessions.get(sessionId ?? "")?.emit(method, params);
      return;
    }
    const call = this._pendingCalls.get(id);
    this._pendingCalls.delete(id);
    if (error) call?.fail(new PlatformError("other", removeUrls(error.message), error.code));
    else call?.done(result as never);
  }

  private _onSkippedMessage(head: string) {
    const id = Number(/^{"id":(\d+)/.exec(head)?.[1]);
    const call = this._pendingCalls.get(id);
    this._pendingCalls.delete(id);
    call?.fail(new PlatformError("other", "The response is too large"));
    log(`Skipped ${/"method":"([\w.]+)"/.exec(head)?.[1] ?? "a response"}: too large`, "browser");
  }
}

const removeUrls = (text: string) => text.replace(/\b\w+:\/\/\S+/g, "…");
