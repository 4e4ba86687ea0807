import { existsSync, mkdtempSync, writeFileSync } from "node:fs";
import { readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { type BrowserContext, chromium, type Route } from "playwright-core";
import { expect, onTestFinished, test } from "vitest";
import { findChromium } from "../host/web_view/executable.ts";
import { startApp } from "./app.ts";

/** A complete Chromium, as the headless shell shows no notifications. */
const fullChromiumPath = ["/usr/bin/chromium", "/usr/bin/google-chrome", findChromium("") ?? ""].find((path) =>
  existsSync(path),
);
const registrationToken = "the-cloud-s-token";

/** Replaces the services with which a browser registers for pushes, because tests have no access to the internet. */
async function mockCloudPushServices(context: BrowserContext) {
  const createResponse = (body: object) => (route: Route) =>
    route.fulfill({ json: body, headers: { "access-control-allow-origin": "*", "access-control-allow-headers": "*" } });
  const authToken = { token: "installation", expiresIn: "604800s" };
  const installation = { fid: "cAbCdEfGhIjKlMnOpQrStU", refreshToken: "refresh", authToken };
  await context.route("https://firebaseinstallations.googleapis.com/**", createResponse(installation));
  await context.route("https://fcmregistrations.googleapis.com/**", createResponse({ token: registrationToken }));
  await context.addInitScript(() => {
    const bytes = new Uint8Array(16).buffer;
    const subscription = { endpoint: "https://push.example/1", getKey: () => bytes, toJSON: () => ({}) };
    PushManager.prototype.subscribe = async () => subscription as unknown as PushSubscription;
  });
  await context.grantPermissions(["notifications"]);
}

test.skipIf(!fullChromiumPath)(
  "delivers pushes of a real cloud project to the host through a browser whose page is closed",
  async () => {
    const folder = mkdtempSync(join(tmpdir(), "kuvo-cloud-push-"));
    onTestFinished(() => rm(folder, { recursive: true, force: true }));
    const configFile = join(folder, "config.json");
    writeFileSync(configFile, JSON.stringify({ cloud: { projectId: "test", apiKey: "key", appId: "1:123:web:abc" } }));
    const fullChromium = await chromium.launch({ executablePath: fullChromiumPath, headless: true });
    onTestFinished(() => fullChromium.close());
    const app = await startApp({ browserOrWebSocketUrl: fullChromium, hostArgs: ["--config", configFile] });
    onTestFinished(app.end);
    await mockCloudPushServices(app.context);
    await app.page.reload();
    const readHostFile = (name: string) => readFile(join(app.dataFolder, "host", name), "utf8").catch(() => "");
    await expect.poll(() => readHostFile("push_tokens.json")).toContain(registrationToken);

    // The app itself would take the alert back, so it must not open.
    const otherPage = await app.context.newPage();
    await otherPage.goto(`${app.url}images/icon-192.png`);
    await app.page.close();
    const devToolsSession = await app.context.newCDPSession(otherPage);
    const workerRegistrationId = new Promise<string>((done) => {
      devToolsSession.on("ServiceWorker.workerRegistrationUpdated", ({ registrations }) => {
        const pushRegistration = registrations.find(({ scopeURL }) => scopeURL.endsWith("/cloud-push/"));
        if (pushRegistration) done(pushRegistration.registrationId);
      });
    });
    await devToolsSession.send("ServiceWorker.enable");
    const registrationId = await workerRegistrationId;
    const deliverPush = (push: object) =>
      devToolsSession.send("ServiceWorker.deliverPushMessage", {
        origin: new URL(app.url).origin,
        registrationId,
        data: JSON.stringify(push),
      });
    const alert = { title: "Energy", body: "Your energy is full" };
    await deliverPush({ fcmMessageId: "1", notification: alert, data: { ...alert, channelId: "Alerts energy" } });

    await expect.poll(() => readHostFile("notifications.json")).toContain("notification_energy");
    const getShownNotifications = () =>
      otherPage.evaluate(async () => {
        const all = await navigator.serviceWorker.getRegistrations();
        return (await Promise.all(all.map((one) => one.getNotifications())))
          .flat()
          .map(({ title, body, data }) => [title, body, data]);
      });
    const shownAlert = [alert.title, alert.body, { purpose: "push", id: expect.any(Number) }];
    await expect.poll(getShownNotifications).toEqual([shownAlert]);

    // Without the host, the browser shows the messages as they are. Those of the chat have no title.
    await app.killHost("SIGTERM");
    await deliverPush({ fcmMessageId: "2", data: { message: "Ann: at 5:30?", sendbird: "{}" } });
    await deliverPush({ fcmMessageId: "3", notification: { title: "Nerve" }, data: { body: "Full" } });
    await expect
      .poll(getShownNotifications)
      .toEqual(expect.arrayContaining([shownAlert, ["Ann", "at 5:30?", {}], ["Nerve", "Full", {}]]));
  },
);
