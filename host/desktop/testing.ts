import { createServer, type Socket } from "node:net";
import { join } from "node:path";
import {
  BusWriter,
  busMessageTypes,
  decodeFirstCompleteBusMessage,
  encodeBusMessage,
  type ReceivedBusMessage,
} from "./bus_message.ts";

const notificationServiceName = "org.freedesktop.Notifications";

export interface TestDesktop {
  /** Titles and texts of all notifications so far. The first one has the id 1. */
  notifications: { title: string; body: string }[];
  /** Titles of the notifications that programs have closed. */
  closedTitles: string[];
  /** Simulates a tap on the notification with this title. */
  tapNotification(title: string): void;
  end(): Promise<void>;
}

const createWriterWithTexts = (...all: string[]) => all.reduce((writer, one) => writer.writeText(one), new BusWriter());
const notificationServiceOwner = ":1.2";
const notificationCapabilitiesBody = new BusWriter();
notificationCapabilitiesBody.writeArray(4, () => notificationCapabilitiesBody.writeText("body").writeText("actions"));
/** Responses to the calls that programs make before they show notifications, by method. */
const responsesByMember: Record<string, [signature: string, body: BusWriter]> = {
  Hello: ["s", createWriterWithTexts(":1.1")],
  GetNameOwner: ["s", createWriterWithTexts(notificationServiceOwner)],
  StartServiceByName: ["u", new BusWriter().writeUint32(2)],
  GetServerInformation: ["ssss", createWriterWithTexts("test", "test", "1", "1.2")],
  GetCapabilities: ["as", notificationCapabilitiesBody],
};

/** Answers one line of a program's authentication. */
function getAuthenticationAnswer(line: string): string {
  if (line === "AUTH EXTERNAL") return "DATA";
  if (line === "NEGOTIATE_UNIX_FD") return "ERROR";
  return line.endsWith("AUTH") ? "REJECTED EXTERNAL" : `OK ${"0".repeat(32)}`;
}

/**
 * Starts a simulated desktop: the session bus and its notification service. Only this process and its child processes
 * use them.
 */
export async function startTestDesktop(folder: string): Promise<TestDesktop> {
  const previousBusAddress = process.env.DBUS_SESSION_BUS_ADDRESS;
  const sockets = new Set<Socket>();
  const notifications: TestDesktop["notifications"] = [];
  const closedTitles: string[] = [];

  function respond({ serial: replyTo, member, bodyReader }: ReceivedBusMessage): Buffer {
    const reply = { type: busMessageTypes.reply, serial: 1, replyTo };
    const [signature, responseBody] = responsesByMember[member ?? ""] ?? [];
    if (responseBody) return encodeBusMessage({ ...reply, signature }, responseBody.bytes);
    if (member === "CloseNotification") closedTitles.push(notifications[bodyReader.readUint32() - 1]!.title);
    if (member !== "Notify") return encodeBusMessage(reply);
    const [, replacedId, , title, text] = [
      bodyReader.readText(),
      bodyReader.readUint32(),
      bodyReader.readText(),
      bodyReader.readText(),
      bodyReader.readText(),
    ] as const;
    const id = replacedId || notifications.length + 1;
    notifications[id - 1] = { title, body: text };
    return encodeBusMessage({ ...reply, signature: "u" }, new BusWriter().writeUint32(id).bytes);
  }

  const server = createServer((socket) => {
    let unreadBytes = Buffer.alloc(0);
    let isAuthenticated = false;
    sockets.add(socket);
    socket.on("error", () => undefined);
    socket.on("close", () => sockets.delete(socket));
    socket.on("data", (chunk) => {
      unreadBytes = Buffer.concat([unreadBytes, chunk]);
      while (!isAuthenticated) {
        const end = unreadBytes.indexOf("\r\n");
        if (end < 0) return;
        const command = unreadBytes.toString("latin1", 0, end);
        unreadBytes = unreadBytes.subarray(end + 2);
        isAuthenticated = command === "BEGIN";
        if (!isAuthenticated) socket.write(`${getAuthenticationAnswer(command)}\r\n`);
      }
      for (
        let decodedMessage = decodeFirstCompleteBusMessage(unreadBytes);
        decodedMessage;
        decodedMessage = decodeFirstCompleteBusMessage(unreadBytes)
      ) {
        unreadBytes = unreadBytes.subarray(decodedMessage.end);
        socket.write(respond(decodedMessage.message));
      }
    });
  });
  const path = join(folder, "bus");
  await new Promise<void>((done) => server.listen(path, done));
  process.env.DBUS_SESSION_BUS_ADDRESS = `unix:path=${path}`;

  return {
    notifications,
    closedTitles,
    tapNotification(title) {
      const id = notifications.findLastIndex((notification) => notification.title === title) + 1;
      const senderFields = {
        path: "/org/freedesktop/Notifications",
        interface: notificationServiceName,
        sender: notificationServiceOwner,
      };
      const signal = { type: busMessageTypes.signal, serial: 1, ...senderFields, member: "ActionInvoked" };
      const tapSignal = encodeBusMessage(
        { ...signal, signature: "us" },
        new BusWriter().writeUint32(id).writeText("default").bytes,
      );
      // Sends the signal to every program on the bus.
      for (const socket of sockets) socket.write(tapSignal);
    },
    end() {
      if (previousBusAddress === undefined) delete process.env.DBUS_SESSION_BUS_ADDRESS;
      else process.env.DBUS_SESSION_BUS_ADDRESS = previousBusAddress;
      for (const socket of sockets) socket.destroy();
      return new Promise((done) => server.close(() => done()));
    },
  };
}
