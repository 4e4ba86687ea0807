import { connect, type Socket } from "node:net";
import { userInfo } from "node:os";
import { messageTypes, type ReadMessage, readMessage, writeMessage } from "./bus_message.ts";

/**
 * Returns the path of the session bus, through which the programs on the user's desktop communicate. Other accounts
 * have no access.
 */
function getSocketPath(): string {
  const { DBUS_SESSION_BUS_ADDRESS: address = "", XDG_RUNTIME_DIR: runtime = "" } = process.env;
  const [, kind, path] = /(?:^|;)unix:(?:[^;]*,)?(path|abstract)=([^,;]+)/.exec(address) ?? [];
  if (!path) return `${runtime || `/run/user/${userInfo().uid}`}/bus`;
  return `${kind === "abstract" ? "\0" : ""}${decodeURIComponent(path)}`;
}

/** A method of another program. */
export interface BusCall {
  destination: string;
  path: string;
  interface: string;
  member: string;
  signature?: string;
}

const bus = { destination: "org.freedesktop.DBus", path: "/org/freedesktop/DBus", interface: "org.freedesktop.DBus" };
export const hello: BusCall = { ...bus, member: "Hello" };
/** Subscribes to all signals that fit a rule. */
export const addMatch: BusCall = { ...bus, member: "AddMatch", signature: "s" };

/** A connection to the session bus, which lasts until the signal aborts. Without a session bus, every call rejects. */
export class SessionBus {
  private readonly _socket: Socket;
  private readonly _onSignal: (message: ReadMessage) => void;
  private readonly _authenticated = Promise.withResolvers<void>();
  private readonly _pendingCalls = new Map<number, PromiseWithResolvers<ReadMessage>>();
  private _isAuthenticated = false;
  private _serial = 0;
  private _unreadBytes = Buffer.alloc(0);

  constructor(signal: AbortSignal, onSignal: (message: ReadMessage) => void, onEnd: () => void) {
    this._onSignal = onSignal;
    this._authenticated.promise.catch(() => undefined);
    this._socket = connect({ path: getSocketPath(), signal });
    this._socket.on("connect", () => {
      const user = Buffer.from(String(userInfo().uid)).toString("hex");
      this._socket.write(`\0AUTH EXTERNAL ${user}\r\n`);
    });
    this._socket.on("data", (part) => {
      try {
        if (this._isAuthenticated) this._readMessages(part);
        else this._completeAuthentication(part);
      } catch (error) {
        this._socket.destroy(error as Error);
      }
    });
    this._socket.on("error", () => undefined);
    this._socket.on("close", () => {
      const connectionError = new Error("There is no session bus");
      for (const { reject } of [this._authenticated, ...this._pendingCalls.values()]) reject(connectionError);
      onEnd();
    });
  }

  async call(call: BusCall, body?: Buffer): Promise<ReadMessage> {
    await this._authenticated.promise;
    if (this._socket.destroyed) throw new Error("The session bus is gone");
    const serial = ++this._serial;
    const response = Promise.withResolvers<ReadMessage>();
    this._pendingCalls.set(serial, response);
    this._socket.write(writeMessage({ type: messageTypes.call, serial, ...call }, body));
    return response.promise;
  }

  private _completeAuthentication(part: Buffer) {
    if (!part.toString().startsWith("OK ")) throw new Error("The session bus refuses this user");
    this._isAuthenticated = true;
    this._socket.write("BEGIN\r\n");
    this._authenticated.resolve();
  }

  private _readMessages(part: Buffer) {
    this._unreadBytes = Buffer.concat([this._unreadBytes, part]);
    for (let next = readMessage(this._unreadBytes); next; next = readMessage(this._unreadBytes)) {
      this._unreadBytes = this._unreadBytes.subarray(next.end);
      const { message } = next;
      const { type, replyTo = 0 } = message;
      if (type === messageTypes.signal) this._onSignal(message);
      else if (type === messageTypes.reply) this._pendingCalls.get(replyTo)?.resolve(message);
      else if (type === messageTypes.error) this._pendingCalls.get(replyTo)?.reject(new Error("The call failed"));
      this._pendingCalls.delete(replyTo);
    }
  }
}
