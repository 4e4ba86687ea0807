import { the } from "../../config/registry.ts";
import type { PushMessage } from "../../platform/background.ts";
import { platform } from "../../platform/platform.ts";
import { chatMessageOf } from "../../services/chat_notifications.ts";
import { notificationOf, pushPurpose, showNotificationBoth } from "../../services/push_notifications.ts";
import { clock } from "../../utils/clock.ts";

const closeMs = 2000;
const spacingMs = 8000;
const firstNumber = 900;
const lastNumber = 990;

/** Turns the pushes that come while a page is open into notifications: repeats are dropped, bursts are drawn out. */
export class PushIntake {
  private _last: { text: string; at: number } | undefined;
  private _burst = 0;
  private _number: number | undefined;
  /** Asked for once: of several pushes that come meanwhile each needs a number of its own. */
  private _before: Promise<number> | undefined;

  start() {
    platform().answer("push", async (push, until) => {
      // The page slept, and the player was told without it.
      if (clock.now() >= until) return false;
      await this.take(push);
      return true;
    });
  }

  /** Done once the host has it: it tells of what a page that goes away meanwhile doesn't. */
  async take(push: PushMessage) {
    const { data, notification } = push;
    if (data.sendbird !== undefined) {
      const message = chatMessageOf(push);
      if (message) await the("SendbirdController").onMessageReceived(message);
      return;
    }
    const { title = "", body = "" } = notification ?? {};
    // What is written in the cloud's console has its words only there, and notes of the console's own as data.
    const content = { title, body, ...data };
    // Discreet alerts differ by their titles alone: the energy is "Full", and so is the nerve.
    const text = content.body ? `${content.title}\n${content.body}` : "";
    const last = this._last;
    const now = clock.now();
    this._last = { text, at: now };
    // The player has asked for it and waits, perhaps for the second time.
    const isTest = data.channelId?.includes("Alerts test");
    const isClose = !isTest && last !== undefined && Math.abs(now - last.at) < closeMs;
    if (isClose && text !== "" && text === last.text) return;
    const burst = isClose ? this._burst + 1 : 0;
    this._burst = burst;
    const id = await this._nextNumber();
    if (burst === 0) {
      await showNotificationBoth(content, id, push.id);
      return;
    }
    // The host waits, not the page: the player may close it before the time has come.
    const later = await notificationOf(content, id, push.id);
    await platform().notifications.schedule({ ...later, at: now + burst * spacingMs });
  }

  /** Goes on where the last page left off, so that a reload replaces no alert that nobody has read. */
  private async _nextNumber() {
    this._before ??= this._lastNumber().catch((error) => {
      this._before = undefined;
      throw error;
    });
    const before = await this._before;
    const last = this._number ?? before;
    this._number = last >= lastNumber ? firstNumber : last + 1;
    return this._number;
  }

  private async _lastNumber() {
    const { notifications } = platform();
    const held = [...(await notifications.shown()), ...(await notifications.pending())];
    return held.findLast(({ purpose }) => purpose === pushPurpose)?.id ?? firstNumber;
  }
}
