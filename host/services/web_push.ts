import { createHash, generateKeyPairSync } from "node:crypto";
import { join } from "node:path";
import { setTimeout as pause } from "node:timers/promises";
import { buildPushPayload } from "@block65/webcrypto-web-push";
import { type BrowserNotice, browserNoticeOf, tagOf } from "../../src/platform/browser_notice.ts";
import type { ShownNotification } from "../../src/platform/notifications.ts";
import { PlatformError } from "../../src/platform/platform_error.ts";
import type { BrowserSubscription, PushWays, WebPush } from "../../src/platform/web_push.ts";
import { toldBody } from "../../src/services/late_notice.ts";
import { clock } from "../../src/utils/clock.ts";
import { readJsonObject } from "../../src/utils/exact_json.ts";
import { errorText, keepOutOfLogs, log } from "../../src/utils/log.ts";
import { unawaited } from "../../src/utils/unawaited.ts";
import { type Browser, type HostContext, oneForEach } from "../context.ts";
import { SmallStore } from "../files/small_store.ts";
import { backgroundWork } from "./background_work.ts";
import { createSecure } from "./secure_file.ts";

/** An alert that is older says nothing of the game any more; whoever opens the app finds it in the tray. */
const usefulMs = 3_600_000;
const requestMs = 10_000;
const firstWaitMs = 5000;
const longestWaitMs = 60_000;
/** A push has room for 4 kB, and a phone shows less. */
const mostLetters = { title: 100, body: 500 };
const mostTakenBack = 10;

const keysName = "webPushKeys";

interface Keys {
  publicKey: string;
  privateKey: string;
}
interface Subscriber extends BrowserSubscription {
  isHere: boolean;
  /** Its push service turned the last alert away. */
  isRefused: boolean;
  /** Nothing arrives there any more, until the browser tells of its next address. */
  isGone?: boolean;
  /** The hash of what its worker shows. */
  key?: string;
}
/** Alerts by their tag, the oldest first. */
type Waiting = Map<string, ShownNotification>;

function newKeys(): Keys {
  const { x, y, d } = generateKeyPairSync("ec", { namedCurve: "P-256" }).privateKey.export({ format: "jwk" });
  const point = Buffer.concat([Buffer.from([4]), Buffer.from(x!, "base64url"), Buffer.from(y!, "base64url")]);
  return { publicKey: point.toString("base64url"), privateKey: d! };
}

/** Brings alerts to the browsers that are signed in, through each one's push service. */
export class WebPushes implements WebPush {
  private readonly _context: HostContext;
  /** By the browser's id. */
  private readonly _subscribers: SmallStore<Subscriber>;
  private readonly _waiting = new Map<string, Waiting>();
  /** Tags of alerts that nobody needs any more. A browser may still show them: it learns of it by its next push. */
  private readonly _takenBack = new Set<string>();
  private readonly _ended = new AbortController();
  private _keys: Promise<Keys> | undefined;

  constructor(context: HostContext) {
    this._context = context;
    this._subscribers = new SmallStore(join(context.folder, "host", "push_subscriptions.json"));
    context.on("notification.gone", (one) => this._takeBack(tagOf(one)));
    context.atEnd(() => this._ended.abort());
    unawaited(this.forgetSignedOut(), "push subscriptions");
  }

  async ways(): Promise<PushWays> {
    const browser = this._context.browserInUse();
    const desktop = (await backgroundWork(this._context).desktop?.showsNotices()) ?? false;
    if (desktop && browser?.isHere) return { key: null, atComputer: true };
    const subscribers = [...(await this._subscribers.read()).values()];
    const { publicKey } = await this._ownKeys();
    return { key: publicKey, atComputer: desktop || subscribers.some(({ isHere, isGone }) => isHere && !isGone) };
  }

  async subscribe({ endpoint, keys }: BrowserSubscription, workerKey?: string) {
    const browser = this._context.browserInUse();
    if (!browser || !isPushService(endpoint)) throw new PlatformError("refused", "This is no push service");
    const { id, isHere } = browser;
    const { p256dh, auth } = keys;
    const key = workerKey && hash(workerKey);
    return this._subscribers.change((all) => {
      const isRefused = [...all.values()].some((one) => one.endpoint === endpoint && one.isRefused);
      for (const [other, one] of all) {
        // Signed in anew, a browser is the same; and a computer with several needs to say it only once.
        if (one.endpoint === endpoint || (key && one.key === key) || (isHere && one.isHere)) all.delete(other);
      }
      all.set(id, { endpoint, keys: { p256dh, auth }, isHere, isRefused, key });
      return !isRefused;
    });
  }

  /** A worker tells of its browser's next subscription. Null: alerts don't go to that browser, or it isn't let in. */
  async renew(workerKey: string, text: string): Promise<object | null> {
    const key = hash(workerKey);
    const [id] = [...(await this._subscribers.read())].find(([, one]) => one.key === key) ?? [];
    if (!id || !this._context.isLetIn(id)) return null;
    const sent = readJsonObject(text);
    const endpoint = sent.text("endpoint");
    if (!isPushService(endpoint)) return null;
    const keys = { p256dh: sent.object("keys").text("p256dh"), auth: sent.object("keys").text("auth") };
    await this._subscribers.change((all) => {
      const known = all.get(id);
      if (known) all.set(id, { ...known, endpoint, keys, isRefused: false, isGone: false });
    });
    return {};
  }

  /** Pushes to those browsers that are meant. Each has its own line, so that none waits for another's push service. */
  async send(one: ShownNotification, isMeant: (browser: Browser) => boolean) {
    const tag = tagOf(one);
    this._takenBack.delete(tag);
    for (const [id, { isHere, isGone }] of await this._subscribers.read()) {
      if (isGone || !isMeant({ id, isHere })) continue;
      const waiting = this._waiting.get(id);
      if (waiting) {
        waiting.delete(tag);
        waiting.set(tag, one);
        continue;
      }
      const line: Waiting = new Map([[tag, one]]);
      this._waiting.set(id, line);
      unawaited(this._deliver(id, line), "push");
    }
  }

  async forgetSignedOut() {
    const isOut = (id: string) => !this._context.isLetIn(id);
    if (![...(await this._subscribers.read()).keys()].some(isOut)) return;
    await this._subscribers.change((all) => {
      for (const id of [...all.keys()].filter(isOut)) all.delete(id);
    });
  }

  private _takeBack(tag: string) {
    for (const waiting of this._waiting.values()) waiting.delete(tag);
    this._takenBack.add(tag);
    for (const old of [...this._takenBack].slice(0, -mostTakenBack)) this._takenBack.delete(old);
  }

  private async _deliver(id: string, waiting: Waiting) {
    let waitMs = firstWaitMs;
    try {
      for (let next = first(waiting); next && !this._ended.signal.aborted; next = first(waiting)) {
        const [tag, one] = next;
        const subscriber = this._context.isLetIn(id) ? (await this._subscribers.read()).get(id) : undefined;
        if (!subscriber || subscriber.isGone) return;
        const outcome = await this._post(subscriber, one).catch(failed);
        if (typeof outcome === "number") {
          await pause(outcome || waitMs, undefined, { ref: false, signal: this._ended.signal }).catch(() => undefined);
          waitMs = Math.min(waitMs * 2, longestWaitMs);
          continue;
        }
        waitMs = firstWaitMs;
        // A newer one may have taken its place meanwhile.
        if (waiting.get(tag) === one) waiting.delete(tag);
        if (outcome) await this._note(id, subscriber, outcome);
      }
    } finally {
      this._waiting.delete(id);
    }
  }

  private async _note(id: string, subscriber: Subscriber, outcome: "taken" | "refused" | "gone") {
    const isRefused = outcome === "refused";
    if (outcome !== "gone" && subscriber.isRefused === isRefused) return;
    await this._subscribers.change((all) => {
      const now = all.get(id);
      // It may have another subscription by now. With the same one it only told of itself again.
      if (now?.endpoint !== subscriber.endpoint) return;
      all.set(id, outcome === "gone" ? { ...now, isGone: true } : { ...now, isRefused });
    });
  }

  /** A number: it is to be tried again, after so many ms at the earliest. Nothing: it is too old. */
  private async _post({ endpoint, keys }: Subscriber, one: ShownNotification) {
    const seconds = Math.ceil((one.shownAt + usefulMs - clock.now()) / 1000);
    if (seconds <= 0) return undefined;
    keepOutOfLogs(endpoint);
    const notice = noticeFor(one);
    const request = await buildPushPayload(
      {
        data: JSON.stringify({ ...notice, takenBack: [...this._takenBack] }),
        options: { ttl: seconds, urgency: isQuiet(one) ? "normal" : "high", topic: topicOf(notice.tag) },
      },
      { endpoint, keys, expirationTime: null },
      { ...(await this._ownKeys()), subject: this._context.config.contact },
    );
    const signal = AbortSignal.any([this._ended.signal, AbortSignal.timeout(requestMs)]);
    // Redirected, it would go wherever a stranger says.
    const answer = await fetch(endpoint, { ...request, redirect: "manual", signal }).catch(failed);
    if (!answer) return 0;
    const { status, ok, headers } = answer;
    const said = (await answer.text().catch(() => "")).slice(0, 300);
    if (ok) return "taken";
    if (status === 404 || status === 410) return "gone";
    log(`push: ${status} ${said}`, "host");
    const isBusy = status === 429 || status >= 500;
    return isBusy ? Math.min(Number(headers.get("retry-after")) * 1000 || 0, usefulMs) : "refused";
  }

  private _ownKeys(): Promise<Keys> {
    this._keys ??= (async () => {
      const secure = createSecure(this._context);
      const stored = await secure.get(keysName);
      if (stored !== null) return JSON.parse(stored);
      const fresh = newKeys();
      await secure.set(keysName, JSON.stringify(fresh));
      return fresh;
    })().catch((error) => {
      this._keys = undefined;
      throw error;
    });
    return this._keys;
  }
}

const isQuiet = ({ channel: { importance } }: ShownNotification) => importance === "min" || importance === "low";

/** As a browser shows it with its page closed. */
export function noticeFor(one: ShownNotification): BrowserNotice {
  const title = one.title.slice(0, mostLetters.title);
  const body = toldBody(one).slice(0, mostLetters.body);
  return browserNoticeOf({ ...one, title, body }, isQuiet(one) || one.channel.sound === false);
}

const isPushService = (endpoint: string) => /^https:/.test(endpoint);
const hash = (text: string) => createHash("sha256").update(text).digest("base64url");
const first = (waiting: Waiting) => waiting.entries().next().value;
const failed = (error: unknown) => void log(`push: ${errorText(error)}`, "host");
/** What its push service replaces while the browser is away. Everybody on the way can read it. */
const topicOf = (tag: string) => hash(tag).slice(0, 32);

/** The one sender of this host. */
export const webPushOf = oneForEach((context) => new WebPushes(context));
