import { existsSync, mkdtempSync, writeFileSync } from "node:fs";
import { readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type BrowserContext, chromium, type Route } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { findChromium } from "../host/web_view/executable.ts";
import { startApp } from "./app.ts";

/** A complete Chromium, as the headless shell shows no notifications. */
const browser = ["/usr/bin/chromium", "/usr/bin/google-chrome", findChromium("") ?? ""].find((path) =>
  existsSync(path),
);
const token = "the-cloud-s-token";

/** Replaces the vendor's two services and a push service, which can't be reached from here. */
async function mockVendor(context: BrowserContext) {
  const createResponse = (body: object) => (route: Route) =>
    route.fulfill({ json: body, headers: { "access-control-allow-origin": "*", "access-control-allow-headers": "*" } });
  const authToken = { token: "installation", expiresIn: "604800s" };
  const made = { fid: "cAbCdEfGhIjKlMnOpQrStU", refreshToken: "refresh", authToken };
  await context.route("https://firebaseinstallations.googleapis.com/**", createResponse(made));
  await context.route("https://fcmregistrations.googleapis.com/**", createResponse({ token }));
  await context.addInitScript(() => {
    const bytes = new Uint8Array(16).buffer;
    const made = { endpoint: "https://push.example/1", getKey: () => bytes, toJSON: () => ({}) };
    PushManager.prototype.subscribe = async () => made as unknown as PushSubscription;
  });
  await context.grantPermissions(["notifications"]);
}

test.skipIf(!browser)(
  "delivers pushes of a real cloud project to the host through a browser whose page is closed",
  async () => {
    const folder = mkdtempSync(join(tmpdir(), "kuvo-cloud-push-"));
    onTestFinished(() => rm(folder, { recursive: true, force: true }));
    const config = join(folder, "config.json");
    writeFileSync(config, JSON.stringify({ cloud: { projectId: "test", apiKey: "key", appId: "1:123:web:abc" } }));
    const client = await chromium.launch({ executablePath: browser, headless: true });
    onTestFinished(() => client.close());
    const app = await startApp({ browser: client, args: ["--config", config] });
    onTestFinished(app.end);
    await mockVendor(app.context);
    await app.page.reload();
    const readHostFile = (name: string) => readFile(join(app.folder, "host", name), "utf8").catch(() => "");
    await expect.poll(() => readHostFile("push_tokens.json")).toContain(token);

    const other = await app.context.newPage();
    await other.goto(`${app.url}trust`);
    await app.page.close();
    const line = await app.context.newCDPSession(other);
    const worker = new Promise<string>((done) => {
      line.on("ServiceWorker.workerRegistrationUpdated", ({ registrations }) => {
        const ours = registrations.find(({ scopeURL }) => scopeURL.endsWith("/cloud-push/"));
        if (ours) done(ours.registrationId);
      });
    });
    await line.send("ServiceWorker.enable");
    const alert = { title: "Energy", body: "Your energy is full" };
    const data = JSON.stringify({
      fcmMessageId: "1",
      notification: alert,
      data: { ...alert, channelId: "Alerts energy" },
    });
    const registrationId = await worker;
    await line.send("ServiceWorker.deliverPushMessage", { origin: new URL(app.url).origin, registrationId, data });

    await expect.poll(() => readHostFile("notifications.json")).toContain("notification_energy");
    const shown = () =>
      other.evaluate(async () => {
        const all = await navigator.serviceWorker.getRegistrations();
        return (await Promise.all(all.map((one) => one.getNotifications())))
          .flat()
          .map(({ body, data }) => [body, data]);
      });
    await expect.poll(shown).toEqual([[alert.body, { purpose: "push", id: expect.any(Number) }]]);
  },
);
