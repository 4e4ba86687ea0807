import { createHash } from "node:crypto";
import { join } from "node:path";
import type { Push, PushMessage } from "../../src/platform/background.ts";
import type { BrowserNotice } from "../../src/platform/browser_notice.ts";
import type { ShownNotification } from "../../src/platform/notifications.ts";
import { PlatformError } from "../../src/platform/platform_error.ts";
import { tellNewAddress } from "../../src/services/background_push.ts";
import { type JsonObject, readJsonObject } from "../../src/utils/exact_json.ts";
import { inTime } from "../../src/utils/in_time.ts";
import { keepOutOfLogs } from "../../src/utils/log.ts";
import { addressOf, CloudClient, cloudOf } from "../cloud/cloud_client.ts";
import { announceInstallation, newInstallationId } from "../cloud/installation.ts";
import { type Browser, type HostContext, oneForEach } from "../context.ts";
import { SmallStore } from "../files/small_store.ts";
import { backgroundWork, isOfPush } from "./background_work.ts";
import { pushOf, receivePush } from "./receive_push.ts";
import { noticeFor } from "./web_push.ts";

interface Registered {
  token: string;
  /** The hash of what its worker shows. */
  key: string;
  isHere: boolean;
  at: number;
}

/** A page that has taken a push shows it without being waited for. */
const shownMs = 1000;
const mostTaken = 50;

const hash = (text: string) => createHash("sha256").update(text).digest("base64url");

/**
 * Pushes of a real cloud project. Its own service brings them to a browser of the player, whose worker hands them to the
 * host: from here on they go the way of all others.
 */
export class BrowserPushes implements Push {
  private readonly _context: HostContext;
  /** By the browser's id. */
  private readonly _browsers: SmallStore<Registered>;
  /** By the message's id: a worker whose line broke hands it over again. */
  private readonly _taken = new Map<string, Promise<BrowserNotice>>();
  private _last: Promise<BrowserNotice | undefined> = Promise.resolve(undefined);

  constructor(context: HostContext) {
    this._context = context;
    this._browsers = new SmallStore(join(context.folder, "host", "push_tokens.json"));
  }

  async token() {
    const known = [...(await this._browsers.read())].filter(([id]) => this._context.isLetIn(id)).map(([, one]) => one);
    // A phone hears of it with its browser closed, too; among several, the one that was used last.
    known.sort((one, other) => Number(one.isHere) - Number(other.isHere) || other.at - one.at);
    const token = known[0]?.token ?? null;
    if (token) keepOutOfLogs(token);
    return token;
  }

  async register(token: string, key: string) {
    const browser = this._context.browserInUse();
    if (!browser) throw new PlatformError("refused", "No page is open");
    keepOutOfLogs(token);
    await this._browsers.change((all) => {
      for (const id of [...all.keys()]) if (!this._context.isLetIn(id)) all.delete(id);
      all.set(browser.id, { token, key: hash(key), isHere: browser.isHere, at: Date.now() });
    });
  }

  async deleteToken() {
    await this._browsers.change((all) => all.clear());
  }

  private async _find(key: string): Promise<[id: string, one: Registered] | null> {
    const hashed = hash(key);
    const found = [...(await this._browsers.read())].find(([, one]) => one.key === hashed);
    return found && this._context.isLetIn(found[0]) ? found : null;
  }

  /** A worker tells of its browser's next subscription, with no page open whose client could get an address for it. */
  async renew(key: string, text: string): Promise<object | null> {
    const found = await this._find(key);
    if (!found) return null;
    const [id, former] = found;
    const before = await this.token();
    const token = await this._addressFor(readJsonObject(text));
    await this._browsers.change((all) => {
      // Meanwhile a page may have got one, or the player may have left.
      if (all.get(id)?.token === former.token) all.set(id, { ...former, token });
    });
    const now = await this.token();
    if (now !== null && now !== before) await tellNewAddress(now);
    return {};
  }

  /** As the cloud's own client gets it, which needs a page. */
  private async _addressFor(subscription: JsonObject): Promise<string> {
    const cloud = cloudOf(this._context);
    const client = new CloudClient(this._context);
    const installation = await announceInstallation(this._context, client, newInstallationId());
    const keys = subscription.object("keys");
    const web = { endpoint: subscription.text("endpoint"), p256dh: keys.text("p256dh"), auth: keys.text("auth") };
    const reply = await client.send({
      url: `${addressOf(cloud, "fcmregistrations.googleapis.com")}/v1/projects/${cloud.projectId}/registrations`,
      headers: { "x-goog-api-key": cloud.apiKey, "x-goog-firebase-installations-auth": `FIS ${installation.token}` },
      body: { web },
    });
    const token = (reply.body as JsonObject).text("token");
    keepOutOfLogs(token);
    return token;
  }

  /** A worker hands a push over, and shows what comes back. Null: it is nobody's who is let in. */
  async incoming(key: string, text: string): Promise<BrowserNotice | null> {
    const found = await this._find(key);
    if (!found) return null;
    const sent = readJsonObject(text);
    const message = sent.text("fcmMessageId", "");
    const known = this._taken.get(message);
    if (known) return known;
    const before = this._last;
    // One after another, so that they are shown in the order in which they came.
    const notice = before
      .catch(() => undefined)
      .then((last) => this._take({ id: found[0], isHere: found[1].isHere }, pushOf(sent), last));
    this._last = notice;
    if (message) this._taken.set(message, notice);
    for (const old of [...this._taken.keys()].slice(0, -mostTaken)) this._taken.delete(old);
    return notice;
  }

  private async _take(browser: Browser, push: PushMessage, last: BrowserNotice | undefined): Promise<BrowserNotice> {
    const work = backgroundWork(this._context);
    const shown = Promise.withResolvers<ShownNotification>();
    const stop = this._context.on("notification.shown", (one) => isOfPush(one) && shown.resolve(one));
    work.shownBy = browser;
    try {
      const isTaken = await receivePush(this._context, push);
      const notice = noticeFor(await inTime(shown.promise, shownMs, new Error("Nothing was shown")));
      // The page there gives sound and vibration itself.
      const isSilent = notice.silent || (isTaken && this._context.browserInUse()?.id === browser.id);
      return { ...notice, silent: isSilent, renotify: !isSilent };
    } catch {
      // It repeats the last one, or comes up later. Browsers want to see something for each push all the same.
      const { title = "Zendra Kuvo", body = "" } = push.notification ?? push.data;
      const quiet = { silent: true, renotify: false, vibrate: undefined };
      const plain = { title, body, tag: "push", icon: "/images/icon-192.png", actions: [], timestamp: Date.now() };
      return { ...(last ?? { ...plain, data: { purpose: "push", id: 0 } }), ...quiet };
    } finally {
      stop();
      work.shownBy = undefined;
    }
  }
}

/** The one receiver of this host. */
export const browserPushesOf = oneForEach((context) => new BrowserPushes(context));
