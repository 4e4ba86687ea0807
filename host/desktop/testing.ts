import { createServer, type Socket } from "node:net";
import { join } from "node:path";
import { BusWriter, messageTypes, type ReadMessage, readMessage, writeMessage } from "./bus_message.ts";

const service = "org.freedesktop.Notifications";

export interface TestDesktop {
  /** Titles and texts of all notices so far; the first has the id 1. */
  notices: { title: string; body: string }[];
  /** The player taps the notice with this title. */
  tap(title: string): void;
  end(): Promise<void>;
}

/** A desktop that only this process and those it starts know of: the session bus and its notification service in one. */
export async function startDesktop(folder: string): Promise<TestDesktop> {
  const before = process.env.DBUS_SESSION_BUS_ADDRESS;
  const lines = new Set<Socket>();
  const notices: TestDesktop["notices"] = [];

  function answer({ serial: replyTo, member, body }: ReadMessage): Buffer {
    const reply = { type: messageTypes.reply, serial: 1, replyTo };
    if (member === "Hello") return writeMessage({ ...reply, signature: "s" }, new BusWriter().text(":1.1").bytes);
    if (member !== "Notify") return writeMessage(reply);
    const [, , , title, text] = [body.text(), body.uint32(), body.text(), body.text(), body.text()] as const;
    notices.push({ title, body: text });
    return writeMessage({ ...reply, signature: "u" }, new BusWriter().uint32(notices.length).bytes);
  }

  const server = createServer((line) => {
    let unread = Buffer.alloc(0);
    let isIn = false;
    lines.add(line);
    line.on("error", () => undefined);
    line.on("close", () => lines.delete(line));
    line.on("data", (part) => {
      unread = Buffer.concat([unread, part]);
      if (!isIn) {
        const begin = unread.indexOf("BEGIN\r\n");
        if (begin < 0) return void line.write("OK 0\r\n");
        isIn = true;
        unread = unread.subarray(begin + 7);
      }
      for (let next = readMessage(unread); next; next = readMessage(unread)) {
        unread = unread.subarray(next.end);
        line.write(answer(next.message));
      }
    });
  });
  const path = join(folder, "bus");
  await new Promise<void>((done) => server.listen(path, done));
  process.env.DBUS_SESSION_BUS_ADDRESS = `unix:path=${path}`;

  return {
    notices,
    tap(title) {
      const id = notices.findLastIndex((notice) => notice.title === title) + 1;
      const signal = { type: messageTypes.signal, serial: 1, path: "/", interface: service, member: "ActionInvoked" };
      const told = writeMessage({ ...signal, signature: "us" }, new BusWriter().uint32(id).text("default").bytes);
      // Every program on the bus hears of it.
      for (const line of lines) line.write(told);
    },
    end() {
      if (before === undefined) delete process.env.DBUS_SESSION_BUS_ADDRESS;
      else process.env.DBUS_SESSION_BUS_ADDRESS = before;
      for (const line of lines) line.destroy();
      return new Promise((done) => server.close(() => done()));
    },
  };
}
