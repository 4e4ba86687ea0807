import { BusWriter, type ReadMessage } from "./bus_message.ts";
import { addMatch, type BusCall, hello, SessionBus } from "./session_bus.ts";

/** How long the host waits for a tap on a notification. The desktop may show the notification for longer. */
const maxTapWaitMs = 600_000;
const maxLiveTapWaitMs = 6 * 3_600_000;
/** Maximum time for the desktop's notification service to answer. */
const timeoutMs = 5000;

const service = "org.freedesktop.Notifications";
const serviceAddress = { destination: service, path: "/org/freedesktop/Notifications", interface: service };
const notify: BusCall = { ...serviceAddress, member: "Notify", signature: "susssasa{sv}i" };
const closeNotification: BusCall = { ...serviceAddress, member: "CloseNotification", signature: "u" };
const getServerInformation: BusCall = { ...serviceAddress, member: "GetServerInformation" };
/** Ids and labels of the actions: a tap on the notification itself, and a button in it. */
const actions = ["default", "Open", "open", "Open"];
const defaultDuration = -1;

/** Encodes a notification. A quiet one doesn't pop up. */
function encodeNotification(title: string, body: string, isQuiet: boolean, replaced = 0): Buffer {
  // The notification service reads the body as markup. Some services refuse an empty title.
  const escapedBody = body.replaceAll("&", "&amp;").replaceAll("<", "&lt;");
  const noIcon = "";
  const writer = new BusWriter().text("Zendra Kuvo").uint32(replaced).text(noIcon);
  writer.text(title || "Zendra Kuvo").text(escapedBody);
  writer.array(4, () => {
    for (const text of actions) writer.text(text);
  });
  const hints = () => void (isQuiet && writer.text("urgency").signature("y").byte(0));
  return writer.array(8, hints).uint32(defaultDuration).bytes;
}

export interface DesktopNotification {
  /** Resolves with true after a tap, and with false if the notification ended in another way. */
  tapped: Promise<boolean>;
  /** Changes the text in place, without a new popup. */
  update(title: string, body: string): Promise<unknown>;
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

  async canShowNotifications(): Promise<boolean> {
    return (await this._call(getServerInformation)) !== null;
  }

  /**
   * Shows a notification. Null: there is no desktop or no notification service. A live notification doesn't pop up and
   * stays for longer.
   */
  async show(title: string, body: string, isLive = false): Promise<DesktopNotification | null> {
    const done = new AbortController();
    const tapped = Promise.withResolvers<boolean>();
    const endEvents: { id: number; isTap: boolean }[] = [];
    let shown: number | undefined;
    const checkEnd = () => {
      const endEvent = endEvents.find(({ id }) => id === shown);
      if (endEvent) tapped.resolve(endEvent.isTap);
    };
    const onSignal = ({ member, interface: from, body: told }: ReadMessage) => {
      if (from !== service || (member !== "ActionInvoked" && member !== "NotificationClosed")) return;
      endEvents.push({ id: told.uint32(), isTap: member === "ActionInvoked" });
      checkEnd();
    };
    const until = AbortSignal.any([
      this._ended,
      done.signal,
      AbortSignal.timeout(isLive ? maxLiveTapWaitMs : maxTapWaitMs),
    ]);
    const bus = new SessionBus(until, onSignal, () => tapped.resolve(false));
    const timeout = setTimeout(() => done.abort(), timeoutMs);
    try {
      await bus.call(hello);
      await bus.call(addMatch, new BusWriter().text(`type='signal',interface='${service}'`).bytes);
      shown = (await bus.call(notify, encodeNotification(title, body, isLive))).body.uint32();
    } catch {
      done.abort();
      return null;
    } finally {
      clearTimeout(timeout);
    }
    const id = shown;
    checkEnd();
    return {
      tapped: tapped.promise.finally(() => done.abort()),
      update: (newTitle, newBody) => this._call(notify, encodeNotification(newTitle, newBody, isLive, id)),
      close: () => this._call(closeNotification, new BusWriter().uint32(id).bytes),
    };
  }

  /** Calls the notification service and returns the answer, or null if there is none. */
  private async _call(call: BusCall, body?: Buffer): Promise<ReadMessage | null> {
    const done = new AbortController();
    const until = AbortSignal.any([this._ended, done.signal, AbortSignal.timeout(timeoutMs)]);
    const bus = new SessionBus(
      until,
      () => undefined,
      () => undefined,
    );
    try {
      await bus.call(hello);
      return await bus.call(call, body);
    } catch {
      return null;
    } finally {
      done.abort();
    }
  }
}
