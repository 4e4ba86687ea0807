import type { Readable, Writable } from "node:stream";
import type { ProtocolMapping } from "devtools-protocol/types/protocol-mapping.d.ts";
import { PlatformError } from "../../src/platform/platform_error.ts";
import { log } from "../../src/utils/log.ts";
import { unawaited } from "../../src/utils/unawaited.ts";

type ProtocolCommands = ProtocolMapping.Commands;
type ProtocolEvents = ProtocolMapping.Events;
export type CommandParams<M extends keyof ProtocolCommands> = ProtocolCommands[M]["paramsType"][0];
export type CommandResult<M extends keyof ProtocolCommands> = ProtocolCommands[M]["returnType"];
export type EventParams<E extends keyof ProtocolEvents> = ProtocolEvents[E][0];

/** Maximum size of a message. Larger ones are skipped, as a web page may log any amount of text. */
const maxMessageBytes = 16 * 1024 * 1024;
/** Number of bytes kept of a skipped message, to find out which command or event it belongs to. */
const maxSkippedMessagePreviewBytes = 400;

/** Splits a stream of bytes into messages, each of which ends with a zero byte. */
export class MessageReader {
  private readonly _onCompleteMessage: (text: string) => void;
  private readonly _onTooLargeMessage: (head: string) => void;
  private readonly _maxBytes: number;
  private _messageParts: Buffer[] = [];
  private _messageSizeSoFar = 0;

  constructor(
    onCompleteMessage: (text: string) => void,
    onSkipped: (head: string) => void,
    maxBytes = maxMessageBytes,
  ) {
    this._onCompleteMessage = onCompleteMessage;
    this._onTooLargeMessage = onSkipped;
    this._maxBytes = maxBytes;
  }

  processBytes(bytes: Buffer) {
    let start = 0;
    for (let end = bytes.indexOf(0); end !== -1; end = bytes.indexOf(0, start)) {
      this._addPart(bytes.subarray(start, end));
      start = end + 1;
      this._finishMessage();
    }
    if (start < bytes.length) this._addPart(bytes.subarray(start));
  }

  private _addPart(part: Buffer) {
    this._messageSizeSoFar += part.length;
    if (this._messageSizeSoFar <= this._maxBytes) this._messageParts.push(part);
    else if (this._messageParts.length > 1 || this._messageParts[0]?.length !== maxSkippedMessagePreviewBytes) {
      this._messageParts = [
        Buffer.from(Buffer.concat([...this._messageParts, part]).subarray(0, maxSkippedMessagePreviewBytes)),
      ];
    }
  }

  private _finishMessage() {
    const parts = this._messageParts;
    const isWithinLimit = this._messageSizeSoFar <= this._maxBytes;
    this._messageParts = [];
    this._messageSizeSoFar = 0;
    const text = (parts.length === 1 ? parts[0]! : Buffer.concat(parts)).toString("utf8");
    if (isWithinLimit) this._onCompleteMessage(text);
    else this._onTooLargeMessage(text);
  }
}

/** A command that the engine hasn't answered yet. */
interface PendingCall {
  sessionId: string;
  resolve(result: never): void;
  reject(error: PlatformError): void;
}

interface ProtocolMessage {
  id?: number;
  sessionId?: string;
  method?: string;
  params?: unknown;
  result?: unknown;
  error?: { message: string; code: number };
}

/** One session of the browser's debugging protocol: with the browser as a whole, or with one page or frame. */
export class ProtocolSession {
  /** Empty for the session with the browser as a whole. */
  readonly id: string;
  private readonly _connection: ProtocolConnection;
  private readonly _listeners = new Map<string, ((event: never) => unknown)[]>();

  constructor(connection: ProtocolConnection, id: string) {
    this._connection = connection;
    this.id = id;
  }

  /** Sends a command and returns its result. Rejects with a PlatformError if the command fails or the session ends. */
  send<M extends keyof ProtocolCommands>(method: M, params?: CommandParams<M>): Promise<CommandResult<M>> {
    return this._connection.send(this.id, method, params);
  }

  /** Sends a command whose response doesn't matter, such as the movement of a finger. */
  post<M extends keyof ProtocolCommands>(method: M, params?: CommandParams<M>) {
    this.send(method, params).catch(() => undefined);
  }

  /** Returns the session for a frame that runs in a process of its own. */
  getOrCreateFrameSession(id: string): ProtocolSession {
    return this._connection.getOrCreateSession(id);
  }
  /** Forgets the session, whose page or frame is gone, and rejects its open calls. */
  end() {
    this._connection.endSession(this.id);
  }

  /** Adds a listener. Returns a function that removes it. */
  on<E extends keyof ProtocolEvents>(event: E, listener: (event: EventParams<E>) => unknown): () => void {
    const getOtherListeners = () => (this._listeners.get(event) ?? []).filter((one) => one !== listener);
    this._listeners.set(event, [...getOtherListeners(), listener]);
    return () => void this._listeners.set(event, getOtherListeners());
  }

  /** Rejects all open calls, as Chromium never answers them after a page has crashed. */
  rejectPendingCalls(error: PlatformError) {
    this._connection.rejectPendingCallsOfSession(this.id, error);
  }

  /** Calls the listeners for an event that the engine has sent. */
  emit(event: string, params: unknown) {
    for (const listener of this._listeners.get(event) ?? []) unawaited(async () => listener(params as never), event);
  }
}

/** The connection to Chromium through a pipe. When the pipe closes, all open calls fail. */
export class ProtocolConnection {
  /** Session for commands that concern the browser as a whole. */
  readonly browserSession: ProtocolSession;
  private readonly _output: Writable;
  private readonly _sessions = new Map<string, ProtocolSession>();
  private readonly _pendingCalls = new Map<number, PendingCall>();
  private _lastCallId = 0;
  private _isOpen = true;
  private _connectionEndListener: (() => void) | undefined;

  constructor(out: Writable, input: Readable) {
    this._output = out;
    this.browserSession = this.getOrCreateSession("");
    const messageReader = new MessageReader(
      (text) => this._onMessage(JSON.parse(text) as ProtocolMessage),
      (head) => this._onSkippedMessage(head),
    );
    const onClosed = () => {
      if (!this._isOpen) return;
      this._isOpen = false;
      for (const call of this._pendingCalls.values()) call.reject(new PlatformError("disposed", "The browser ended"));
      this._pendingCalls.clear();
      this._connectionEndListener?.();
    };
    input.on("data", (bytes: Buffer) => messageReader.processBytes(bytes));
    input.on("close", onClosed);
    input.on("error", onClosed);
    out.on("error", onClosed);
  }

  /** Sets the function that is called once when the connection to Chromium has ended. */
  setEndListener(listener: () => void) {
    this._connectionEndListener = listener;
    if (!this._isOpen) listener();
  }

  getOrCreateSession(id: string): ProtocolSession {
    let session = this._sessions.get(id);
    if (!session) {
      session = new ProtocolSession(this, id);
      this._sessions.set(id, session);
    }
    return session;
  }

  endSession(id: string) {
    this.rejectPendingCallsOfSession(id, new PlatformError("disposed", "The web view is gone"));
    this._sessions.delete(id);
  }

  send<M extends keyof ProtocolCommands>(
    sessionId: string,
    method: M,
    params?: CommandParams<M>,
  ): Promise<CommandResult<M>> {
    return new Promise((resolve, reject) => {
      if (!this._isOpen) {
        reject(new PlatformError("disposed", "The browser ended"));
        return;
      }
      const id = ++this._lastCallId;
      this._pendingCalls.set(id, { sessionId, resolve, reject });
      this._output.write(`${JSON.stringify({ id, method, params, sessionId: sessionId || undefined })}\0`);
    });
  }

  rejectPendingCallsOfSession(sessionId: string, error: PlatformError) {
    for (const [id, call] of this._pendingCalls) {
      if (call.sessionId !== sessionId) continue;
      this._pendingCalls.delete(id);
      call.reject(error);
    }
  }

  close() {
    this._output.end();
  }

  private _onMessage({ id, sessionId, method, params, result, error }: ProtocolMessage) {
    if (id === undefined) {
      if (method) this._sessions.get(sessionId ?? "")?.emit(method, params);
      return;
    }
    const pendingCall = this._pendingCalls.get(id);
    this._pendingCalls.delete(id);
    if (error) pendingCall?.reject(new PlatformError("other", removeUrls(error.message), error.code));
    else pendingCall?.resolve(result as never);
  }

  private _onSkippedMessage(head: string) {
    const id = Number(/^{"id":(\d+)/.exec(head)?.[1]);
    const pendingCall = this._pendingCalls.get(id);
    this._pendingCalls.delete(id);
    pendingCall?.reject(new PlatformError("other", "The response is too large"));
    log(`Skipped ${/"method":"([\w.]+)"/.exec(head)?.[1] ?? "a response"}: too large`, "browser");
  }
}

const removeUrls = (text: string) => text.replace(/\b\w+:\/\/\S+/g, "…");
