import { randomUUID } from "node:crypto";
import { setTimeout as pause } from "node:timers/promises";
import type { WebSocket } from "ws";
import {
  answerServiceName,
  decodeMessage,
  deserializeError,
  encodeMessage,
  estimateTransferMs,
  type HelloMessage,
  heartbeatMs,
  type MessageToClient,
  type MessageToHost,
  maxConnectionSilenceMs,
  minAnnouncedMessageBytes,
  type NumberedMessage,
  type SerializedError,
} from "../src/platform/connection_protocol.ts";
import type { HostServices, PlatformEvents, RequestsToClient } from "../src/platform/platform.ts";
import { PlatformError } from "../src/platform/platform_error.ts";
import { clock } from "../src/utils/clock.ts";
import { errorText, log } from "../src/utils/log.ts";
import type { SignedInBrowser } from "./context.ts";
import type { HostConfig } from "./host_config.ts";
import { convertAndRedactErrorForClient, redactForClientIfErrorReply } from "./redact_secrets.ts";

/** One load of the client. A session continues when the client reconnects. */
interface ClientSession {
  clientId: string;
  tabId: string;
  signedInBrowser: SignedInBrowser;
  socket: WebSocket | undefined;
  /** When the last message from the client arrived, in epoch milliseconds. */
  lastMessageAt: number;
  /**
   * Until when a large message may occupy the connection, in epoch milliseconds. Before that, silence doesn't mean that
   * the connection is broken.
   */
  connectionBusyUntil: number;
  /**
   * When the user last used the client, in epoch milliseconds. 0: the client isn't in front. Infinite: the client
   * hasn't reported it yet, and counts as in use.
   */
  userLastActiveAt: number;
  /** Whether the browser has closed the client, which also happens at a reload. */
  hasBrowserClosedClient: boolean;
  /** Resolves when the stored data are ready to be read. The client's calls wait for that. */
  whenStoredDataReady: Promise<unknown>;
  /** Results of calls by number, kept until the client confirms them. */
  resultPromisesOfClientCalls: Map<number, Promise<Uint8Array>>;
  /** Messages to the client by number, kept until the client confirms them. */
  unconfirmedMessages: Map<number, Uint8Array>;
  lastSentMessageNumber: number;
  /** Numbers of the unconfirmed messages that are console lines. */
  unconfirmedConsoleMessageNumbers: Set<number>;
  /** Number of the last message that was dropped for lack of room, not counting console lines. */
  lastDroppedMessageNumber: number;
}

interface RequestAwaitingClientReply {
  resolve(value: unknown): void;
  rejectOrUseFallback(error: unknown): void;
}

export interface ClientConnectionsOptions {
  config: HostConfig;
  services: HostServices;
  /** Called with the time zone of the device each time a client connects. */
  onClientTimeZone(zone: string): void;
  /** Called when another client becomes active. */
  onClientActivated?(clientId: string): void;
  /** Can change stored data before a newly loaded client reads them, e.g. restore a backup. */
  importBackupIfScheduled?(): Promise<unknown>;
}

/** Maximum number of messages kept for a disconnected client. If more are missed, the client has to reload. */
const maxKeptUnconfirmedMessages = 1000;
/** Time after which a new socket is closed if it hasn't said which client it belongs to. */
const identificationTimeoutMs = 5000;
/**
 * Maximum time that a reloaded client waits for the last messages from before the reload. Some broken connections never
 * close.
 */
const maxPreReloadMessagesWaitMs = 2000;
/** Time since its last use during which a client is only replaced by another one if the user confirms. */
const inUseTimeoutMs = 60_000;
/** WebSocket close code that browsers send when a page is closed. */
const pageClosedSocketCode = 1001;

/**
 * The host's side of the connections to clients. One client is active at a time: the one that the user opened or
 * returned to last. If the other one may still be in use, the user is asked first. Each call runs once and each message
 * arrives once, even if they are sent again after a reconnect.
 */
export class ClientConnections {
  /** Identifies this run of the host. Clients recognise a restart by it. */
  readonly runId = randomUUID();
  private readonly _options: ClientConnectionsOptions;
  private _activeSession: ClientSession | undefined;
  /** The client's session before it reloaded in the same browser tab. Its last messages may still arrive. */
  private _sessionBeforeReload: ClientSession | undefined;
  private readonly _pendingRequests = new Map<number, RequestAwaitingClientReply>();
  private readonly _heartbeatTimer: NodeJS.Timeout;

  constructor(options: ClientConnectionsOptions) {
    this._options = options;
    this._heartbeatTimer = setInterval(() => this._sendHeartbeatOrDisconnect(), heartbeatMs);
    this._heartbeatTimer.unref();
  }

  get isActiveClientConnected() {
    return this._activeSession?.socket !== undefined;
  }

  /** The browser of the active client, while connected. */
  get browserOfConnectedClient() {
    return this.isActiveClientConnected ? this._activeSession?.signedInBrowser : undefined;
  }

  isActiveClient(clientId: string) {
    return this._activeSession?.clientId === clientId;
  }

  emitToActiveClient(topic: string, event: unknown) {
    if (this._activeSession) this._sendNumberedMessage(this._activeSession, "event", topic, event);
  }

  requestFromClient<Q extends keyof RequestsToClient>(
    requestName: Q,
    args: unknown[],
    timeoutMs: number,
    fallbackResponse: unknown,
  ) {
    return new Promise<never>((done) => {
      const session = this._activeSession;
      if (!session?.socket) return done(fallbackResponse as never);
      const messageNumber = this._sendNumberedMessage(session, "ask", requestName, args);
      const resolveRequest = (value: unknown) => {
        clearTimeout(timer);
        this._pendingRequests.delete(messageNumber);
        done(value as never);
      };
      const timer = setTimeout(() => resolveRequest(fallbackResponse), timeoutMs);
      this._pendingRequests.set(messageNumber, {
        resolve: resolveRequest,
        rejectOrUseFallback: (error) => {
          // A web page that has called a handler gets the handler's error. All other requests return their fallback.
          if (requestName === "webView.handler") resolveRequest(Promise.reject(error));
          else {
            log(`${requestName}: ${errorText(error)}`, "host");
            resolveRequest(fallbackResponse);
          }
        },
      });
    });
  }

  /** Handles a new socket from a signed-in browser. */
  acceptSocket(socket: WebSocket, browser: SignedInBrowser) {
    let session: ClientSession | undefined;
    // Closes sockets that don't say within some seconds which client they belong to.
    const identificationTimer = setTimeout(() => socket.terminate(), identificationTimeoutMs);
    socket.on("message", (data) => {
      let message: MessageToHost;
      try {
        message = decodeMessage(data as Uint8Array) as MessageToHost;
      } catch {
        socket.terminate();
        return;
      }
      if (session) {
        // Ignores messages from clients that are no longer active and from replaced sockets.
        const isCurrent = session === this._activeSession || session === this._sessionBeforeReload;
        if (isCurrent && session.socket === socket) this._handleMessage(session, message);
        return;
      }
      clearTimeout(identificationTimer);
      session =
        Array.isArray(message) && message[0] === "hello"
          ? this._startOrResumeSession(message[1], socket, browser)
          : undefined;
      if (!session) socket.close();
    });
    socket.on("close", (code) => {
      clearTimeout(identificationTimer);
      if (session?.socket !== socket) return;
      session.socket = undefined;
      session.hasBrowserClosedClient ||= code === pageClosedSocketCode;
    });
    socket.on("error", () => socket.terminate());
  }

  /**
   * Ends the active session, as all browsers are signed out. A browser that signs in again has to reload the client.
   */
  forgetAllSessions() {
    this._activeSession = undefined;
    this._sessionBeforeReload = undefined;
  }

  close() {
    clearInterval(this._heartbeatTimer);
    this._activeSession?.socket?.close();
  }

  /** Closes the connection if the client has been silent for too long. */
  private _sendHeartbeatOrDisconnect() {
    const session = this._activeSession;
    if (!session?.socket) return;
    if (Date.now() - Math.max(session.lastMessageAt, session.connectionBusyUntil) > maxConnectionSilenceMs)
      session.socket.terminate();
    else this._sendMessage(session, ["beat"]);
  }

  private _sendMessage(session: ClientSession, message: MessageToClient | Uint8Array) {
    if (session.socket?.readyState !== 1) return;
    const bytes = message instanceof Uint8Array ? message : encodeMessage(message);
    if (bytes.length > minAnnouncedMessageBytes) {
      session.socket.send(encodeMessage(["beat", bytes.length]));
      this._extendConnectionBusyTime(session, bytes.length);
    }
    session.socket.send(bytes);
  }

  private _extendConnectionBusyTime(session: ClientSession, bytes: number) {
    session.connectionBusyUntil = Math.max(session.connectionBusyUntil, Date.now()) + estimateTransferMs(bytes);
  }

  private _sendNumberedMessage(
    session: ClientSession,
    messageType: NumberedMessage[0],
    topic: string,
    value: unknown,
  ): number {
    const { unconfirmedMessages } = session;
    const messageNumber = session.lastSentMessageNumber + 1;
    // Encodes the message only once. A value that is nested too deep to be sent fails here instead of at each
    // reconnect.
    const bytes = encodeMessage([messageType, messageNumber, topic, value] as NumberedMessage);
    session.lastSentMessageNumber = messageNumber;
    unconfirmedMessages.set(messageNumber, bytes);
    if (isWebPageConsoleLine(topic, value)) session.unconfirmedConsoleMessageNumbers.add(messageNumber);
    if (unconfirmedMessages.size > maxKeptUnconfirmedMessages) dropLeastNeededMessage(session);
    this._sendMessage(session, bytes);
    return messageNumber;
  }

  /** Returns the client's session. Undefined: the app is in use elsewhere, and the client may not take over. */
  private _startOrResumeSession(
    hello: HelloMessage,
    socket: WebSocket,
    browser: SignedInBrowser,
  ): ClientSession | undefined {
    const activeSession = this._activeSession;
    const isResumed = activeSession?.clientId === hello.page;
    const isOtherClientActive =
      activeSession && !isResumed && activeSession.tabId !== hello.tab && !activeSession.hasBrowserClosedClient;
    if (isOtherClientActive && !hello.takeOver && (!hello.opened || isConnectedAndRecentlyUsed(activeSession))) {
      socket.send(encodeMessage(["elsewhere"]));
      return undefined;
    }
    const previousSocket = activeSession?.socket;
    let session: ClientSession;
    if (isResumed) {
      session = activeSession;
      session.socket = socket;
      session.hasBrowserClosedClient = false;
      previousSocket?.terminate();
    } else {
      this._sessionBeforeReload = hello.isNewlyLoaded && activeSession?.tabId === hello.tab ? activeSession : undefined;
      session = {
        clientId: hello.page,
        tabId: hello.tab,
        signedInBrowser: browser,
        socket,
        lastMessageAt: 0,
        connectionBusyUntil: 0,
        userLastActiveAt: Number.POSITIVE_INFINITY,
        hasBrowserClosedClient: false,
        // Prepares only a newly loaded client, as this may restore a backup. A client that survived the host's restart
        // would overwrite the restored settings.
        whenStoredDataReady: hello.isNewlyLoaded ? this._importBackupAfterPreReloadMessages() : Promise.resolve(),
        resultPromisesOfClientCalls: new Map(),
        unconfirmedMessages: new Map(),
        lastSentMessageNumber: 0,
        unconfirmedConsoleMessageNumbers: new Set(),
        lastDroppedMessageNumber: 0,
      };
      this._activeSession = session;
      if (previousSocket) {
        previousSocket.send(encodeMessage(["elsewhere"]));
        previousSocket.close();
      }
      for (const request of [...this._pendingRequests.values()]) {
        request.rejectOrUseFallback(new PlatformError("gone", "The client has closed before it answered"));
      }
      this._options.onClientActivated?.(hello.page);
    }
    session.lastMessageAt = Date.now();
    session.connectionBusyUntil = 0;
    const neededResults = new Set(hello.waiting);
    for (const number of session.resultPromisesOfClientCalls.keys())
      if (!neededResults.has(number)) session.resultPromisesOfClientCalls.delete(number);
    if (typeof hello.timeZone === "string") this._options.onClientTimeZone(hello.timeZone);
    const { config } = this._options;
    const hasMissedMessages = session.lastDroppedMessageNumber > hello.seen;
    this._sendMessage(session, [
      "welcome",
      {
        run: this.runId,
        resumed: isResumed,
        hasMissedMessages,
        now: Date.now(),
        clockOffset: clock.offsetMs,
        lastSentMessageNumber: session.lastSentMessageNumber,
        config: config.client,
      },
    ]);
    this._forgetConfirmedMessages(session, hello.seen);
    for (const bytes of session.unconfirmedMessages.values()) this._sendMessage(session, bytes);
    return session;
  }

  private async _importBackupAfterPreReloadMessages() {
    await this._waitForPreReloadMessages();
    try {
      await this._options.importBackupIfScheduled?.();
    } catch (error) {
      log(`preparing the client: ${errorText(error)}`, "host");
    }
  }

  private async _waitForPreReloadMessages() {
    const previousSession = this._sessionBeforeReload;
    const { socket } = previousSession ?? {};
    if (socket)
      await Promise.race([new Promise((done) => socket.once("close", done)), pause(maxPreReloadMessagesWaitMs)]);
    if (previousSession === this._sessionBeforeReload) this._sessionBeforeReload = undefined;
  }

  private _forgetConfirmedMessages(
    { unconfirmedMessages, unconfirmedConsoleMessageNumbers }: ClientSession,
    lastSeenNumber: number,
  ) {
    for (const number of unconfirmedMessages.keys()) if (number <= lastSeenNumber) unconfirmedMessages.delete(number);
    for (const number of unconfirmedConsoleMessageNumbers)
      if (number <= lastSeenNumber) unconfirmedConsoleMessageNumbers.delete(number);
  }

  private _handleMessage(session: ClientSession, message: MessageToHost) {
    session.lastMessageAt = Date.now();
    switch (message[0]) {
      case "call": {
        const [, callNumber, service, method, args] = message;
        let pendingResult = session.resultPromisesOfClientCalls.get(callNumber);
        if (!pendingResult) {
          pendingResult = session.whenStoredDataReady.then(() =>
            this._runCallAndEncodeReply(callNumber, service, method, args),
          );
          session.resultPromisesOfClientCalls.set(callNumber, pendingResult);
        }
        void pendingResult.then((reply) => this._sendMessage(session, reply));
        return;
      }
      case "got":
        for (const number of message.slice(1) as number[]) session.resultPromisesOfClientCalls.delete(number);
        // Without pending results, silence means a broken connection again.
        if (session.resultPromisesOfClientCalls.size === 0) session.connectionBusyUntil = 0;
        return;
      case "alive":
        this._forgetConfirmedMessages(session, message[1]);
        // Clients of an older build don't report when they were last used, and always count as in use.
        if (message[2] !== undefined) session.userLastActiveAt = message[2] === null ? 0 : Date.now() - message[2];
        return;
      case "ping":
        if (message[1]) this._extendConnectionBusyTime(session, message[1]);
        this._sendMessage(session, ["beat"]);
        return;
      case "timeChanged":
        if (typeof message[1] === "string") this._options.onClientTimeZone(message[1]);
        this._sendNumberedMessage(session, "event", "clock", { offset: clock.offsetMs, now: Date.now() });
    }
  }

  private async _runCallAndEncodeReply(
    number: number,
    service: string,
    method: string,
    args: unknown[],
  ): Promise<Uint8Array> {
    try {
      if (service === answerServiceName) return encodeMessage(["reply", number, true, this._settleRequest(args)]);
      const targetService = Object.hasOwn(this._options.services, service)
        ? (this._options.services as unknown as Record<string, object>)[service]
        : undefined;
      const serviceMethod = targetService && findServiceMethod(targetService, method);
      if (!serviceMethod || !Array.isArray(args)) throw new PlatformError("unsupported", "There is no such call");
      return encodeMessage([
        "reply",
        number,
        true,
        redactForClientIfErrorReply(service, await serviceMethod.apply(targetService, args)),
      ]);
    } catch (error) {
      return encodeMessage(["reply", number, false, convertAndRedactErrorForClient(error)]);
    }
  }

  private _settleRequest([number, ok, value]: unknown[]) {
    const request = this._pendingRequests.get(number as number);
    if (ok) request?.resolve(value);
    else request?.rejectOrUseFallback(deserializeError(value as SerializedError));
  }
}

const isConnectedAndRecentlyUsed = ({ socket, userLastActiveAt }: ClientSession) =>
  socket !== undefined && Date.now() - userLastActiveAt < inUseTimeoutMs;

const isWebPageConsoleLine = (topic: string, value: unknown) =>
  topic === "webView" && (value as PlatformEvents["webView"]).is === "console";

/** Drops the oldest unconfirmed message, preferably a console line. Only other lost messages make the client reload. */
function dropLeastNeededMessage(session: ClientSession) {
  const { unconfirmedMessages, unconfirmedConsoleMessageNumbers } = session;
  const [consoleNumber] = unconfirmedConsoleMessageNumbers;
  const [oldestNumber = 0] = unconfirmedMessages.keys();
  if (consoleNumber === undefined) session.lastDroppedMessageNumber = oldestNumber;
  else unconfirmedConsoleMessageNumbers.delete(consoleNumber);
  unconfirmedMessages.delete(consoleNumber ?? oldestNumber);
}

/** Returns the service's method with this name. Private members and those inherited from Object can't be called. */
function findServiceMethod(target: object, name: string): ((...args: unknown[]) => unknown) | undefined {
  if (typeof name !== "string" || name.startsWith("_") || name === "constructor") return undefined;
  for (let owner: object | null = target; owner && owner !== Object.prototype; owner = Object.getPrototypeOf(owner)) {
    if (!Object.hasOwn(owner, name)) continue;
    const method = Object.getOwnPropertyDescriptor(owner, name)?.value;
    return typeof method === "function" ? method : undefined;
  }
  return undefined;
}
