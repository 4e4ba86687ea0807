import type { ShownNotification } from "./notifications.ts";

/** A notification as browsers take it: from a page, and from the worker that gets it pushed. */
export interface BrowserNotice {
  title: string;
  body: string;
  /** One with the same tag is replaced. */
  tag: string;
  renotify: boolean;
  silent: boolean;
  vibrate?: number[];
  icon: string;
  timestamp: number;
  actions: { action: string; title: string }[];
  /** For the tap on it. */
  data: { purpose: string; id: number; ongoing?: boolean };
}

export const tagOf = ({ purpose, id }: { purpose: string; id: number }) => `${purpose} ${id}`;

export function browserNoticeOf(one: ShownNotification, silent: boolean): BrowserNotice {
  const { purpose, id, title, body, ongoing, shownAt, channel, actions = [] } = one;
  return {
    title: title || "Zendra Kuvo",
    body,
    tag: tagOf(one),
    renotify: !silent,
    silent,
    // The app's patterns begin with a wait, the browser's with a vibration.
    ...(!silent && channel.vibration && { vibrate: [0, ...channel.vibration] }),
    icon: "/images/icon-192.png",
    timestamp: shownAt,
    // A typed answer is given in the app's own tray.
    actions: actions
      .filter(({ inputLabel }) => !inputLabel)
      .map((action) => ({ action: action.id, title: action.title })),
    data: { purpose, id, ongoing },
  };
}
