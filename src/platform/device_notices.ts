import type { ValueStream } from "../utils/value_stream.ts";
import type { NotificationResponse, ShownNotification } from "./notifications.ts";
import type { WebPush } from "./web_push.ts";

/**
 * "on": alerts come to this device, also with no page open; "while open": only with one; "ask": the player hasn't decided
 * yet. `why` is for the player, and `remedy` a page that shows what to do about it.
 */
export type NoticesState =
  { is: "on" | "ask" } | { is: "while open" | "refused" | "impossible"; why: string; remedy?: string };

type Named = Pick<ShownNotification, "purpose" | "id">;

/** The notifications of the device in the player's hand; the page shows them itself, and its worker once it is closed. */
export interface DeviceNotices {
  readonly state: ValueStream<NoticesState>;
  /** It shows what an open page gives it. */
  readonly isOn: boolean;
  readonly pageIsHidden: boolean;
  /** Lets the host push to this device. */
  connect(host: WebPush): void;
  /** Resolves once the state is that of what the player last decided. */
  settled(): Promise<void>;
  /** Asks the player. Only from a button that says what for. */
  ask(): Promise<void>;
  /** Asks a player who was never asked on this device. Only within their tap: browsers keep the question back else. */
  askOnce(): Promise<void>;
  /** The player has just tapped a notification, and the app hasn't followed yet. */
  isTapped(): Promise<boolean>;
  /** Sets who hears of taps, also of one that opened the page. */
  onTap(answer: (response: NotificationResponse) => Promise<void>): void;
  /** `silent`: the app gives sound and vibration itself. */
  show(one: ShownNotification, silent: boolean): Promise<void>;
  close(one: Named): Promise<void>;
  closeAll(): Promise<void>;
  closeUnless(isWanted: (one: Named) => boolean): Promise<void>;
}
