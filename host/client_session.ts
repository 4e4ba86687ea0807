import type { WebSocket } from "ws";
import {
  encodeMessage,
  estimateTransferMs,
  type HelloMessage,
  type MessageToClient,
  type MessageToHost,
  maxConnectionSilenceMs,
  minAnnouncedMessageBytes,
  type NumberedMessage,
} from "../src/platform/connection_protocol.ts";
import type { PlatformEvents } from "../src/platform/platform.ts";
import type { SignedInBrowser } from "./context.ts";

/** Maximum number of messages kept for a disconnected client. If more are missed, the client has to reload. */
const maxKeptUnconfirmedMessages = 1000;

/**
 * One load of the client, with its connection. The active client's session continues when the client reconnects: each
 * call runs once and each message arrives once, even if they are sent again.
 */
export class ClientSession {
  readonly clientId: string;
  readonly tabId: string;
  readonly signedInBrowser: SignedInBrowser;
  readonly timeZone: string;
  /** Whether the client has never been active, so that it hasn't read any settings yet. */
  isNewlyLoaded: boolean;
  /** See `WelcomeMessage`. */
  activationNumber = 0;
  /** Resolves when the stored data are ready to be read. The client's calls wait for that. */
  whenStoredDataReady: Promise<unknown> = Promise.resolve();
  private _socket: WebSocket | undefined;
  /** When the last message from the client arrived, in epoch milliseconds. */
  private _lastMessageAt = Date.now();
  /**
   * Until when a large message may occupy the connection, in epoch milliseconds. Before that, silence doesn't mean that
   * the connection is broken.
   */
  private _connectionBusyUntil = 0;
  /** Results of the client's calls by number, kept until the client confirms them. */
  private readonly _resultPromises = new Map<number, Promise<Uint8Array>>();
  /** Messages to the client by number, kept until the client confirms them. */
  private readonly _unconfirmedMessages = new Map<number, Uint8Array>();
  /** Numbers of the unconfirmed messages that are console lines. */
  private readonly _unconfirmedConsoleMessageNumbers = new Set<number>();
  private _lastSentMessageNumber = 0;
  /** Number of the last message that was dropped for lack of room, not counting console lines. */
  private _lastDroppedMessageNumber = 0;

  constructor(hello: HelloMessage, socket: WebSocket, signedInBrowser: SignedInBrowser) {
    this.clientId = hello.page;
    this.tabId = hello.tab;
    this.timeZone = hello.timeZone;
    this.isNewlyLoaded = hello.isNewlyLoaded;
    this.signedInBrowser = signedInBrowser;
    this._socket = socket;
  }

  get isConnected() {
    return this._socket !== undefined;
  }
  /** Whether the connection is broken, even if no socket reports an error. */
  get isSilentForTooLong() {
    return Date.now() - Math.max(this._lastMessageAt, this._connectionBusyUntil) > maxConnectionSilenceMs;
  }
  get lastSentMessageNumber() {
    return this._lastSentMessageNumber;
  }

  isUsingSocket(socket: WebSocket) {
    return this._socket === socket;
  }
  /** Whether messages after the one with this number are lost. */
  hasDroppedMessagesAfter(lastSeenNumber: number) {
    return this._lastDroppedMessageNumber > lastSeenNumber;
  }

  /** Continues on a new socket. `sendUnconfirmedMessages` then repeats what was lost. */
  reconnect({ waiting }: HelloMessage, socket: WebSocket) {
    const previousSocket = this._socket;
    this._socket = socket;
    this._lastMessageAt = Date.now();
    this._connectionBusyUntil = 0;
    previousSocket?.terminate();
    const neededResults = new Set(waiting);
    for (const number of this._resultPromises.keys())
      if (!neededResults.has(number)) this._resultPromises.delete(number);
  }

  /** Closes the connection after everything that was sent has arrived. Resolves when it is closed. */
  close(): Promise<unknown> {
    const socket = this._socket;
    if (!socket) return Promise.resolve();
    const closedPromise = new Promise((done) => socket.once("close", done));
    socket.close();
    return closedPromise;
  }

  /** Ends the connection at once. */
  disconnect() {
    this._socket?.terminate();
    this._socket = undefined;
  }

  /** Sends the message, or drops it if there is no connection. Announces a large message first. */
  send(message: MessageToClient | Uint8Array) {
    if (this._socket?.readyState !== 1) return;
    const bytes = message instanceof Uint8Array ? message : encodeMessage(message);
    if (bytes.length > minAnnouncedMessageBytes) {
      this._socket.send(encodeMessage(["beat", bytes.length]));
      this._extendConnectionBusyTime(bytes.length);
    }
    this._socket.send(bytes);
  }

  /** Sends an event or request, which is repeated after a reconnect until the client confirms it. Returns its number. */
  sendNumberedMessage(messageType: NumberedMessage[0], topic: string, value: unknown): number {
    const messageNumber = this._lastSentMessageNumber + 1;
    // Encodes the message only once. A value that is nested too deep to be sent fails here instead of at each
    // reconnect.
    const bytes = encodeMessage([messageType, messageNumber, topic, value] as NumberedMessage);
    this._lastSentMessageNumber = messageNumber;
    this._unconfirmedMessages.set(messageNumber, bytes);
    if (isWebPageConsoleLine(topic, value)) this._unconfirmedConsoleMessageNumbers.add(messageNumber);
    if (this._unconfirmedMessages.size > maxKeptUnconfirmedMessages) this._dropLeastNeededMessage();
    this.send(bytes);
    return messageNumber;
  }

  sendUnconfirmedMessages(lastSeenNumber: number) {
    this._forgetConfirmedMessages(lastSeenNumber);
    for (const bytes of this._unconfirmedMessages.values()) this.send(bytes);
  }

  /** Forgets all messages and results, as the client has to reload before it can become active again. */
  forgetMessages() {
    this._resultPromises.clear();
    this._unconfirmedMessages.clear();
    this._unconfirmedConsoleMessageNumbers.clear();
    this._lastSentMessageNumber = 0;
    this._lastDroppedMessageNumber = 0;
  }

  /** Runs a call and sends its encoded result. If the client repeats the call, only the result is sent again. */
  runCallOnce(callNumber: number, runCall: () => Promise<Uint8Array>) {
    const resultPromise = this._resultPromises.get(callNumber) ?? this.whenStoredDataReady.then(runCall);
    this._resultPromises.set(callNumber, resultPromise);
    void resultPromise.then((result) => this.send(result));
  }

  /** Handles a message that concerns only the connection. Other messages only show that it works. */
  handleConnectionMessage(message: MessageToHost) {
    this._lastMessageAt = Date.now();
    if (message[0] === "got") {
      for (const number of message.slice(1) as number[]) this._resultPromises.delete(number);
      // Without pending results, silence means a broken connection again.
      if (this._resultPromises.size === 0) this._connectionBusyUntil = 0;
    } else if (message[0] === "alive") {
      this._forgetConfirmedMessages(message[1]);
    } else if (message[0] === "ping") {
      if (message[1]) this._extendConnectionBusyTime(message[1]);
      this.send(["beat"]);
    }
  }

  private _extendConnectionBusyTime(bytes: number) {
    this._connectionBusyUntil = Math.max(this._connectionBusyUntil, Date.now()) + estimateTransferMs(bytes);
  }

  private _forgetConfirmedMessages(lastSeenNumber: number) {
    for (const messages of [this._unconfirmedMessages, this._unconfirmedConsoleMessageNumbers])
      for (const number of messages.keys()) if (number <= lastSeenNumber) messages.delete(number);
  }

  /** Drops the oldest unconfirmed message, preferably a console line. Only other lost messages make the client reload. */
  private _dropLeastNeededMessage() {
    const [consoleNumber] = this._unconfirmedConsoleMessageNumbers;
    const [oldestNumber = 0] = this._unconfirmedMessages.keys();
    if (consoleNumber === undefined) this._lastDroppedMessageNumber = oldestNumber;
    else this._unconfirmedConsoleMessageNumbers.delete(consoleNumber);
    this._unconfirmedMessages.delete(consoleNumber ?? oldestNumber);
  }
}

const isWebPageConsoleLine = (topic: string, value: unknown) =>
  topic === "webView" && (value as PlatformEvents["webView"]).is === "console";
