import { clock } from "../utils/clock.ts";
import { errorText, log } from "../utils/log.ts";
import { unawaited } from "../utils/unawaited.ts";
import { ValueStream } from "../utils/value_stream.ts";
import type { CloudPush } from "./background.ts";
import { BrowserCloudPush } from "./browser_cloud_push.ts";
import type { ClientDevice } from "./client_device.ts";
import {
  answerServiceName,
  decodeMessage,
  deserializeError,
  encodeMessage,
  estimateTransferMs,
  type HelloMessage,
  type MessageToClient,
  type MessageToHost,
  maxConnectionSilenceMs,
  maxMessageBytes,
  minAnnouncedMessageBytes,
  serializeError,
  type WelcomeMessage,
} from "./connection_protocol.ts";
import { getHostServiceRules, type HostServices } from "./host_services.ts";
import type { Platform, PlatformEvents, RequestsToClient } from "./platform.ts";
import { PlatformError } from "./platform_error.ts";
import { SettingsCache, type UnsavedSetting } from "./settings_cache.ts";
import { isCallAllowedWhileWaiting } from "./shared_sounds.ts";
import type { SettingsStore, StorageState } from "./stores.ts";

export type ConnectionState =
  | "connecting"
  | "open"
  /** The connection broke. Calls wait and are sent again after the reconnect. */
  | "lost"
  /**
   * Another client was used last, and may be closed by now. This one waits until the user returns to it, and only sounds
   * the chain watcher and alarms.
   */
  | "elsewhere"
  /** The user wants to use the app here. This client becomes active as soon as the host answers. */
  | "takingOver"
  /** This browser isn't signed in. */
  | "signedOut"
  /** The host answers HTTP requests, but no WebSocket reaches it. The client keeps trying. */
  | "socketBlocked"
  /**
   * The host has restarted, or this client has missed events. The client must reload once the user has stored what they
   * are writing.
   */
  | "restarted"
  /**
   * Another client was active meanwhile, or the host has restarted with another game. This client must reload and must
   * not overwrite the data there.
   */
  | "outdated";

interface PendingCall {
  encodedMessage: Uint8Array<ArrayBuffer>;
  canRepeatAfterHostRestart: boolean;
  resolve(value: unknown): void;
  reject(error: unknown): void;
}

const defaultCallTimeoutMs = 30_000;
/** A timer with a longer delay shows that the device has slept. */
const maxTimerDelayMs = 1000;
const minRetryPauseMs = 100;
const maxRetryPauseMs = 5000;
const connectionCheckTimeoutMs = 3000;
/**
 * Maximum time after the user's return in which the browser delivers messages that arrived while it had frozen the hidden
 * page. Too short for the user to have gone on to another device.
 */
const maxFrozenMessageDelayMs = 1000;
/** Minimum time between connection checks triggered by user input. */
const minCheckIntervalMs = 250;
/** Maximum time for opening a socket after the host has answered an HTTP request. */
const socketOpenTimeoutMs = 10_000;
/** Number of consecutive failed sockets after which a client that was never connected counts as "socketBlocked". */
const failedSocketsUntilBlocked = 2;
/** Smaller differences between the clocks of client and host are ignored, as they may only be network delay. */
const maxIgnoredClockDifferenceMs = 2000;
/** Time for which confirmations of results are collected before they are sent together. */
const resultConfirmationBatchDelayMs = 100;

const getTimeZone = () => Intl.DateTimeFormat().resolvedOptions().timeZone;
/** Returns when the page was loaded, by the device's current clock. Changes if that clock is set. */
const getPageLoadTime = () => Date.now() - performance.now();

/** Whether this client may not use the host: another client is or was active, or this browser isn't signed in. */
export const isElsewhereOrSignedOutState = (state: ConnectionState) =>
  ["elsewhere", "takingOver", "signedOut", "outdated"].includes(state);
export const isConnectedState = (state: ConnectionState) => state === "open" || state === "restarted";

export interface HostConnectionOptions {
  webSocketUrl: string;
  /**
   * Returns the token for opening a socket. Null: this browser isn't signed in. Rejects if the host doesn't answer.
   * `enteredLink`: a sign-in link that the user has entered, which signs the browser in.
   */
  fetchAccessToken(enteredLink?: string): Promise<string | null>;
  tabId: string;
  /** Whether the user has just opened the client. False: it has reloaded itself. */
  hasUserJustOpenedClient: boolean;
  clientDevice: ClientDevice;
  /**
   * Keeps the settings that the host may not have stored, in place of those that were kept before. This browser's next
   * client sends them.
   */
  keepUnsavedSettings?(settings: readonly UnsavedSetting[]): void;
}

/** The client's side of the connection to the host. */
export class HostConnection {
  readonly stateStream = new ValueStream<ConnectionState>("connecting");
  /** When the user last moved the mouse, touched the screen or pressed a key in this client, by `performance.now()`. */
  lastInputAt = performance.now();
  /** Whether the host hasn't answered for some seconds after user input, while the connection still counts as open. */
  readonly isHostSlowStream = new ValueStream(false);
  /** Whether there is a connection to the host, also while another client is active. */
  readonly isSocketOpenStream = new ValueStream(false);
  private _lastConnectionCheckAt = 0;
  private _slowHostTimer: ReturnType<typeof setTimeout> | undefined;
  private readonly _options: HostConnectionOptions;
  private readonly _clientId = crypto.randomUUID?.() ?? `${Math.random()}${performance.now()}`;
  private readonly _pendingCalls = new Map<number, PendingCall>();
  private readonly _listeners = new Map<string, Set<(event: never) => void>>();
  private readonly _requestHandlers = new Map<string, (...args: never[]) => unknown>();
  private _lastCallNumber = 0;
  /** Numbers of the calls whose results have arrived but aren't confirmed to the host yet. */
  private readonly _resultNumbersToConfirm: number[] = [];
  private _lastReceivedMessageNumber = 0;
  private _token = "";
  /**
   * When the user last opened this client, came back to it, or touched anything in it, in epoch milliseconds. 0: it is
   * hidden, has only reloaded, or has lost the app to another client since.
   */
  private _usedAt: number;
  /** When the user last came back to this client, in epoch milliseconds. 0: it is hidden, or was never hidden. */
  private _clientShownAgainAt = 0;
  private _socket: WebSocket | undefined;
  /** Number of the current connection attempt. Results of earlier attempts are ignored. */
  private _attemptNumber = 0;
  /** Number of consecutive sockets that didn't open although the host had just answered an HTTP request. */
  private _failedSocketCount = 0;
  private _lastWelcome: WelcomeMessage | undefined;
  /** Result of `getPageLoadTime` when this device's clock was last compared with the host's. */
  private _pageLoadTimeAtClockComparison = 0;
  /** The time zone that the host knows. */
  private _sentTimeZone = "";
  private _mustReload = false;
  private _resolveWelcome!: (welcome: WelcomeMessage) => void;
  private readonly _firstWelcome = new Promise<WelcomeMessage>((resolve) => {
    this._resolveWelcome = resolve;
  });
  private _retryPauseMs = minRetryPauseMs;
  private _retryTimer: ReturnType<typeof setTimeout> | undefined;
  private _silenceTimer: ReturnType<typeof setTimeout> | undefined;
  private _settingsCache: SettingsCache | undefined;

  constructor(options: HostConnectionOptions) {
    this._options = options;
    this._usedAt = options.hasUserJustOpenedClient ? Date.now() : 0;
  }

  /** Connects to the host and returns the platform interface. */
  async connectAndGetPlatform(): Promise<Platform> {
    this._connect();
    const { config } = await this._firstWelcome;
    this._settingsCache = new SettingsCache(
      this._createService("settings") as SettingsStore,
      this._options.keepUnsavedSettings,
    );
    const services = new Map<string, unknown>([["settings", this._settingsCache]]);
    if (config.cloudPush)
      services.set("push", new BrowserCloudPush(this._createService("push") as CloudPush, config.cloudPush));
    const clientMembers: Omit<Platform, keyof HostServices> = {
      config,
      clientDevice: this._options.clientDevice,
      on: <T extends keyof PlatformEvents>(topic: T, listener: (event: PlatformEvents[T]) => void) => {
        const listeners = this._listeners.get(topic) ?? new Set();
        this._listeners.set(topic, listeners.add(listener as (event: never) => void));
        return () => void listeners.delete(listener as (event: never) => void);
      },
      setRequestHandler: <Q extends keyof RequestsToClient>(requestName: Q, handler: RequestsToClient[Q]) => {
        this._requestHandlers.set(requestName, handler as (...args: never[]) => unknown);
        return () =>
          void (this._requestHandlers.get(requestName) === handler && this._requestHandlers.delete(requestName));
      },
      getHostWebSocketArgs: (path: string) => ({
        url: new URL(path, this._options.webSocketUrl).href,
        protocols: [this._token, this._clientId],
      }),
    };
    return new Proxy(clientMembers, {
      get: (target, name) => {
        // The platform must not have a method "then", or `await` would treat it as a promise.
        if (typeof name !== "string" || name in target || name === "then") return Reflect.get(target, name);
        if (!services.has(name)) services.set(name, this._createService(name as keyof HostServices));
        return services.get(name);
      },
    }) as unknown as Platform;
  }

  /** Makes this client the active one in place of another, as the user wants to use the app here. */
  takeOver() {
    if (this.stateStream.value !== "elsewhere") return;
    this._usedAt = Date.now();
    this.stateStream.set("takingOver");
    this._connect();
  }

  /** Signs this browser in with a link that the user has entered. Returns false if the link isn't valid. */
  async signInWithLink(enteredLink: string): Promise<boolean> {
    if ((await this._options.fetchAccessToken(enteredLink)) === null) return false;
    this._usedAt = Date.now();
    this.stateStream.set("connecting");
    this._connect();
    return true;
  }

  /** Call this for all user input. Checks the connection, so that the user learns soon if the host doesn't answer. */
  handleUserInput() {
    this.lastInputAt = performance.now();
    const now = Date.now();
    if (this.stateStream.value !== "elsewhere") this._usedAt = now;
    if (
      this.stateStream.value !== "open" ||
      this._slowHostTimer !== undefined ||
      now - this._lastConnectionCheckAt < minCheckIntervalMs
    )
      return;
    this._lastConnectionCheckAt = now;
    this._sendOrDropMessage(["ping"]);
    this._slowHostTimer = setTimeout(() => this.isHostSlowStream.set(true), connectionCheckTimeoutMs);
  }

  private _clearSlowHostStatus() {
    clearTimeout(this._slowHostTimer);
    this._slowHostTimer = undefined;
    if (this.isHostSlowStream.value) this.isHostSlowStream.set(false);
  }

  /** Handles the user's return to this client, which then becomes active. */
  handleClientShown() {
    this._usedAt = this._clientShownAgainAt = Date.now();
    this.takeOver();
    this.checkOrReconnect();
  }

  handleClientHidden() {
    this._usedAt = this._clientShownAgainAt = 0;
    // The user has looked at this client without a connection, and may use another one when the host answers again.
    if (this.stateStream.value === "takingOver") this.stateStream.set("elsewhere");
  }

  /** Checks the connection at once, or reconnects, e.g. after the network has returned. */
  checkOrReconnect() {
    if (isConnectedState(this.stateStream.value)) {
      this._sendOrDropMessage(["ping"]);
      this._startSilenceTimer(connectionCheckTimeoutMs);
    } else if (this._retryTimer !== undefined) {
      this._connect();
    }
  }

  /** Closes the connection for good. */
  close() {
    this._closeSocket();
  }

  private _createService(service: keyof HostServices): object {
    const methods = new Map<string, unknown>();
    return new Proxy(
      {},
      {
        get: (_, method) => {
          // A service must not have a method "then", or `await` would treat it as a promise.
          if (typeof method !== "string" || method === "then") return undefined;
          if (!methods.has(method))
            methods.set(method, (...args: unknown[]) => this._callService(service, method, args));
          return methods.get(method);
        },
      },
    );
  }

  private _callService(
    service: keyof HostServices | typeof answerServiceName,
    method: string,
    args: unknown[],
    canSend = isConnectedState(this.stateStream.value),
  ): Promise<unknown> {
    const state = this.stateStream.value;
    const isAllowedElsewhere =
      state === "elsewhere" &&
      this._lastWelcome !== undefined &&
      isCallAllowedWhileWaiting(this._lastWelcome.config, service, method, args);
    return new Promise((resolve, reject) => {
      // Leaves calls without a result while another client is active: this one reloads before it continues. An error
      // would be shown to the user, e.g. as a failure to save what a background task has changed.
      if (!isAllowedElsewhere && isElsewhereOrSignedOutState(state)) return;
      const {
        callTimeoutMs = defaultCallTimeoutMs,
        repeatableMethods = [],
        needsReloadAfterHostRestart = false,
      } = service === answerServiceName ? {} : getHostServiceRules(service);
      if (this._mustReload && needsReloadAfterHostRestart) {
        reject(new PlatformError("gone", "The host was started anew"));
        return;
      }
      const callNumber = ++this._lastCallNumber;
      const encodedMessage = encodeMessage(["call", callNumber, service, method, args]);
      if (encodedMessage.length > maxMessageBytes) {
        reject(new PlatformError("refused", "That is too much at once"));
        return;
      }
      const timeoutMs = typeof callTimeoutMs === "function" ? callTimeoutMs(method, args) : callTimeoutMs;
      let timer: ReturnType<typeof setTimeout> | undefined;
      const startTimeout = () => {
        const timeoutAt = Date.now() + timeoutMs;
        timer = setTimeout(() => {
          // Continues to wait if the device has slept, as the result may only arrive after the reconnect.
          if (Date.now() - timeoutAt > maxTimerDelayMs) return startTimeout();
          this._pendingCalls.delete(callNumber);
          reject(new PlatformError("timeout", `${service}.${method} took too long`));
        }, timeoutMs);
      };
      if (Number.isFinite(timeoutMs)) startTimeout();
      const pendingCall: PendingCall = {
        encodedMessage,
        canRepeatAfterHostRestart: repeatableMethods.includes(method),
        resolve: (value) => {
          clearTimeout(timer);
          resolve(value);
        },
        reject: (error) => {
          clearTimeout(timer);
          reject(error);
        },
      };
      this._pendingCalls.set(callNumber, pendingCall);
      if (canSend || isAllowedElsewhere) this._sendOrDropBytes(encodedMessage);
    });
  }

  private _sendOrDropMessage(message: MessageToHost) {
    this._sendOrDropBytes(encodeMessage(message));
  }

  /**
   * Confirms received results in batches. Many can arrive at once, and a message for each would slow the browser down.
   */
  private _confirmReceivedResult(number: number) {
    if (this._resultNumbersToConfirm.push(number) > 1) return;
    setTimeout(
      () => this._sendOrDropMessage(["got", ...this._resultNumbersToConfirm.splice(0)]),
      resultConfirmationBatchDelayMs,
    );
  }

  private _confirmMessages() {
    this._sendOrDropMessage(["alive", this._lastReceivedMessageNumber]);
  }

  /** Sends the message, or drops it if there is no connection. Announces a large message first. */
  private _sendOrDropBytes(encodedMessage: Uint8Array<ArrayBuffer>) {
    if (this._socket?.readyState !== WebSocket.OPEN) return;
    if (encodedMessage.length > minAnnouncedMessageBytes)
      this._socket.send(encodeMessage(["ping", encodedMessage.length]));
    this._socket.send(encodedMessage);
  }

  private _connect() {
    this._closeSocket();
    this._startSilenceTimer(maxConnectionSilenceMs);
    unawaited(this._fetchTokenAndConnect(this._attemptNumber), "connection");
  }

  /**
   * Requests the token and then opens a socket. The host has to answer an HTTP request first: another program on its
   * port must not get the token, and Firefox delays new sockets by up to a minute after some have failed.
   */
  private async _fetchTokenAndConnect(attempt: number) {
    const token = await this._options.fetchAccessToken().catch(() => undefined);
    if (attempt !== this._attemptNumber) return;
    if (token === undefined) {
      this._failedSocketCount = 0;
      this._closeSocketAndScheduleReconnect();
    } else if (token === null) {
      this._closeSocket();
      this._onUsedElsewhereOrSignedOut("signedOut");
    } else {
      this._token = token;
      this._failedSocketCount++;
      this._startSilenceTimer(socketOpenTimeoutMs);
      this._openSocket();
    }
  }

  private _openSocket() {
    const socket = new WebSocket(this._options.webSocketUrl, [this._token]);
    this._socket = socket;
    socket.binaryType = "arraybuffer";
    socket.onopen = () => {
      this.isSocketOpenStream.set(true);
      this._failedSocketCount = 0;
      this._startSilenceTimer(maxConnectionSilenceMs);
      const { tabId: tab } = this._options;
      this._sentTimeZone = getTimeZone();
      const pendingCallNumbers = [...this._pendingCalls.keys()];
      const helloMessage: HelloMessage = {
        tab,
        timeZone: this._sentTimeZone,
        page: this._clientId,
        takeOver: this._usedAt > 0,
        usedMsAgo: Date.now() - this._usedAt,
        isWaiting: this.stateStream.value === "elsewhere",
        isNewlyLoaded: !this._lastWelcome,
        waiting: pendingCallNumbers,
        seen: this._lastReceivedMessageNumber,
      };
      socket.send(encodeMessage(["hello", helloMessage]));
    };
    socket.onmessage = ({ data }) => {
      if (socket !== this._socket) return;
      this._clearSlowHostStatus();
      this._startSilenceTimer(maxConnectionSilenceMs);
      this._handleMessage(decodeMessage(new Uint8Array(data as ArrayBuffer)) as MessageToClient);
    };
    socket.onclose = () => {
      if (socket === this._socket) this._closeSocketAndScheduleReconnect();
    };
  }

  /** Closes the socket and ignores its later events, as a broken socket reports its end late. */
  private _closeSocket() {
    clearTimeout(this._retryTimer);
    clearTimeout(this._silenceTimer);
    this._clearSlowHostStatus();
    this._retryTimer = undefined;
    this._attemptNumber++;
    const socket = this._socket;
    this._socket = undefined;
    this.isSocketOpenStream.set(false);
    socket?.close();
  }

  private _startSilenceTimer(ms: number) {
    clearTimeout(this._silenceTimer);
    this._silenceTimer = setTimeout(() => this._closeSocketAndScheduleReconnect(), ms);
  }

  private _closeSocketAndScheduleReconnect() {
    this._closeSocket();
    const state = this.stateStream.value;
    if (state === "signedOut" || state === "outdated") return;
    if (!isElsewhereOrSignedOutState(state))
      this.stateStream.set(
        !this._lastWelcome && this._failedSocketCount >= failedSocketsUntilBlocked ? "socketBlocked" : "lost",
      );
    this._retryTimer = setTimeout(() => this._connect(), this._retryPauseMs);
    // Starts a second timer: on a busy computer, Chromium sometimes never fires the first one, and the app would wait for
    // its host forever.
    this._startSilenceTimer(this._retryPauseMs + connectionCheckTimeoutMs);
    this._retryPauseMs = Math.min(this._retryPauseMs * 2, maxRetryPauseMs);
  }

  private _handleMessage(message: MessageToClient) {
    switch (message[0]) {
      case "welcome":
        this._onWelcome(message[1]);
        return;
      case "elsewhere":
        this._onUsedElsewhereOrSignedOut("elsewhere");
        // The user has come back from the other client before this delayed message.
        if (Date.now() - this._clientShownAgainAt < maxFrozenMessageDelayMs) this.takeOver();
        return;
      case "sounds":
        // Ignores a message that was sent before this client became active.
        if (this.stateStream.value !== "elsewhere") return;
        this._settingsCache?.replaceValues(message[1].watcherSettings);
        this._callEventListeners("sounds", message[1]);
        return;
      case "beat":
        this._confirmMessages();
        if (message[1]) this._startSilenceTimer(maxConnectionSilenceMs + estimateTransferMs(message[1]));
        if (isConnectedState(this.stateStream.value)) this._reportTimeChange();
        return;
      case "reply": {
        const [, callNumber, ok, value] = message;
        this._confirmReceivedResult(callNumber);
        const pendingCall = this._pendingCalls.get(callNumber);
        this._pendingCalls.delete(callNumber);
        if (ok) pendingCall?.resolve(value);
        else pendingCall?.reject(deserializeError(value));
        return;
      }
      case "event":
      case "ask":
        // Ignores messages that had already arrived before the reconnect.
        if (message[1] <= this._lastReceivedMessageNumber) return;
        this._lastReceivedMessageNumber = message[1];
        if (message[0] === "event") this._handleHostEvent(message[2], message[3], message[1]);
        else unawaited(this._handleRequest(message[1], message[2], message[3]), message[2]);
    }
  }

  private _handleHostEvent(topic: string, event: unknown, number: number) {
    // Ignores delayed clock events, which would set the clock back. The welcome message has a newer time.
    if (topic === "clock" && number > this._lastWelcome!.lastSentMessageNumber)
      this._setClock(event as PlatformEvents["clock"]);
    if (topic === "storage" && this._settingsCache)
      this._settingsCache.canHostWriteToDisk = (event as StorageState).writeErrorCause === null;
    this._callEventListeners(topic, event);
  }

  private _callEventListeners(topic: string, event: unknown) {
    for (const listener of [...(this._listeners.get(topic) ?? [])]) {
      try {
        listener(event as never);
      } catch (error) {
        log(`${topic}: ${errorText(error)}`);
      }
    }
  }

  private async _handleRequest(number: number, requestName: string, args: unknown[]) {
    let response: unknown[];
    try {
      const handler = this._requestHandlers.get(requestName);
      if (!handler) throw new PlatformError("unsupported", `There is no handler for ${requestName}`);
      response = [number, true, await handler(...(args as never[]))];
    } catch (error) {
      response = [number, false, serializeError(error)];
    }
    // Answers with the error if the response can't be sent, e.g. because it is too large.
    await this._callService(answerServiceName, "give", response).catch((error) =>
      this._callService(answerServiceName, "give", [number, false, serializeError(error)]),
    );
  }

  /** Sets the app's clock, and corrects it if this device's clock differs from the host's. */
  private _setClock({ offset, now }: PlatformEvents["clock"]) {
    this._pageLoadTimeAtClockComparison = getPageLoadTime();
    const clockDifferenceMs = now - Date.now();
    clock.setOffset(offset + (Math.abs(clockDifferenceMs) > maxIgnoredClockDifferenceMs ? clockDifferenceMs : 0));
  }

  /** Informs the host if this device's clock was set or its time zone has changed since they were last compared. */
  private _reportTimeChange() {
    const clockChangeMs = getPageLoadTime() - this._pageLoadTimeAtClockComparison;
    const timeZone = getTimeZone();
    if (Math.abs(clockChangeMs) <= maxIgnoredClockDifferenceMs && timeZone === this._sentTimeZone) return;
    this._sentTimeZone = timeZone;
    this._sendOrDropMessage(["timeChanged", timeZone]);
  }

  private _onWelcome(welcome: WelcomeMessage) {
    this._retryPauseMs = minRetryPauseMs;
    this._confirmMessages();
    this._setClock({ offset: welcome.clockOffset, now: welcome.now });
    const previousWelcome = this._lastWelcome;
    const hasHostRestarted = previousWelcome !== undefined && previousWelcome.run !== welcome.run;
    const isResumed = !hasHostRestarted && previousWelcome?.activationNumber === welcome.activationNumber;
    this._lastWelcome = welcome;
    // Restarts the numbering, as the host numbers the messages of a new session from 1.
    if (!isResumed) this._lastReceivedMessageNumber = 0;
    if (previousWelcome && (!isResumed || welcome.hasMissedMessages || this._mustReload)) {
      const isSameGame = previousWelcome.config.usesLocalGame === welcome.config.usesLocalGame;
      const wasOtherClientActive = hasHostRestarted ? welcome.activationNumber > 1 : !isResumed;
      const canRepeatCalls = this.stateStream.value === "lost" && isSameGame && !wasOtherClientActive;
      this._repeatCallsBeforeReload(canRepeatCalls);
      return;
    }
    this.stateStream.set("open");
    for (const { encodedMessage } of this._pendingCalls.values()) this._sendOrDropBytes(encodedMessage);
    if (!previousWelcome) this._resolveWelcome(welcome);
  }

  /**
   * Sends the pending calls again before this client has to reload. Sends none if another client was active meanwhile, as
   * its data are newer, or if the host plays another game now, whose player has other data. Changed settings are kept in
   * the browser, and merged after the reload.
   */
  private _repeatCallsBeforeReload(canRepeatCalls: boolean) {
    this._mustReload = true;
    const unrepeatableCalls = [...this._pendingCalls].filter(
      ([, { canRepeatAfterHostRestart }]) => !canRepeatCalls || !canRepeatAfterHostRestart,
    );
    for (const [number] of unrepeatableCalls) this._pendingCalls.delete(number);
    for (const { encodedMessage } of this._pendingCalls.values()) this._sendOrDropBytes(encodedMessage);
    this.stateStream.set(canRepeatCalls ? "restarted" : "outdated");
    // Updates the storage state, as a full disk may only have concerned the former host.
    if (canRepeatCalls) unawaited(this._callService("storageProblemReporter", "emitState", []), "storage");
    for (const [, call] of unrepeatableCalls) call.reject(new PlatformError("gone", "The host was started anew"));
  }

  /** Ends this client's use of the host. If the client was active before, it has to reload before it can continue. */
  private _onUsedElsewhereOrSignedOut(state: "elsewhere" | "signedOut") {
    this._usedAt = 0;
    this.stateStream.set(state);
    if (!this._lastWelcome) return;
    this._mustReload = true;
    for (const call of this._pendingCalls.values())
      call.reject(new PlatformError("gone", "This page no longer has the app"));
    this._pendingCalls.clear();
  }
}
