import { createServer, type Socket } from "node:net";
import { join } from "node:path";
import { BusWriter, messageTypes, type ReadMessage, readMessage, writeMessage } from "./bus_message.ts";

const service = "org.freedesktop.Notifications";

export interface TestDesktop {
  /** Titles and texts of all notifications so far. The first one has the id 1. */
  notifications: { title: string; body: string }[];
  /** Titles of the notifications that programs have closed. */
  closed: string[];
  /** Simulates a tap on the notification with this title. */
  tap(title: string): void;
  end(): Promise<void>;
}

const encodeTexts = (...all: string[]) => all.reduce((writer, one) => writer.text(one), new BusWriter());
const owner = ":1.2";
const capabilities = new BusWriter();
capabilities.array(4, () => capabilities.text("body").text("actions"));
/** Responses to the calls that browsers make before they show notifications. */
const responses: Record<string, [signature: string, body: BusWriter]> = {
  Hello: ["s", encodeTexts(":1.1")],
  GetNameOwner: ["s", encodeTexts(owner)],
  StartServiceByName: ["u", new BusWriter().uint32(2)],
  GetServerInformation: ["ssss", encodeTexts("test", "test", "1", "1.2")],
  GetCapabilities: ["as", capabilities],
};

/** Answers one line of a program's authentication. */
function authenticate(said: string): string {
  if (said === "AUTH EXTERNAL") return "DATA";
  if (said === "NEGOTIATE_UNIX_FD") return "ERROR";
  return said.endsWith("AUTH") ? "REJECTED EXTERNAL" : `OK ${"0".repeat(32)}`;
}

/**
 * Starts a simulated desktop: the session bus and its notification service. Only this process and its child processes
 * use them.
 */
export async function startTestDesktop(folder: string): Promise<TestDesktop> {
  const before = process.env.DBUS_SESSION_BUS_ADDRESS;
  const sockets = new Set<Socket>();
  const notifications: TestDesktop["notifications"] = [];
  const closed: string[] = [];

  function respond({ serial: replyTo, member, body }: ReadMessage): Buffer {
    const reply = { type: messageTypes.reply, serial: 1, replyTo };
    const [signature, responseBody] = responses[member ?? ""] ?? [];
    if (responseBody) return writeMessage({ ...reply, signature }, responseBody.bytes);
    if (member === "CloseNotification") closed.push(notifications[body.uint32() - 1]!.title);
    if (member !== "Notify") return writeMessage(reply);
    const [, replaced, , title, text] = [body.text(), body.uint32(), body.text(), body.text(), body.text()] as const;
    const id = replaced || notifications.length + 1;
    notifications[id - 1] = { title, body: text };
    return writeMessage({ ...reply, signature: "u" }, new BusWriter().uint32(id).bytes);
  }

  const server = createServer((line) => {
    let unread = Buffer.alloc(0);
    let isIn = false;
    sockets.add(line);
    line.on("error", () => undefined);
    line.on("close", () => sockets.delete(line));
    line.on("data", (part) => {
      unread = Buffer.concat([unread, part]);
      while (!isIn) {
        const end = unread.indexOf("\r\n");
        if (end < 0) return;
        const command = unread.toString("latin1", 0, end);
        unread = unread.subarray(end + 2);
        isIn = command === "BEGIN";
        if (!isIn) line.write(`${authenticate(command)}\r\n`);
      }
      for (let next = readMessage(unread); next; next = readMessage(unread)) {
        unread = unread.subarray(next.end);
        line.write(respond(next.message));
      }
    });
  });
  const path = join(folder, "bus");
  await new Promise<void>((done) => server.listen(path, done));
  process.env.DBUS_SESSION_BUS_ADDRESS = `unix:path=${path}`;

  return {
    notifications,
    closed,
    tap(title) {
      const id = notifications.findLastIndex((notice) => notice.title === title) + 1;
      const source = { path: "/org/freedesktop/Notifications", interface: service, sender: owner };
      const signal = { type: messageTypes.signal, serial: 1, ...source, member: "ActionInvoked" };
      const tapSignal = writeMessage({ ...signal, signature: "us" }, new BusWriter().uint32(id).text("default").bytes);
      // A signal goes to every program on the bus.
      for (const line of sockets) line.write(tapSignal);
    },
    end() {
      if (before === undefined) delete process.env.DBUS_SESSION_BUS_ADDRESS;
      else process.env.DBUS_SESSION_BUS_ADDRESS = before;
      for (const line of sockets) line.destroy();
      return new Promise((done) => server.close(() => done()));
    },
  };
}
