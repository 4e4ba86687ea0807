import type { ShownNotification } from "./notifications.ts";

/**
 * A notification in the form that browsers expect. The client shows it, or its service worker when it arrives as a
 * push. Both add the icon, which would take up most of a push.
 */
export interface WebNotification {
  title: string;
  body: string;
  /** A new notification replaces the one with the same tag. */
  tag: string;
  renotify: boolean;
  silent: boolean;
  vibrate?: number[];
  timestamp: number;
  actions: { action: string; title: string }[];
  /** Identifies the notification when the user taps it. */
  data: {
    purpose: string;
    id: number;
    ongoing?: boolean;
    /** Where a tap opens the app if the host's computer no longer has the address of this browser's page. */
    newAppUrl?: string;
  };
}

export const getNotificationTag = ({ purpose, id }: { purpose: string; id: number }) => `${purpose} ${id}`;

export function toWebNotification(one: ShownNotification, silent: boolean): WebNotification {
  const { purpose, id, title, body, ongoing, shownAt, channel, actions = [] } = one;
  return {
    title: title || "Zendra Kuvo",
    body,
    tag: getNotificationTag(one),
    renotify: !silent,
    silent,
    // Adds an empty vibration, as the browser's patterns begin with a vibration and the app's with a pause.
    ...(!silent && channel.vibration && { vibrate: [0, ...channel.vibration] }),
    timestamp: shownAt,
    // Leaves out actions with a typed reply, which is only possible in the app's own tray.
    actions: actions
      .filter(({ inputLabel }) => !inputLabel)
      .map((action) => ({ action: action.id, title: action.title })),
    data: { purpose, id, ongoing },
  };
}
