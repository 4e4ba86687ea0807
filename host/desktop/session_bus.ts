import { connect, type Socket } from "node:net";
import { userInfo } from "node:os";
import {
  busMessageTypes,
  decodeFirstCompleteBusMessage,
  encodeBusMessage,
  type ReceivedBusMessage,
} from "./bus_message.ts";

/**
 * Returns the path of the session bus, through which the programs on the user's desktop communicate. Other accounts
 * have no access.
 */
function getSessionBusPath(): string {
  const { DBUS_SESSION_BUS_ADDRESS: address = "", XDG_RUNTIME_DIR: runtimeFolder = "" } = process.env;
  const [, kind, path] = /(?:^|;)unix:(?:[^;]*,)?(path|abstract)=([^,;]+)/.exec(address) ?? [];
  if (!path) return `${runtimeFolder || `/run/user/${userInfo().uid}`}/bus`;
  return `${kind === "abstract" ? "\0" : ""}${decodeURIComponent(path)}`;
}

/** Names a method of another program. `signature`: types of its arguments. */
export interface BusCall {
  destination: string;
  path: string;
  interface: string;
  member: string;
  signature?: string;
}

const busDaemonCallTarget = {
  destination: "org.freedesktop.DBus",
  path: "/org/freedesktop/DBus",
  interface: "org.freedesktop.DBus",
};
export const helloCall: BusCall = { ...busDaemonCallTarget, member: "Hello" };
/** Subscribes to all signals that fit a rule. */
export const addMatchCall: BusCall = { ...busDaemonCallTarget, member: "AddMatch", signature: "s" };

/** A connection to the session bus, which lasts until the signal aborts. Without a session bus, every call rejects. */
export class SessionBus {
  private readonly _socket: Socket;
  private readonly _onSignal: (message: ReceivedBusMessage) => void;
  private readonly _authenticationPromiseWithResolvers = Promise.withResolvers<void>();
  private readonly _pendingCalls = new Map<number, PromiseWithResolvers<ReceivedBusMessage>>();
  private _isAuthenticated = false;
  private _lastSerial = 0;
  private _unreadBytes = Buffer.alloc(0);

  constructor(signal: AbortSignal, onSignal: (message: ReceivedBusMessage) => void, onEnd: () => void) {
    this._onSignal = onSignal;
    this._authenticationPromiseWithResolvers.promise.catch(() => undefined);
    this._socket = connect({ path: getSessionBusPath(), signal });
    this._socket.on("connect", () => {
      const userIdHex = Buffer.from(String(userInfo().uid)).toString("hex");
      this._socket.write(`\0AUTH EXTERNAL ${userIdHex}\r\n`);
    });
    this._socket.on("data", (chunk) => {
      try {
        if (this._isAuthenticated) this._readMessages(chunk);
        else this._completeAuthentication(chunk);
      } catch (error) {
        this._socket.destroy(error as Error);
      }
    });
    this._socket.on("error", () => undefined);
    this._socket.on("close", () => {
      const connectionError = new Error("There is no session bus");
      for (const { reject } of [this._authenticationPromiseWithResolvers, ...this._pendingCalls.values()])
        reject(connectionError);
      onEnd();
    });
  }

  async call(call: BusCall, body?: Buffer): Promise<ReceivedBusMessage> {
    await this._authenticationPromiseWithResolvers.promise;
    if (this._socket.destroyed) throw new Error("The session bus is gone");
    const serial = ++this._lastSerial;
    const response = Promise.withResolvers<ReceivedBusMessage>();
    this._pendingCalls.set(serial, response);
    this._socket.write(encodeBusMessage({ type: busMessageTypes.call, serial, ...call }, body));
    return response.promise;
  }

  private _completeAuthentication(response: Buffer) {
    if (!response.toString().startsWith("OK ")) throw new Error("The session bus refuses this user");
    this._isAuthenticated = true;
    this._socket.write("BEGIN\r\n");
    this._authenticationPromiseWithResolvers.resolve();
  }

  private _readMessages(chunk: Buffer) {
    this._unreadBytes = Buffer.concat([this._unreadBytes, chunk]);
    for (
      let decodedMessage = decodeFirstCompleteBusMessage(this._unreadBytes);
      decodedMessage;
      decodedMessage = decodeFirstCompleteBusMessage(this._unreadBytes)
    ) {
      this._unreadBytes = this._unreadBytes.subarray(decodedMessage.end);
      const { message } = decodedMessage;
      const { type, replyTo = 0 } = message;
      if (type === busMessageTypes.signal) this._onSignal(message);
      else if (type === busMessageTypes.reply) this._pendingCalls.get(replyTo)?.resolve(message);
      else if (type === busMessageTypes.error) this._pendingCalls.get(replyTo)?.reject(new Error("The call failed"));
      this._pendingCalls.delete(replyTo);
    }
  }
}
