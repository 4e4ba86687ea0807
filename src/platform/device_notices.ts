import type { ValueStream } from "../utils/value_stream.ts";
import type { NotificationResponse, ShownNotification } from "./notifications.ts";

/** "ask": the player hasn't decided yet. `why` is for the player, and `remedy` a page that shows what to do about it. */
export type NoticesState = { is: "on" | "ask" } | { is: "refused" | "impossible"; why: string; remedy?: string };

/** The notifications of the device in the player's hand; the page shows them itself. */
export interface DeviceNotices {
  readonly state: ValueStream<NoticesState>;
  readonly isOn: boolean;
  readonly pageIsHidden: boolean;
  /** Asks the player. Only from a button that says what for. */
  ask(): Promise<void>;
  /** Sets who hears of taps, also of one that opened the page. */
  onTap(answer: (response: NotificationResponse) => void): void;
  /** `silent`: the app gives sound and vibration itself. */
  show(one: ShownNotification, silent: boolean): Promise<void>;
  close(one: { purpose: string; id: number }): Promise<void>;
  closeAll(): Promise<void>;
}
