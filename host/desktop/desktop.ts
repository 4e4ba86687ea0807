import { BusWriter, type ReceivedBusMessage } from "./bus_message.ts";
import { addMatchCall, type BusCall, helloCall, SessionBus } from "./session_bus.ts";

/** How long the host waits for a tap on a notification. The desktop may show the notification for longer. */
const maxTapWaitMs = 600_000;
const maxLiveUpdateTapWaitMs = 6 * 3_600_000;
/** Maximum time for the desktop's notification service to answer. */
const busTimeoutMs = 5000;

const notificationServiceName = "org.freedesktop.Notifications";
const notificationServiceCallTarget = {
  destination: notificationServiceName,
  path: "/org/freedesktop/Notifications",
  interface: notificationServiceName,
};
const notifyCall: BusCall = { ...notificationServiceCallTarget, member: "Notify", signature: "susssasa{sv}i" };
const closeNotificationCall: BusCall = {
  ...notificationServiceCallTarget,
  member: "CloseNotification",
  signature: "u",
};
const serverInformationCall: BusCall = { ...notificationServiceCallTarget, member: "GetServerInformation" };
/** Ids and labels of the actions: a tap on the notification itself, and a button in it. */
const notificationActions = ["default", "Open", "open", "Open"];
/** Lets the desktop decide how long the notification stays on screen. */
const timeoutSetByDesktop = -1;

/** Encodes a notification. `isQuiet`: it doesn't pop up. */
function encodeNotifyCallArguments(title: string, body: string, isQuiet: boolean, replacedId = 0): Buffer {
  // The notification service reads the body as markup. Some services refuse an empty title.
  const escapedBody = body.replaceAll("&", "&amp;").replaceAll("<", "&lt;");
  const noIcon = "";
  const writer = new BusWriter().writeText("Zendra Kuvo").writeUint32(replacedId).writeText(noIcon);
  writer.writeText(title || "Zendra Kuvo").writeText(escapedBody);
  writer.writeArray(4, () => {
    for (const text of notificationActions) writer.writeText(text);
  });
  const writeHints = () => void (isQuiet && writer.writeText("urgency").writeSignature("y").writeByte(0));
  return writer.writeArray(8, writeHints).writeUint32(timeoutSetByDesktop).bytes;
}

export interface DesktopNotificationHandle {
  /** Resolves with true after a tap, and with false if the notification ended in another way. */
  wasTappedPromise: Promise<boolean>;
  /** Changes the text in place, without a new popup. */
  updateText(title: string, body: string): Promise<unknown>;
  close(): Promise<unknown>;
}

/**
 * Shows notifications on a Linux desktop, if there is one. Pushes to the computer's browser can't replace this class:
 * Firefox and Chromium end with their last window and receive none until the user starts them again. Uses the session
 * bus instead of a command, as other accounts can read a command's arguments.
 */
export class Desktop {
  private readonly _shutdownSignal: AbortSignal;

  constructor(shutdownSignal: AbortSignal) {
    this._shutdownSignal = shutdownSignal;
  }

  async canShowNotifications(): Promise<boolean> {
    return (await this._callService(serverInformationCall)) !== null;
  }

  /**
   * Shows a notification. Null: there is no desktop or no notification service. A live notification doesn't pop up and
   * stays for longer.
   */
  async showNotification(title: string, body: string, isLive = false): Promise<DesktopNotificationHandle | null> {
    const doneController = new AbortController();
    const tapResult = Promise.withResolvers<boolean>();
    const endEvents: { id: number; isTap: boolean }[] = [];
    let shownId: number | undefined;
    const checkEnd = () => {
      const endEvent = endEvents.find(({ id }) => id === shownId);
      if (endEvent) tapResult.resolve(endEvent.isTap);
    };
    const onSignal = ({ member, interface: senderInterface, bodyReader: messageBody }: ReceivedBusMessage) => {
      if (
        senderInterface !== notificationServiceName ||
        (member !== "ActionInvoked" && member !== "NotificationClosed")
      )
        return;
      endEvents.push({ id: messageBody.readUint32(), isTap: member === "ActionInvoked" });
      checkEnd();
    };
    const endSignal = AbortSignal.any([
      this._shutdownSignal,
      doneController.signal,
      AbortSignal.timeout(isLive ? maxLiveUpdateTapWaitMs : maxTapWaitMs),
    ]);
    const bus = new SessionBus(endSignal, onSignal, () => tapResult.resolve(false));
    const timeout = setTimeout(() => doneController.abort(), busTimeoutMs);
    try {
      await bus.call(helloCall);
      await bus.call(
        addMatchCall,
        new BusWriter().writeText(`type='signal',interface='${notificationServiceName}'`).bytes,
      );
      shownId = (await bus.call(notifyCall, encodeNotifyCallArguments(title, body, isLive))).bodyReader.readUint32();
    } catch {
      doneController.abort();
      return null;
    } finally {
      clearTimeout(timeout);
    }
    const id = shownId;
    checkEnd();
    return {
      wasTappedPromise: tapResult.promise.finally(() => doneController.abort()),
      updateText: (newTitle, newBody) =>
        this._callService(notifyCall, encodeNotifyCallArguments(newTitle, newBody, isLive, id)),
      close: () => this._callService(closeNotificationCall, new BusWriter().writeUint32(id).bytes),
    };
  }

  /** Calls the notification service and returns the answer, or null if there is none. */
  private async _callService(call: BusCall, body?: Buffer): Promise<ReceivedBusMessage | null> {
    const doneController = new AbortController();
    const endSignal = AbortSignal.any([this._shutdownSignal, doneController.signal, AbortSignal.timeout(busTimeoutMs)]);
    const bus = new SessionBus(
      endSignal,
      () => undefined,
      () => undefined,
    );
    try {
      await bus.call(helloCall);
      return await bus.call(call, body);
    } catch {
      return null;
    } finally {
      doneController.abort();
    }
  }
}
