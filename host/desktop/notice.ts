import { BusWriter, type ReadMessage } from "./bus_message.ts";
import { addMatch, type BusCall, hello, SessionBus } from "./session_bus.ts";

/** How long the host waits for a tap on a notification. The desktop may show the notification for longer. */
const longestMs = 600_000;
const longestLiveMs = 6 * 3_600_000;
/** Maximum time for the desktop's notification service to answer. */
const patienceMs = 5000;

const service = "org.freedesktop.Notifications";
const ask = { destination: service, path: "/org/freedesktop/Notifications", interface: service };
const notify: BusCall = { ...ask, member: "Notify", signature: "susssasa{sv}i" };
const closeNotification: BusCall = { ...ask, member: "CloseNotification", signature: "u" };
const getServerInformation: BusCall = { ...ask, member: "GetServerInformation" };
/** Ids and labels of the actions: a tap on the notification itself, and a button in it. */
const actions = ["default", "Open", "open", "Open"];
const asLongAsUsual = -1;

/** Encodes a notification. A quiet one doesn't pop up. */
function noticeOf(title: string, body: string, isQuiet: boolean, replaced = 0): Buffer {
  // The notification service reads the body as markup. Some services refuse an empty title.
  const safe = body.replaceAll("&", "&amp;").replaceAll("<", "&lt;");
  const noIcon = "";
  const writer = new BusWriter().text("Zendra Kuvo").uint32(replaced).text(noIcon);
  writer.text(title || "Zendra Kuvo").text(safe);
  writer.array(4, () => {
    for (const text of actions) writer.text(text);
  });
  const hints = () => void (isQuiet && writer.text("urgency").signature("y").byte(0));
  return writer.array(8, hints).uint32(asLongAsUsual).bytes;
}

export interface DesktopNotice {
  /** Resolves with true after a tap, and with false if the notification ended in another way. */
  tapped: Promise<boolean>;
  /** Changes the text in place, without a new popup. */
  reword(title: string, body: string): Promise<unknown>;
  close(): Promise<unknown>;
}

/**
 * Shows notifications on the computer's desktop, if there is one. Uses the session bus instead of a command, as other
 * accounts can read a command's arguments.
 */
export class Desktop {
  private readonly _ended: AbortSignal;

  constructor(ended: AbortSignal) {
    this._ended = ended;
  }

  async showsNotices(): Promise<boolean> {
    return (await this._call(getServerInformation)) !== null;
  }

  /**
   * Shows a notification. Null: there is no desktop or no notification service. A live notification doesn't pop up and
   * stays for longer.
   */
  async show(title: string, body: string, isLive = false): Promise<DesktopNotice | null> {
    const done = new AbortController();
    const tapped = Promise.withResolvers<boolean>();
    const heard: { id: number; isTap: boolean }[] = [];
    let shown: number | undefined;
    const look = () => {
      const end = heard.find(({ id }) => id === shown);
      if (end) tapped.resolve(end.isTap);
    };
    const hear = ({ member, interface: from, body: told }: ReadMessage) => {
      if (from !== service || (member !== "ActionInvoked" && member !== "NotificationClosed")) return;
      heard.push({ id: told.uint32(), isTap: member === "ActionInvoked" });
      look();
    };
    const until = AbortSignal.any([this._ended, done.signal, AbortSignal.timeout(isLive ? longestLiveMs : longestMs)]);
    const bus = new SessionBus(until, hear, () => tapped.resolve(false));
    const patience = setTimeout(() => done.abort(), patienceMs);
    try {
      await bus.ask(hello);
      await bus.ask(addMatch, new BusWriter().text(`type='signal',interface='${service}'`).bytes);
      shown = (await bus.ask(notify, noticeOf(title, body, isLive))).body.uint32();
    } catch {
      done.abort();
      return null;
    } finally {
      clearTimeout(patience);
    }
    const id = shown;
    look();
    return {
      tapped: tapped.promise.finally(() => done.abort()),
      reword: (newTitle, newBody) => this._call(notify, noticeOf(newTitle, newBody, isLive, id)),
      close: () => this._call(closeNotification, new BusWriter().uint32(id).bytes),
    };
  }

  /** Calls the notification service and returns the answer, or null if there is none. */
  private async _call(call: BusCall, body?: Buffer): Promise<ReadMessage | null> {
    const done = new AbortController();
    const until = AbortSignal.any([this._ended, done.signal, AbortSignal.timeout(patienceMs)]);
    const bus = new SessionBus(
      until,
      () => undefined,
      () => undefined,
    );
    try {
      await bus.ask(hello);
      return await bus.ask(call, body);
    } catch {
      return null;
    } finally {
      done.abort();
    }
  }
}
