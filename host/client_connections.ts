import { randomUUID } from "node:crypto";
import { setTimeout as pause } from "node:timers/promises";
import type { WebSocket } from "ws";
import {
  answerServiceName,
  type ClientStatus,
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
import { getHostServiceRules, type HostServices } from "../src/platform/host_services.ts";
import type { ShownNotification } from "../src/platform/notifications.ts";
import type { PlatformEvents, RequestsToClient } from "../src/platform/platform.ts";
import { PlatformError } from "../src/platform/platform_error.ts";
import { clock } from "../src/utils/clock.ts";
import { errorText, log } from "../src/utils/log.ts";
import type { SignedInBrowser } from "./context.ts";
import type { HostConfig } from "./host_config.ts";
import { convertAndRedactErrorForClient, redactForClientIfErrorReply } from "./redact_secrets.ts";

/** State of the calls and messages between the host and the active client. */
interface MessageState {
  /** Results of calls by number, kept until the client confirms them. */
  resultPromisesOfClientCalls: Map<number, Promise<Uint8Array>>;
  /** Messages to the client by number, kept until the client confirms them. */
  unconfirmedMessages: Map<number, Uint8Array>;
  lastSentMessageNumber: number;
  /** Numbers of the unconfirmed messages that are console lines. */
  unconfirmedConsoleMessageNumbers: Set<number>;
  /** Number of the last message that was dropped for lack of room, not counting console lines. */
  lastDroppedMessageNumber: number;
  /** Number of the last message that makes the client ring an alarm. 0: there was none. */
  lastAlarmMessageNumber: number;
}

const createMessageState = (): MessageState => ({
  resultPromisesOfClientCalls: new Map(),
  unconfirmedMessages: new Map(),
  lastSentMessageNumber: 0,
  unconfirmedConsoleMessageNumbers: new Set(),
  lastDroppedMessageNumber: 0,
  lastAlarmMessageNumber: 0,
});

/** One load of the client. A session continues when the client reconnects. */
interface ClientSession extends MessageState {
  clientId: string;
  tabId: string;
  signedInBrowser: SignedInBrowser;
  socket: WebSocket | undefined;
  status: ClientStatus;
  timeZone: string;
  /** Whether the client has never been active, so that it hasn't read any settings yet. */
  isNewlyLoaded: boolean;
  /** When the last message from the client arrived, in epoch milliseconds. */
  lastMessageAt: number;
  /**
   * Until when a large message may occupy the connection, in epoch milliseconds. Before that, silence doesn't mean that
   * the connection is broken.
   */
  connectionBusyUntil: number;
  /** Whether the browser has closed the client, which also happens at a reload. */
  hasBrowserClosedClient: boolean;
  /** See `WelcomeMessage`. */
  activationNumber: number;
  wasChosenLast: boolean;
  /** Resolves when the stored data are ready to be read. The client's calls wait for that. */
  whenStoredDataReady: Promise<unknown>;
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
/** Number of heartbeats for which nobody has looked at the active client before another one may replace it. */
const unattendedHeartbeatsUntilReplaced = 2;
/** WebSocket close code that browsers send when a page is closed. */
const pageClosedSocketCode = 1001;

/**
 * The host's side of the connections to clients. Only the active client can call services, and all others wait. A client
 * becomes active when the user opens it, clicks in it or returns to it.
 *
 * When nobody has looked at the active client for 10 to 20 seconds, a waiting one replaces it in three cases:
 * - The active client was closed.
 * - Stakeouts are on, and the waiting client is visible.
 * - The chain watcher or an alarm needs sound. While the active client is connected, only a visible or more reliable one
 *   replaces it, so that hidden clients never take turns.
 *
 * In all other cases the active client keeps the app, as a phone would otherwise have to reload at each look.
 *
 * Each call runs once and each message arrives once, even if they are sent again after a reconnect.
 */
export class ClientConnections {
  /** Identifies this run of the host. Clients recognise a restart by it. */
  readonly runId = randomUUID();
  private readonly _options: ClientConnectionsOptions;
  private _activeSession: ClientSession | undefined;
  private _lastActivationNumber = 0;
  /** Connected clients that aren't active. */
  private readonly _waitingSessions = new Set<ClientSession>();
  /** Id of the browser tab in which the user last opened, touched or returned to a client. */
  private _lastChosenTabId: string | undefined;
  /** Number of heartbeats since the user has looked away from the active client. */
  private _unattendedHeartbeatCount = 0;
  /** The client's session before it reloaded in the same browser tab. Its last messages may still arrive. */
  private _sessionBeforeReload: ClientSession | undefined;
  private readonly _pendingRequests = new Map<number, RequestAwaitingClientReply>();
  private readonly _heartbeatTimer: NodeJS.Timeout;

  constructor(options: ClientConnectionsOptions) {
    this._options = options;
    this._heartbeatTimer = setInterval(() => this._checkClients(), heartbeatMs);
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
    const session = this._activeSession;
    if (!session) return;
    const messageNumber = this._sendNumberedMessage(session, "event", topic, event);
    if (topic === "notification.shown" && (event as ShownNotification).rings)
      session.lastAlarmMessageNumber = messageNumber;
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
        // Ignores messages from replaced sockets.
        if (session.socket === socket) this._handleMessage(session, message);
        return;
      }
      clearTimeout(identificationTimer);
      if (Array.isArray(message) && message[0] === "hello")
        session = this._startOrResumeSession(message[1], socket, browser);
      else socket.close();
    });
    socket.on("close", (code) => {
      clearTimeout(identificationTimer);
      if (session?.socket !== socket) return;
      session.socket = undefined;
      session.hasBrowserClosedClient ||= code === pageClosedSocketCode;
      this._waitingSessions.delete(session);
    });
    socket.on("error", () => socket.terminate());
  }

  /**
   * Ends the active session, as all browsers are signed out. A browser that signs in again has to reload the client.
   */
  forgetAllSessions() {
    this._activeSession = undefined;
    this._sessionBeforeReload = undefined;
    this._waitingSessions.clear();
    this._lastChosenTabId = undefined;
  }

  close() {
    clearInterval(this._heartbeatTimer);
    for (const session of this._getSessions()) session.socket?.close();
  }

  private _getSessions(): ClientSession[] {
    return [...(this._activeSession ? [this._activeSession] : []), ...this._waitingSessions];
  }

  /** Sends heartbeats, and activates a waiting client if the active one is closed or can't be relied on for sound. */
  private _checkClients() {
    for (const session of this._getSessions()) this._sendHeartbeatOrDisconnect(session);
    if (this._isAttended(this._activeSession)) this._unattendedHeartbeatCount = 0;
    else this._unattendedHeartbeatCount++;
    if (this._unattendedHeartbeatCount < unattendedHeartbeatsUntilReplaced) return;
    const nextSession = this._findSessionToActivate();
    if (nextSession) this._activate(nextSession);
  }

  /** Whether the chain watcher is on or an alarm has to ring. */
  private get _isSoundNeeded(): boolean {
    const session = this._activeSession;
    if (!session) return false;
    return session.status.isWatching === true || session.unconfirmedMessages.has(session.lastAlarmMessageNumber);
  }

  /**
   * Returns whether the user may be looking at the client. While sound is needed, a silent client doesn't count even if it
   * is visible: the chain watcher keeps a phone's screen on, also when nobody is there.
   */
  private _isAttended(session: ClientSession | undefined): boolean {
    if (!session?.socket || !session.status.isVisible) return false;
    return !(session.status.isSilent && this._isSoundNeeded);
  }

  /** Returns the waiting client that replaces an active one at which nobody looks, or undefined if none may. */
  private _findSessionToActivate(): ClientSession | undefined {
    const activeSession = this._activeSession;
    const isClosed = !activeSession || activeSession.hasBrowserClosedClient;
    if (!isClosed && !this._isSoundNeeded && !activeSession.status.hasStakeouts) return undefined;
    // Prefers the client that was active last if several are equally reliable.
    const sessions = [...this._waitingSessions]
      .reverse()
      .sort((one, other) => getReliability(other) - getReliability(one));
    const canContinueHidden = (session: ClientSession) => {
      if (isClosed) return true;
      if (!this._isSoundNeeded) return false;
      if (!activeSession.socket) return true;
      // A chain watcher that the user has started on the active client stays there, unless that client is silent.
      const canTakeOverWatcher = activeSession.status.isSilent || session.status.isWatching;
      return canTakeOverWatcher && getReliability(session) > getReliability(activeSession);
    };
    return sessions.find((session) => this._isAttended(session)) ?? sessions.find(canContinueHidden);
  }

  /** Closes the connection if the client has been silent for too long. */
  private _sendHeartbeatOrDisconnect(session: ClientSession) {
    if (Date.now() - Math.max(session.lastMessageAt, session.connectionBusyUntil) <= maxConnectionSilenceMs) {
      this._sendMessage(session, ["beat"]);
      return;
    }
    session.socket?.terminate();
    session.socket = undefined;
    this._waitingSessions.delete(session);
    // Counts one of the missed heartbeats, so that another client can replace this one at once if that is urgent.
    if (session === this._activeSession) this._unattendedHeartbeatCount ||= 1;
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

  /** Returns the client's session, which is active or waits. */
  private _startOrResumeSession(hello: HelloMessage, socket: WebSocket, browser: SignedInBrowser): ClientSession {
    const activeSession = this._activeSession;
    if (activeSession?.clientId === hello.page) {
      this._resumeActiveSession(activeSession, hello, socket);
      return activeSession;
    }
    for (const otherSession of this._waitingSessions)
      if (otherSession.clientId === hello.page) otherSession.socket?.terminate();
    const session: ClientSession = {
      clientId: hello.page,
      tabId: hello.tab,
      signedInBrowser: browser,
      socket,
      // Clients without a page report no status, and those of an older build none until they reload.
      status: { isVisible: false, isSilent: true, ...hello.status },
      timeZone: hello.timeZone,
      isNewlyLoaded: hello.isNewlyLoaded,
      lastMessageAt: Date.now(),
      connectionBusyUntil: 0,
      hasBrowserClosedClient: false,
      activationNumber: 0,
      wasChosenLast: false,
      whenStoredDataReady: Promise.resolve(),
      ...createMessageState(),
    };
    // Also activates a client that was active before the host restarted or the connection broke, unless the user looks
    // at another one now.
    const canContinue =
      !activeSession ||
      // A duplicated tab has the same id, so only a reloaded client may be the active one's successor.
      (hello.isNewlyLoaded && activeSession.tabId === hello.tab) ||
      (this._isAttended(session) && !this._isAttended(activeSession));
    if (hello.takeOver || (canContinue && !hello.isWaiting)) this._activate(session);
    else this._makeWait(session);
    if (hello.takeOver || !activeSession) this._lastChosenTabId = hello.tab;
    return session;
  }

  /** Continues the active client's session on a new socket, and repeats the messages that haven't arrived. */
  private _resumeActiveSession(session: ClientSession, hello: HelloMessage, socket: WebSocket) {
    const previousSocket = session.socket;
    Object.assign(session, {
      socket,
      hasBrowserClosedClient: false,
      lastMessageAt: Date.now(),
      connectionBusyUntil: 0,
    });
    previousSocket?.terminate();
    this._updateStatus(session, hello.status);
    const neededResults = new Set(hello.waiting);
    for (const number of session.resultPromisesOfClientCalls.keys())
      if (!neededResults.has(number)) session.resultPromisesOfClientCalls.delete(number);
    this._welcome(session, hello.seen);
    this._forgetConfirmedMessages(session, hello.seen);
    for (const bytes of session.unconfirmedMessages.values()) this._sendMessage(session, bytes);
  }

  private _makeWait(session: ClientSession) {
    this._waitingSessions.add(session);
    this._sendMessage(session, ["elsewhere"]);
  }

  private _activate(session: ClientSession) {
    const previousSession = this._activeSession;
    const isReload = session.isNewlyLoaded && previousSession?.tabId === session.tabId;
    this._sessionBeforeReload = isReload ? previousSession : undefined;
    // Counts the client as watching if the previous one did, until it has started and reports its own status.
    if (previousSession) {
      const { isWatching, hasStakeouts } = previousSession.status;
      Object.assign(session.status, { isWatching, hasStakeouts });
    }
    session.activationNumber = ++this._lastActivationNumber;
    session.wasChosenLast = session.tabId === this._lastChosenTabId;
    this._waitingSessions.delete(session);
    this._activeSession = session;
    this._unattendedHeartbeatCount = 0;
    // Prepares only a newly loaded client, as this may restore a backup. A client that survived the host's restart would
    // overwrite the restored settings.
    if (session.isNewlyLoaded) session.whenStoredDataReady = this._importBackupAfterPreReloadMessages();
    session.isNewlyLoaded = false;
    if (isReload) previousSession?.socket?.close();
    else if (previousSession?.socket) this._makeWait(Object.assign(previousSession, createMessageState()));
    for (const request of [...this._pendingRequests.values()]) {
      request.rejectOrUseFallback(new PlatformError("gone", "The client has closed before it answered"));
    }
    this._options.onClientActivated?.(session.clientId);
    this._welcome(session);
  }

  private _welcome(session: ClientSession, lastSeenNumber = 0) {
    if (typeof session.timeZone === "string") this._options.onClientTimeZone(session.timeZone);
    this._sendMessage(session, [
      "welcome",
      {
        run: this.runId,
        activationNumber: session.activationNumber,
        wasChosenLast: session.wasChosenLast,
        hasMissedMessages: session.lastDroppedMessageNumber > lastSeenNumber,
        now: Date.now(),
        clockOffset: clock.offsetMs,
        lastSentMessageNumber: session.lastSentMessageNumber,
        config: this._options.config.client,
      },
    ]);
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
    const canCallServices = session === this._activeSession || session === this._sessionBeforeReload;
    if (!canCallServices && message[0] !== "alive" && message[0] !== "ping") return;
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
        this._updateStatus(session, message[2]);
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

  private _updateStatus(session: ClientSession, status: ClientStatus | null | undefined) {
    const { isWatching, hasStakeouts } = session.status;
    session.status = {
      ...session.status,
      ...status,
      isWatching: status?.isWatching ?? isWatching,
      hasStakeouts: status?.hasStakeouts ?? hasStakeouts,
    };
    if (session === this._activeSession && this._isAttended(session)) this._unattendedHeartbeatCount = 0;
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
      const result = await serviceMethod.apply(targetService, args);
      const { redactsErrorReplies } = getHostServiceRules(service as keyof HostServices);
      return encodeMessage(["reply", number, true, redactsErrorReplies ? redactForClientIfErrorReply(result) : result]);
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

/**
 * Returns a number that is higher the more a hidden client can be relied on for sound. The host's computer doesn't fall
 * asleep before the host does.
 */
const getReliability = ({ status, signedInBrowser }: ClientSession) =>
  (status.isSilent ? 0 : 2) + (signedInBrowser.isOnHostComputer ? 1 : 0);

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
