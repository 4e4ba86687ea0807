import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { getCACertificates, setDefaultCACertificates } from "node:tls";
import { afterAll, afterEach, beforeEach, expect, test, vi } from "vitest";
import type { BrowserNotice } from "../../src/platform/browser_notice.ts";
import type { Notification } from "../../src/platform/notifications.ts";
import type { PageQuestions } from "../../src/platform/platform.ts";
import { clock } from "../../src/utils/clock.ts";
import { startBackground } from "../background.ts";
import { startDesktop, type TestDesktop } from "../desktop/testing.ts";
import { type TestPlatform, testPlatform } from "../testing.ts";
import { type Answer, type Pushed, type PushServer, Subscribed, startPushServer } from "../testing_push.ts";
import { webPushOf } from "./web_push.ts";

const trusted = getCACertificates();
/** The push service's certificate is made once: a program of its own does it. */
const certificates = mkdtempSync(join(tmpdir(), "kuvo-push-"));
afterAll(() => rmSync(certificates, { recursive: true }));
const channel = { id: "Alerts", name: "Alerts", description: "" };
let host: TestPlatform;
let server: PushServer;
let browsers: Map<string, Subscribed>;
/** What each browser was pushed. */
let read: { to: string; headers: Pushed["headers"]; notice: BrowserNotice & { takenBack: string[] } }[];
/** What the push service says next, in place of 201. */
let answers: (Answer | Promise<Answer>)[];
let desktop: TestDesktop | undefined;

beforeEach(async () => {
  host = await testPlatform();
  [browsers, read, answers, desktop] = [new Map(), [], [], undefined];
  server = await startPushServer(certificates, ({ path, headers, body }) => {
    const to = path.slice(1);
    read.push({ to, headers, notice: browsers.get(to)!.read(body) });
    return answers.shift() ?? [201];
  });
  setDefaultCACertificates([...trusted, server.certificate]);
});
afterEach(async () => {
  await host.end();
  await desktop?.end();
  await server.end();
  setDefaultCACertificates(trusted);
  clock.reset();
});

/** The player opens the app there. Returns how they close it. */
function open(id: string, seesAlerts: Awaited<ReturnType<PageQuestions["alertsShownIn"]>> = "page") {
  host.letIn.add(id);
  Object.assign(host.browser, { id, isHere: id === "computer" });
  return host.answer("alertsShownIn", async () => seesAlerts);
}

async function subscribe(...ids: string[]) {
  for (const id of ids) {
    const close = open(id);
    browsers.set(id, new Subscribed(`${server.url}/${id}`));
    await host.webPush.subscribe(browsers.get(id)!.subscription, `${id}'s key`);
    close();
  }
}

const alert = (title: string, more: Partial<Notification> = {}) =>
  host.notifications.show({ purpose: "test", id: 1, title, body: "", channel, ...more });
const told = () => read.map(({ to, notice }) => `${to}: ${notice.title}`).sort();

const all = ["computer", "phone", "tablet"];
test.each([
  ["with the app closed", undefined, false, all],
  ["in the page on the phone", ["phone", "page"], false, ["computer", "tablet"]],
  ["by that page among the phone's notifications", ["phone", "notifications"], false, ["computer", "tablet"]],
  ["on a phone that sleeps over its page", ["phone", null], false, all],
  ["at the computer's desktop, not in its browser", undefined, true, ["desktop", "phone", "tablet"]],
  ["in the page at the computer, not on its desktop", ["computer", "page"], true, ["phone", "tablet"]],
  ["on the desktop over a page that is out of sight", ["computer", null], true, ["desktop", "phone", "tablet"]],
] as const)("everywhere an alert comes up once: %s", async (_, page, hasDesktop, expected) => {
  if (hasDesktop) {
    desktop = await startDesktop(host.folder);
    startBackground(host.context, host, () => undefined);
  }
  await subscribe(...all);
  const close = page && open(page[0], page[1]);
  const reached = (title: string) => {
    const pushed = read.filter(({ notice }) => notice.title === title).map(({ to }) => to);
    return [...pushed, ...(desktop?.notices ?? []).filter((one) => one.title === title).map(() => "desktop")].sort();
  };
  await alert("Energy");
  await vi.waitFor(() => expect(reached("Energy")).toEqual([...expected].sort()));
  // Each place hears of one after the other: what still was to come is there before the next.
  close?.();
  await alert("Nerve", { id: 2 });
  await vi.waitFor(() => expect(reached("Nerve")).toHaveLength(3));
  expect(reached("Energy")).toEqual([...expected].sort());
});

test("browsers at the computer needn't subscribe where its desktop shows alerts, and others learn of it", async () => {
  const waysOf = (id: string) => {
    open(id);
    return host.webPush.ways();
  };
  expect(await waysOf("phone")).toMatchObject({ atComputer: false });
  await subscribe("computer");
  const { key } = await waysOf("computer");
  expect(await waysOf("phone")).toEqual({ key, atComputer: true });
  desktop = await startDesktop(host.folder);
  startBackground(host.context, host, () => undefined);
  expect([await waysOf("phone"), await waysOf("computer")]).toEqual([
    { key, atComputer: true },
    { key: null, atComputer: true },
  ]);
});

test("only the browser can read it, and one that was away gets no more than the latest of its kind", async () => {
  await subscribe("phone");
  await alert("Energy", { id: 7, body: "x".repeat(5000), payload: "energy" });
  await alert("E", { id: 7, body: " ", channel: { ...channel, id: "silent", sound: false } });
  await alert("Nerve", { id: 8 });
  await vi.waitFor(() => expect(read).toHaveLength(3));
  const [long, discreet] = read.map(({ notice }) => notice);
  expect(long).toMatchObject({ title: "Energy", silent: false, tag: "test 7", data: { purpose: "test", id: 7 } });
  expect(discreet).toMatchObject({ title: "E", body: " ", silent: true, tag: "test 7" });
  const [first, second, other] = read.map(({ headers }) => headers.topic);
  expect([second === first, other === first]).toEqual([true, false]);
  expect(read[0]!.headers).toMatchObject({ urgency: "high", ttl: expect.stringMatching(/^3[56]\d\d$/) });
});

test("what is taken back neither waits to be sent, nor stands there after the next alert", async () => {
  await subscribe("phone");
  const busy = Promise.withResolvers<Answer>();
  answers.push(busy.promise);
  await alert("Energy");
  await vi.waitFor(() => expect(told()).toEqual(["phone: Energy"]));
  await host.notifications.cancel("test", 1);
  busy.resolve([429, { "retry-after": "1" }]);
  await alert("Nerve", { id: 2 });
  await vi.waitFor(() => expect(told()).toEqual(["phone: Energy", "phone: Nerve"]));
  expect(read[1]!.notice.takenBack).toEqual(["test 1"]);
});

test("a push service in trouble is asked again and holds up nobody else; where a browser is gone, it is forgotten", async () => {
  await subscribe("phone", "tablet");
  answers.push(new Promise<never>(() => undefined));
  await alert("Energy");
  await vi.waitFor(() => expect(told()).toEqual(["phone: Energy", "tablet: Energy"]));

  await subscribe("watch");
  answers.push([503, { "retry-after": "1" }]);
  await alert("Nerve");
  await vi.waitFor(() => expect(told().filter((one) => one.endsWith("Nerve"))).toHaveLength(3));
  answers.push([410]);
  await alert("Life");
  await vi.waitFor(() => expect(told().filter((one) => one.endsWith("Life"))).toHaveLength(2));
  await alert("Drugs");
  await vi.waitFor(() => expect(told().filter((one) => one.endsWith("Drugs"))).toHaveLength(1));
});

test("where a browser has another address, its worker's word is enough; nobody else can name one", async () => {
  await subscribe("phone", "tablet");
  answers.push([410], [410]);
  await alert("Energy");
  await vi.waitFor(() => expect(told()).toEqual(["phone: Energy", "tablet: Energy"]));
  const renew = (key: string, to: string, url = server.url) => {
    const next = new Subscribed(`${url}/${to}`);
    browsers.set(to, next);
    return webPushOf(host.context).renew(key, JSON.stringify(next.subscription));
  };
  host.letIn.delete("tablet");
  expect(await renew("tablet's key", "signed out")).toBeNull();
  expect(await renew("a guess", "stranger")).toBeNull();
  expect(await renew("phone's key", "plain", "http://127.0.0.1")).toBeNull();
  expect(await renew("phone's key", "next")).not.toBeNull();
  await alert("Nerve", { id: 2 });
  await vi.waitFor(() => expect(told()).toEqual(["next: Nerve", "phone: Energy", "tablet: Energy"]));
});

test("a push service that turns an alert away is named to the player, and leads it to no other place", async () => {
  await subscribe("phone");
  answers.push([307, { location: `${server.url}/tablet` }]);
  await alert("Energy");
  open("phone", null);
  const { subscription } = browsers.get("phone")!;
  await vi.waitFor(async () => expect(await host.webPush.subscribe(subscription)).toBe(false));
  await alert("Nerve");
  await vi.waitFor(async () => expect(await host.webPush.subscribe(subscription)).toBe(true));
  expect(told()).toEqual(["phone: Energy", "phone: Nerve"]);
  const { keys } = subscription;
  await expect(host.webPush.subscribe({ endpoint: "http://127.0.0.1/", keys })).rejects.toThrow("no push service");
});

test("a browser that was signed out gets nothing more, also once it is let in again", async () => {
  await subscribe("phone", "tablet");
  host.letIn.delete("phone");
  await alert("Energy");
  await vi.waitFor(() => expect(told()).toEqual(["tablet: Energy"]));
  await webPushOf(host.context).forgetSignedOut();
  host.letIn.add("phone");
  await alert("Nerve");
  await vi.waitFor(() => expect(told()).toEqual(["tablet: Energy", "tablet: Nerve"]));
  await subscribe("phone");
  await alert("Life", { id: 2 });
  await vi.waitFor(() => expect(told()).toEqual(["phone: Life", "tablet: Energy", "tablet: Life", "tablet: Nerve"]));
});
