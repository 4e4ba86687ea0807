import { connect, type Socket } from "node:net";
import { userInfo } from "node:os";
import { messageTypes, type ReadMessage, readMessage, writeMessage } from "./bus_message.ts";

/**
 * Returns the path of the session bus, through which the programs on the user's desktop communicate. Other accounts
 * have no access.
 */
function socketPath(): string {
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
  private readonly _accepted = Promise.withResolvers<void>();
  private readonly _waiting = new Map<number, PromiseWithResolvers<ReadMessage>>();
  private _isIn = false;
  private _serial = 0;
  private _unread = Buffer.alloc(0);

  constructor(signal: AbortSignal, onSignal: (message: ReadMessage) => void, onEnd: () => void) {
    this._onSignal = onSignal;
    this._accepted.promise.catch(() => undefined);
    this._socket = connect({ path: socketPath(), signal });
    this._socket.on("connect", () => {
      const user = Buffer.from(String(userInfo().uid)).toString("hex");
      this._socket.write(`\0AUTH EXTERNAL ${user}\r\n`);
    });
    this._socket.on("data", (part) => {
      try {
        if (this._isIn) this._take(part);
        else this._enter(part);
      } catch (error) {
        this._socket.destroy(error as Error);
      }
    });
    this._socket.on("error", () => undefined);
    this._socket.on("close", () => {
      const gone = new Error("There is no session bus");
      for (const { reject } of [this._accepted, ...this._waiting.values()]) reject(gone);
      onEnd();
    });
  }

  async ask(call: BusCall, body?: Buffer): Promise<ReadMessage> {
    await this._accepted.promise;
    if (this._socket.destroyed) throw new Error("The session bus is gone");
    const serial = ++this._serial;
    const answer = Promise.withResolvers<ReadMessage>();
    this._waiting.set(serial, answer);
    this._socket.write(writeMessage({ type: messageTypes.call, serial, ...call }, body));
    return answer.promise;
  }

  private _enter(part: Buffer) {
    if (!part.toString().startsWith("OK ")) throw new Error("The session bus refuses this user");
    this._isIn = true;
    this._socket.write("BEGIN\r\n");
    this._accepted.resolve();
  }

  private _take(part: Buffer) {
    this._unread = Buffer.concat([this._unread, part]);
    for (let next = readMessage(this._unread); next; next = readMessage(this._unread)) {
      this._unread = this._unread.subarray(next.end);
      const { message } = next;
      const { type, replyTo = 0 } = message;
      if (type === messageTypes.signal) this._onSignal(message);
      else if (type === messageTypes.reply) this._waiting.get(replyTo)?.resolve(message);
      else if (type === messageTypes.error) this._waiting.get(replyTo)?.reject(new Error("The call failed"));
      this._waiting.delete(replyTo);
    }
  }
}
