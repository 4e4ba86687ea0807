import { randomUUID } from "node:crypto";
import { setTimeout as pause } from "node:timers/promises";
import type { WebSocket } from "ws";
import {
  answerServiceName,
  decodeMessage,
  deserializeError,
  encodeMessage,
  type HelloMessage,
  heartbeatMs,
  type MessageToHost,
  type SerializedError,
} from "../src/platform/connection_protocol.ts";
import { getHostServiceRules, type HostServices } from "../src/platform/host_services.ts";
import type { RequestsToClient } from "../src/platform/platform.ts";
import { PlatformError } from "../src/platform/platform_error.ts";
import { isCallAllowedWhileWaiting, isWatcherKey } from "../src/platform/shared_sounds.ts";
import { clock } from "../src/utils/clock.ts";
import { errorText, log } from "../src/utils/log.ts";
import { unawaited } from "../src/utils/unawaited.ts";
import { ClientSession } from "./client_session.ts";
import type { SignedInBrowser } from "./context.ts";
import type { HostConfig } from "./host_config.ts";
import { convertAndRedactErrorForClient, redactForClientIfErrorReply } from "./redact_secrets.ts";
import { readSharedSounds, storeWatchedTime, switchOffUnwatchedWatcher } from "./shared_sounds.ts";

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

/** Time after which a new socket is closed if it hasn't said which client it belongs to. */
const identificationTimeoutMs = 5000;
/**
 * Maximum time that a reloaded client waits for the last messages from before the reload. Some broken connections never
 * close.
 */
const maxPreReloadMessagesWaitMs = 2000;
/**
 * Time for which the former device may still report input after the user has turned to another one: the hand that leaves
 * the mouse moves it.
 */
const maxLeavingMs = 2000;

/**
 * Chooses the active one of the connected clients, and runs its calls. A client becomes active only when the user opens
 * it, clicks in it or returns to it. All others wait: they sound the chain watcher and alarms too, and can call nothing
 * else.
 */
export class ClientConnections {
  /** Identifies this run of the host. Clients recognise a restart by it. */
  readonly runId = randomUUID();
  private readonly _options: ClientConnectionsOptions;
  private _activeSession: ClientSession | undefined;
  private _lastActivationNumber = 0;
  /** When the user last used the active client, in epoch milliseconds. */
  private _lastUsedAt = 0;
  /** Connected clients that aren't active. */
  private readonly _waitingSessions = new Set<ClientSession>();
  /** The client's session before it reloaded in the same browser tab. Its last messages may still arrive. */
  private _sessionBeforeReload: ClientSession | undefined;
  private readonly _pendingRequests = new Map<number, RequestAwaitingClientReply>();
  private readonly _heartbeatTimer: NodeJS.Timeout;

  constructor(options: ClientConnectionsOptions) {
    this._options = options;
    this._heartbeatTimer = setInterval(() => this._sendHeartbeats(), heartbeatMs);
    this._heartbeatTimer.unref();
  }

  get isActiveClientConnected() {
    return this._activeSession?.isConnected === true;
  }

  /** The browser of the active client, while connected. */
  get browserOfConnectedClient() {
    return this.isActiveClientConnected ? this._activeSession?.signedInBrowser : undefined;
  }

  isActiveClient(clientId: string) {
    return this._activeSession?.clientId === clientId;
  }

  /** Emits an event to the active client. Waiting ones only learn which alarms ring now. */
  emitToActiveClient(topic: string, event: unknown) {
    this._activeSession?.sendNumberedMessage("event", topic, event);
    if (topic === "notification.shown" || topic === "notification.gone") this._sendSoundsToWaitingClients();
  }

  requestFromClient<Q extends keyof RequestsToClient>(
    requestName: Q,
    args: unknown[],
    timeoutMs: number,
    fallbackResponse: unknown,
  ) {
    return new Promise<never>((done) => {
      const session = this._activeSession;
      if (!session?.isConnected) return done(fallbackResponse as never);
      const messageNumber = session.sendNumberedMessage("ask", requestName, args);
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
        if (session.isUsingSocket(socket)) this._handleMessage(session, message);
        return;
      }
      clearTimeout(identificationTimer);
      if (Array.isArray(message) && message[0] === "hello") {
        session = this._startOrResumeSession(message[1], socket, browser);
        // The client has sounded the chain watcher without a connection. The watcher stays on if the client reloads now.
        if (!message[1].isNewlyLoaded) this._storeWatchedTime();
      } else socket.close();
    });
    socket.on("close", () => {
      clearTimeout(identificationTimer);
      if (session?.isUsingSocket(socket)) this._disconnect(session);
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
  }

  close() {
    clearInterval(this._heartbeatTimer);
    for (const session of this._getSessions()) void session.close();
  }

  private _getSessions(): ClientSession[] {
    return [...(this._activeSession ? [this._activeSession] : []), ...this._waitingSessions];
  }

  private _disconnect(session: ClientSession) {
    session.disconnect();
    this._waitingSessions.delete(session);
  }

  private _sendHeartbeats() {
    for (const session of this._getSessions())
      if (session.isSilentForTooLong) this._disconnect(session);
      else session.send(["beat"]);
    // A client that was never active hasn't started the app, and can't sound anything.
    if (this._getSessions().some(({ isConnected, isNewlyLoaded }) => isConnected && !isNewlyLoaded))
      this._storeWatchedTime();
  }

  private _storeWatchedTime() {
    unawaited(storeWatchedTime(this._options.services), "chain watcher");
  }

  private _sendSoundsToWaitingClients() {
    if (this._waitingSessions.size === 0) return;
    unawaited(async () => {
      const sounds = await readSharedSounds(this._options.services);
      for (const session of this._waitingSessions) session.send(["sounds", sounds]);
    }, "sounds");
  }

  /** Returns the client's session, which is active or waits. */
  private _startOrResumeSession(hello: HelloMessage, socket: WebSocket, browser: SignedInBrowser): ClientSession {
    const activeSession = this._activeSession;
    if (activeSession?.clientId === hello.page) {
      activeSession.reconnect(hello, socket);
      this._welcome(activeSession, hello.seen);
      activeSession.sendUnconfirmedMessages(hello.seen);
      return activeSession;
    }
    for (const otherSession of this._waitingSessions)
      if (otherSession.clientId === hello.page) this._disconnect(otherSession);
    const session = new ClientSession(hello, socket, browser);
    // Also activates a client that was active before the host restarted.
    const canContinue =
      !activeSession ||
      // A duplicated tab has the same id, so only a reloaded client may be the active one's successor.
      (hello.isNewlyLoaded && activeSession.tabId === hello.tab);
    // Clients of an older build don't say when they were used.
    const usedAt = Date.now() - (hello.usedMsAgo ?? 0);
    // The time of the last use lies ahead if the computer's clock was set back since.
    const wasUsedLast = hello.takeOver && usedAt + maxLeavingMs >= Math.min(this._lastUsedAt, Date.now());
    if (wasUsedLast) this._lastUsedAt = usedAt;
    if (wasUsedLast || (canContinue && !hello.isWaiting)) this._activate(session);
    else this._makeWait(session);
    return session;
  }

  private _makeWait(session: ClientSession) {
    this._waitingSessions.add(session);
    session.send(["elsewhere"]);
    this._sendSoundsToWaitingClients();
  }

  private _activate(session: ClientSession) {
    const previousSession = this._activeSession;
    const isReload = session.isNewlyLoaded && previousSession?.tabId === session.tabId;
    this._sessionBeforeReload = isReload ? previousSession : undefined;
    session.activationNumber = ++this._lastActivationNumber;
    this._waitingSessions.delete(session);
    this._activeSession = session;
    // Prepares only a newly loaded client, as this may restore a backup. A client that survived the host's restart would
    // overwrite the restored settings.
    if (session.isNewlyLoaded)
      session.whenStoredDataReady = Promise.allSettled([
        switchOffUnwatchedWatcher(this._options.services),
        this._importBackupAfterPreReloadMessages(),
      ]);
    session.isNewlyLoaded = false;
    if (!isReload && previousSession?.isConnected) {
      previousSession.forgetMessages();
      this._makeWait(previousSession);
    }
    for (const request of [...this._pendingRequests.values()]) {
      request.rejectOrUseFallback(new PlatformError("gone", "The client has closed before it answered"));
    }
    this._options.onClientActivated?.(session.clientId);
    this._welcome(session);
  }

  private _welcome(session: ClientSession, lastSeenNumber = 0) {
    if (typeof session.timeZone === "string") this._options.onClientTimeZone(session.timeZone);
    session.send([
      "welcome",
      {
        run: this.runId,
        activationNumber: session.activationNumber,
        hasMissedMessages: session.hasDroppedMessagesAfter(lastSeenNumber),
        now: Date.now(),
        clockOffset: clock.offsetMs,
        lastSentMessageNumber: session.lastSentMessageNumber,
        config: this._options.config.client,
      },
    ]);
  }

  private async _importBackupAfterPreReloadMessages() {
    const previousSession = this._sessionBeforeReload;
    if (previousSession) await Promise.race([previousSession.close(), pause(maxPreReloadMessagesWaitMs)]);
    if (previousSession === this._sessionBeforeReload) this._sessionBeforeReload = undefined;
    try {
      await this._options.importBackupIfScheduled?.();
    } catch (error) {
      log(`preparing the client: ${errorText(error)}`, "host");
    }
  }

  private _handleMessage(session: ClientSession, message: MessageToHost) {
    session.handleConnectionMessage(message);
    const isActive = session === this._activeSession || session === this._sessionBeforeReload;
    // A client checks its connection at each user input.
    if (message[0] === "ping" && !message[1] && isActive) this._lastUsedAt = Date.now();
    if (message[0] === "call") {
      const [, callNumber, service, method, args] = message;
      if (isActive || isCallAllowedWhileWaiting(this._options.config.client, service, method, args))
        session.runCallOnce(callNumber, () => this._runCallAndEncodeReply(callNumber, service, method, args, isActive));
    } else if (message[0] === "timeChanged" && isActive) {
      if (typeof message[1] === "string") this._options.onClientTimeZone(message[1]);
      session.sendNumberedMessage("event", "clock", { offset: clock.offsetMs, now: Date.now() });
    }
  }

  private async _runCallAndEncodeReply(
    number: number,
    service: string,
    method: string,
    args: unknown[],
    isFromActiveClient: boolean,
  ): Promise<Uint8Array> {
    try {
      if (service === answerServiceName) return encodeMessage(["reply", number, true, this._settleRequest(args)]);
      // Leaves the chain watcher's notification to the active client, as the user would otherwise get it twice.
      if (!isFromActiveClient && service === "notifications" && method === "show" && this.isActiveClientConnected)
        return encodeMessage(["reply", number, true, undefined]);
      const targetService = Object.hasOwn(this._options.services, service)
        ? (this._options.services as unknown as Record<string, object>)[service]
        : undefined;
      const serviceMethod = targetService && findServiceMethod(targetService, method);
      if (!serviceMethod || !Array.isArray(args)) throw new PlatformError("unsupported", "There is no such call");
      const result = await serviceMethod.apply(targetService, args);
      // The active client may have switched the chain watcher on or off, or changed its settings.
      if (isWatcherKey(args[0])) this._sendSoundsToWaitingClients();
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
