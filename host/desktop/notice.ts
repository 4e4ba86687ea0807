import { BusWriter, type ReadMessage } from "./bus_message.ts";
import { addMatch, type BusCall, hello, SessionBus } from "./session_bus.ts";

/** After this long a tap no longer reaches us; the notice stays where the desktop keeps it. */
const longestMs = 600_000;

const service = "org.freedesktop.Notifications";
const notify: BusCall = {
  destination: service,
  path: "/org/freedesktop/Notifications",
  interface: service,
  member: "Notify",
  signature: "susssasa{sv}i",
};
/** The first is a tap on the notice itself, the other a button in it. */
const actions = ["default", "Open", "open", "Open"];
const asLongAsUsual = -1;

function noticeOf(title: string, body: string): Buffer {
  // The service reads the body as markup, and some refuse an empty title.
  const safe = body.replaceAll("&", "&amp;").replaceAll("<", "&lt;");
  const noIcon = "";
  const writer = new BusWriter().text("Zendra Kuvo").uint32(0).text(noIcon);
  writer.text(title || "Zendra Kuvo").text(safe);
  writer.array(4, () => {
    for (const text of actions) writer.text(text);
  });
  return writer.array(8, () => undefined).uint32(asLongAsUsual).bytes;
}

/**
 * Shows the text through the desktop's notification service, when there is one. True: the player tapped it. It goes over
 * the session bus: what a command is given can be read by every user of the machine.
 */
export async function noticeOnDesktop(title: string, body: string, signal: AbortSignal): Promise<boolean> {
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
  const until = AbortSignal.any([signal, done.signal, AbortSignal.timeout(longestMs)]);
  const bus = new SessionBus(until, hear, () => tapped.resolve(false));
  try {
    await bus.ask(hello);
    await bus.ask(addMatch, new BusWriter().text(`type='signal',interface='${service}'`).bytes);
    shown = (await bus.ask(notify, noticeOf(title, body))).body.uint32();
    look();
    return await tapped.promise;
  } catch {
    // There is no such service here, or no desktop at all.
    return false;
  } finally {
    done.abort();
  }
}
