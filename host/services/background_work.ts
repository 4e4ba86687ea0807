import type { PushMessage } from "../../src/platform/background.ts";
import type { ShownNotification } from "../../src/platform/notifications.ts";
import { chatPurpose } from "../../src/services/chat_notifications.ts";
import { pushPurpose } from "../../src/services/push_notifications.ts";
import { type Browser, oneForEach } from "../context.ts";
import type { Desktop } from "../desktop/notice.ts";

/** What the host runs by itself while no page is open. */
export interface BackgroundWork {
  /** A push arrived. */
  push(message: PushMessage): Promise<void>;
  /** A named task is due. False: it failed. */
  task(taskName: string, input: Record<string, string>): Promise<boolean>;
  /** Asks the game anything: by its answer the clock is set. */
  askGame(): Promise<unknown>;
  /** Shows notices on this computer, when it can. */
  desktop: Desktop;
  /** The browser that shows the push of this moment by itself, since its push service brought it. */
  shownBy: Browser | undefined;
  /** The player tapped a notice there: brings the app up. */
  openApp(): void;
}

/** Empty until `startBackground` has filled it. */
export const backgroundWork = oneForEach((): Partial<BackgroundWork> => ({}));

/** Whether a push brought it, also one that an open page took. */
export const isOfPush = ({ purpose }: ShownNotification) => ["push", pushPurpose, chatPurpose].includes(purpose);
