import { execFileSync, spawnSync } from "node:child_process";
import { X509Certificate } from "node:crypto";
import { mkdirSync, mkdtempSync, readFileSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { createServer } from "node:https";
import type { AddressInfo } from "node:net";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { chromium, type Page } from "playwright-core";
import { afterAll, beforeAll, expect, inject, onTestFinished, test } from "vitest";
import { type CertificateAuthority, createCertificateAndMissingAuthority } from "../host/certificate.ts";
import { type App, phoneSize, startApp } from "./app.ts";
import { createContext, findChromium } from "./browser.ts";

let app: App;
let certificateAuthority: CertificateAuthority;

beforeAll(async () => {
  app = await startApp({ browserOrWebSocketUrl: inject("sharedBrowserAddress"), hostArgs: ["--listen", "127.0.0.1"] });
  certificateAuthority = JSON.parse(readFileSync(join(app.sharedFolder, "host", "authority.json"), "utf8"));
});
afterAll(() => app.end());

/** Returns the URL of the page about the certificate, as phones open it. */
const getTrustPageUrl = (hash = "") => `https://127.0.0.1:${new URL(app.url).port}/trust${hash}`;
/** Returns an address like the one in the QR code for phones: a sign-in link to the page about the certificate. */
const getQrAddress = async () => getTrustPageUrl(new URL(await app.createSignInUrl()).hash);
/** Waits until the page has opened the app. */
const waitUntilAccessGranted = (page: Page) => page.getByRole("button", { name: "Browser", exact: true }).waitFor();

test("explains to a phone how to trust the host, and lets it continue without", async () => {
  const context = await createContext(app.context.browser()!, { viewport: phoneSize, ignoreHTTPSErrors: true });
  onTestFinished(() => context.close());
  const page = await context.newPage();
  await page.goto(getTrustPageUrl("#code=old"));
  await page.getByText("For a new one, run npm start").waitFor();

  await page.goto("about:blank");
  await page.goto(await getQrAddress());
  await page.getByRole("heading", { name: "Make this device trust your computer" }).waitFor();
  expect(await page.getByText("isn't let in").isVisible()).toBe(false);
  const shownFingerprint = await page.locator("#fingerprint").innerText();
  expect(shownFingerprint.split(/\s+/).join(":")).toBe(new X509Certificate(certificateAuthority.root).fingerprint256);
  const download = page.waitForEvent("download");
  await page.getByRole("link", { name: "Download" }).click();
  expect((await download).suggestedFilename()).toBe("zendra-kuvo.crt");
  await page.getByRole("link", { name: "Open the app without it" }).click();
  await waitUntilAccessGranted(page);

  // Opens the explanation again, then simulates that the user has installed the certificate in the phone's settings.
  await page.goto(getTrustPageUrl());
  await page.getByRole("link", { name: "Download" }).waitFor();
  await page.evaluate(() => {
    navigator.serviceWorker.register = async () => ({ unregister: async () => true }) as ServiceWorkerRegistration;
    document.dispatchEvent(new Event("visibilitychange"));
  });
  await waitUntilAccessGranted(page);
});

const hasCertutil = spawnSync("which", ["certutil"]).status === 0;

test.skipIf(!hasCertutil)(
  "skips the explanation on a phone with the host's certificate, which vouches for no other website",
  async () => {
    const homeFolder = mkdtempSync(join(tmpdir(), "kuvo-home-"));
    onTestFinished(() => rm(homeFolder, { recursive: true, maxRetries: 20 }));
    const certificateStore = join(homeFolder, ".pki", "nssdb");
    mkdirSync(certificateStore, { recursive: true });
    writeFileSync(join(homeFolder, "root.crt"), certificateAuthority.root);
    execFileSync("certutil", ["-d", `sql:${certificateStore}`, "-N", "--empty-password"]);
    execFileSync("certutil", [
      "-d",
      `sql:${certificateStore}`,
      "-A",
      "-n",
      "kuvo",
      "-t",
      "C,,",
      "-i",
      join(homeFolder, "root.crt"),
    ]);
    const browser = await chromium.launch({
      executablePath: findChromium(),
      env: { ...process.env, HOME: homeFolder },
      args: ["--host-resolver-rules=MAP example.test 127.0.0.1"],
    });
    onTestFinished(() => browser.close());
    const page = await browser.newPage();
    await page.goto(await getQrAddress());
    await waitUntilAccessGranted(page);

    const forgedNames = ["example.test", "127.0.0.1"];
    const forgedCertificates = await createCertificateAndMissingAuthority({
      computerName: "",
      newAuthorityPermittedNames: [],
      hostNamesAndAddresses: forgedNames,
      authority: certificateAuthority,
    });
    const server = createServer(forgedCertificates.hostCertificate, (_, response) => response.end()).listen(
      0,
      "127.0.0.1",
    );
    onTestFinished(() => void server.close());
    await new Promise((done) => server.once("listening", done));
    const { port } = server.address() as AddressInfo;
    await expect(page.goto(`https://example.test:${port}`)).rejects.toThrow("ERR_CERT_INVALID");
  },
);
