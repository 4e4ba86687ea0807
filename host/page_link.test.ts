/*
 * Runs real `PageLink` clients against a `HostPageLink` over a WebSocket server on this computer,
 * and checks what survives broken lines, host restarts and a change of page. The server and
 * platform exist before each test, but a test must call `startHost` before a page can get in.
 * Tests then cut, pause or silence the host's sockets in `lines` and compare what page, host and
 * platform hold afterwards. Because both ends run in one process, they share the module-wide
 * `clock`, which tests that change it reset.
 */
import { createServer } from "node:http";
import type { AddressInfo } from "node:net";
import { text } from "node:stream/consumers";
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from "vitest";
import { type WebSocket as HostSocket, WebSocketServer } from "ws";
import type { Hand } from "../src/platform/hand.ts";
import { type LinkOptions, type LinkState, PageLink } from "../src/platform/page_link.ts";
import type { HostServices } from "../src/platform/platform.ts";
import { PlatformError } from "../src/platform/platform_error.ts";
import { mostMessageBytes, pack, type ToHost, unpack } from "../src/platform/wire.ts";
import { clock } from "../src/utils/clock.ts";
import { unawaited } from "../src/utils/unawaited.ts";
import { HostPageLink } from "./page_link.ts";
import { type TestPlatform, testPlatform } from "./testing.ts";

let platform: TestPlatform;
let host: HostPageLink;
/**
 * While this is false, the server cuts every new connection, as if no host were running.
 */
let isUp = false;
let server: WebSocketServer;
let url: string;
/**
 * The host's sockets in order of connection, beginning anew with each `startHost`. Refused
 * attempts and reconnects count too, so an index names a connection and not a page.
 */
let lines: HostSocket[];
let pages: PageLink[];

function startHost(services: Partial<HostServices> = {}, beforePage?: () => Promise<unknown>) {
  // Holds just the test platform's settings and files unless a test adds or replaces services. The
  // host looks only for own properties, so a call to another service fails as "unsupported".
  host = new HostPageLink({
    config: platform.context.config,
    services: Object.assign(Object.create(null), { settings: platform.settings, files: platform.files }, services),
    onTimeZone: () => undefined,
    beforePage,
  });
  lines = [];
  isUp = true;
}

/** The port stays ours: another test could take it before the next host starts. */
function stopHost() {
  // `end` closes just the active page's socket, so the loop cuts the remaining ones. Pages that
  // reconnect are turned away until the next `startHost`.
  host.end();
  isUp = false;
  for (const line of server.clients) line.terminate();
}

/**
 * Pages with the same `tab` count as loads of one browser tab, so a later one replaces the former
 * unasked. With another `tab`, the host's rules decide; `opened: true` then gets the app only if
 * the other page isn't in use.
 */
function newPage(tab = "tab", options: Partial<LinkOptions> = {}) {
  const page = new PageLink({
    url,
    askForToken: async () => "token",
    tab,
    opened: true,
    hand: {} as Hand,
    ...options,
  });
  pages.push(page);
  return page;
}

const reaches = (page: PageLink, state: LinkState) => expect.poll(() => page.state.value).toBe(state);

/** The line looks well to both ends, but nothing that the host says arrives any more. */
const swallow = (line: HostSocket) => {
  // Replaces `send` on this socket alone. The page's messages still reach the host, and a
  // reconnect brings a new socket that works.
  line.send = () => undefined;
};

beforeEach(async () => {
  platform = await testPlatform();
  pages = [];
  server = new WebSocketServer({ port: 0, host: "127.0.0.1" });
  server.on("connection", (line) => {
    if (!isUp) return line.terminate();
    lines.push(line);
    // Every page comes from the same browser, so the host tells them apart only by page and tab.
    host.accept(line, { id: "browser", isHere: true });
  });
  // With port 0 the system chooses a free port, which is known only once the server listens.
  await new Promise((done) => server.on("listening", done));
  url = `ws://127.0.0.1:${(server.address() as AddressInfo).port}/link`;
});
afterEach(async () => {
  // Pages close first so that none reconnects. `stopHost` then cuts the sockets that
  // `server.close` would wait for, and the platform ends last because the host's services use it.
  for (const page of pages) page.close();
  stopHost();
  await new Promise((done) => server.close(done));
  await platform.end();
});

test("a call whose reply is lost on the way is answered after the reconnect, and done once", async () => {
  let paid = 0;
  // Counts its runs, so the result shows whether a call was done again: a repeated second payment
  // would give 3.
  const call = async () => ++paid;
  startHost({ cloud: { call } as never });
  const page = newPage();
  const { cloud } = await page.connect();
  expect(await cloud.call("pay", {})).toBe(1);
  swallow(lines[0]!);
  const answer = cloud.call("pay", {});
  // The call has run by now, but its reply was swallowed. After the cut the page sends the call
  // again under the same number, and `_receive` finds the stored result instead of running it.
  await expect.poll(() => paid).toBe(2);
  lines[0]!.terminate();
  expect(await answer).toBe(2);
  expect(paid).toBe(2);
});

test("what is too much for one message is refused at once, and the line stays", async () => {
  startHost();
  const port = await newPage().connect();
  // The content alone fills the limit, so the message around it exceeds it.
  const large = new Uint8Array(mostMessageBytes);
  await expect(port.files.write("temporary", "large", large)).rejects.toThrow("too much at once");
  port.answer("webView.handler", () => large);
  const call = { name: "", args: [], origin: "", url: "", isMainFrame: true };
  // `webView.handler` is the question whose errors reach the asker. With another one, `ask` would
  // log the error and give the fallback, here null.
  await expect(host.ask("webView.handler", ["1", call], 5000, null)).rejects.toThrow("too much at once");
  expect(lines).toHaveLength(1);
});

test("a long answer on a slow line is waited for, instead of being begun anew again and again", async () => {
  await platform.settings.put("long", "x".repeat(8_000_000));
  // Fakes only timers and the date. The sockets go on working in real time, so messages still
  // cross while the test controls every timeout.
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "setInterval", "clearInterval", "Date"] });
  onTestFinished(() => void vi.useRealTimers());
  startHost();
  const page = newPage();
  const { settings, files } = await page.connect();
  await files.list("temporary", "none");
  const line = lines[0]!;
  const heard = new Set<ToHost[0]>();
  line.on("message", (data) => heard.add((unpack(data as Uint8Array) as ToHost)[0]));
  const send = line.send.bind(line);
  // Whatever follows the long one waits behind it.
  const late: Uint8Array[] = [];
  line.send = ((bytes: Uint8Array) => {
    // The first frame held back is the answer, which is larger than its 8,000,000 characters. The
    // small beat that `_send` puts ahead to announce its size still passes.
    if (late.length > 0 || bytes.length > 8_000_000) late.push(bytes);
    else send(bytes);
  }) as typeof line.send;
  const value = settings.get("long");
  // Waits until the answer is held back and the page has reported itself. `vi.waitFor` moves the
  // faked time on while it polls.
  await vi.waitFor(() => expect([late.length, heard.has("alive")]).toEqual([1, true]));
  // Runs all due timers at once, without letting a socket message arrive in between. Only the time
  // that `_allow` added to `busyUntil` for the large answer keeps `_beatNow` from cutting the
  // line.
  vi.advanceTimersByTime(35_000);
  expect([page.state.value, line.readyState]).toEqual(["open", 1]);
  // Emptying `late` also opens the way for later frames, as the replaced `send` goes by its
  // length.
  for (const bytes of late.splice(0)) send(bytes);
  expect(await value).toHaveLength(8_000_000);
  expect(lines).toHaveLength(1);
});

test("who does something on a line that stalls is told within seconds, until something arrives", async () => {
  vi.useFakeTimers({ toFake: ["setTimeout", "clearTimeout", "setInterval", "clearInterval", "Date"] });
  onTestFinished(() => void vi.useRealTimers());
  startHost();
  const page = newPage();
  await page.connect();
  vi.advanceTimersByTime(1000);
  const line = lines[0]!;
  const send = line.send.bind(line);
  const late: Uint8Array[] = [];
  line.send = ((bytes: Uint8Array) => void late.push(bytes)) as typeof line.send;
  page.used();
  // Something held back here shows that the page's message reached the host and that the host has
  // replied.
  await vi.waitFor(() => expect(late).not.toHaveLength(0));
  expect(page.stalls.value).toBe(false);
  vi.advanceTimersByTime(3000);
  // A stall is only a notice to the user: the line still counts as open and isn't replaced.
  expect([page.stalls.value, page.state.value]).toEqual([true, "open"]);
  // Uses the original `send`. The replaced one stays in place, so these late frames alone must end
  // the stall.
  for (const bytes of late) send(bytes);
  await vi.waitFor(() => expect(page.stalls.value).toBe(false));
});

test("what the host tells or asks on a dead line arrives after the reconnect, once and in order", async () => {
  startHost();
  const page = newPage();
  const port = await page.connect();
  const heard: unknown[] = [];
  port.on("reachability", (online) => heard.push(online));
  port.answer("webView.navigate", (_view, { url }) => {
    heard.push(url);
    return false;
  });
  host.emit("reachability", true);
  await expect.poll(() => heard.length).toBe(1);
  swallow(lines[0]!);
  host.emit("reachability", false);
  // A page's own words, nested too deep to be sent, are refused once and hold nobody up.
  const deep = JSON.parse("[".repeat(20_000) + "]".repeat(20_000));
  // `pack` throws in `_tell` before the message is counted or stored, so no number is used up and
  // nothing is left to repeat at the reconnect. A throw inside the promise's executor rejects
  // `ask`.
  await expect(host.ask("webView.handler", [deep], 5000, null)).rejects.toThrow();
  // The fallback is true and the page answers false, so the result shows that the page itself was
  // reached.
  const answer = host.ask("webView.navigate", ["1", { url: "a", isMainFrame: true, method: "GET" }], 5000, true);
  lines[0]!.terminate();
  expect(await answer).toBe(false);
  expect(heard).toEqual([true, false, "a"]);
  // Nobody answers this one, and after the page has gone nobody is asked.
  expect(await host.ask("webView.login", ["1", { host: "h", realm: "r" }], 5000, null)).toBe(null);
  page.close();
  // Without a socket `ask` returns its fallback at once, so "b" doesn't reach the page's handler.
  await expect.poll(() => host.isOpen).toBe(false);
  expect(await host.ask("webView.navigate", ["1", { url: "b", isMainFrame: true, method: "GET" }], 5000, true)).toBe(
    true,
  );
});

test("a page that slept goes by the clock of now, not by what it was told of it meanwhile", async () => {
  startHost();
  const port = await newPage().connect();
  const heard: unknown[] = [];
  port.on("reachability", (online) => heard.push(online));
  swallow(lines[0]!);
  // A report that is an hour old by its own time. A page that took it as the present time on
  // arrival would be an hour off.
  host.emit("clock", { offset: 0, now: Date.now() - 3_600_000 });
  host.emit("reachability", true);
  lines[0]!.terminate();
  // Messages arrive in order, so once this one is heard, the earlier clock report has been handled
  // too.
  await expect.poll(() => heard).toEqual([true]);
  expect(clock.offset).toBe(0);
  host.emit("clock", { offset: 5000, now: Date.now() });
  await expect.poll(() => clock.offset).toBe(5000);
  clock.reset();
});

test("a page that was away for too long loads anew, and keeps what the player entered", async () => {
  startHost();
  const page = newPage();
  const { settings } = await page.connect();
  await settings.all();
  swallow(lines[0]!);
  // Twice the 1000 messages that the host keeps. The oldest 1000 are dropped and `lost` becomes
  // 1000, more than the page has seen, so the welcome says that it missed some.
  for (let i = 0; i < 2000; i++) host.emit("reachability", i % 2 === 0);
  lines[0]!.terminate();
  // Entered before the page notices the cut. The promise may fail because of the reload, but the
  // value must be stored.
  settings.put("theme", "dark").catch(() => undefined);
  await reaches(page, "restarted");
  expect(await platform.settings.get("theme")).toBe("dark");
});

test("what a script writes into its console meanwhile makes no page load anew, nor crowds out what else happened", async () => {
  startHost();
  const page = newPage();
  const port = await page.connect();
  const heard: unknown[] = [];
  port.on("reachability", (online) => heard.push(online));
  port.on("webView", (event) => heard.push(event));
  swallow(lines[0]!);
  host.emit("reachability", true);
  const said = { view: "1", is: "console", level: "log", text: "tick" };
  // With the message before, 2001 are told and 1000 kept. `makeRoom` drops the 1001 oldest console
  // lines, which leaves the first message and 999 lines, and `lost` stays 0.
  for (let i = 0; i < 2000; i++) host.emit("webView", said);
  lines[0]!.terminate();
  await expect.poll(() => heard.length).toBe(1000);
  expect([heard[0], heard.at(-1), page.state.value]).toEqual([true, said, "open"]);
});

test("what the player did right before their page loads again is there, although it arrives after the new page", async () => {
  startHost();
  const page = newPage();
  const { settings } = await page.connect();
  await settings.put("targets", 109);
  // The host stops reading this line, so the value 110 and the page's closing stay on the way.
  lines[0]!.pause();
  void settings.put("targets", 110).catch(() => undefined);
  page.close();
  const again = await newPage().connect();
  // Not awaited yet: the call waits for `ready`, which `_hearOut` delays until the former line
  // closes, for 2000 ms at most. `resume` lets 110 arrive before that, otherwise 109 would be
  // read.
  const seen = again.settings.get("targets");
  lines[0]!.resume();
  expect(await seen).toBe(110);
});

test("one page has the app: a second one may take over, the first must then load anew", async () => {
  startHost();
  const first = newPage("desk");
  const { settings } = await first.connect();
  const second = newPage("phone");
  // Stays pending while the host refuses. A page counts as in use until it reports otherwise, so
  // the first one keeps the app.
  const opened = second.connect();
  await reaches(second, "elsewhere");
  expect(first.state.value).toBe("open");

  second.takeOver();
  await opened;
  await reaches(first, "elsewhere");
  // The replaced page's change must fail visibly and not be stored, as the second page now has the
  // app.
  await expect(settings.put("theme", "dark")).rejects.toMatchObject({ kind: "gone" });
  expect(await platform.settings.get("theme")).toBe(undefined);

  // While the host is away, the wish waits for it.
  stopHost();
  first.takeOver();
  await reaches(first, "taking");
  startHost();
  await reaches(first, "overtaken");
  // What that leads to: the same tab loads again and isn't asked.
  await newPage("desk").connect();
});

test("the app opens where the player is, and leaves a page that they use only when they say so", async () => {
  // Only the date is faked, and it stands still between the calls of `later`. Timers run in real
  // time.
  vi.useFakeTimers({ toFake: ["Date"] });
  onTestFinished(() => void vi.useRealTimers());
  const minute = 60_000;
  const later = (ms: number) => vi.setSystemTime(Date.now() + ms);
  startHost();
  const desk = newPage("desk");
  const { settings } = await desk.connect();
  /** Whatever the page has told until now has arrived. */
  const isTold = () => settings.put("a", 1);
  const phone = newPage("phone");
  const opened = phone.connect();
  await reaches(phone, "elsewhere");
  later(minute - 1000);
  desk.used();
  await isTold();
  // 59 seconds since the last use, just under the 60 after which the host gives the app away
  // unasked.
  later(minute - 1000);
  phone.cameToFront();
  // The third connection is the phone's new attempt, after one each for desk and phone. State 3
  // means closed, so the host has refused again.
  await expect.poll(() => lines[2]?.readyState).toBe(3);
  expect([desk.state.value, phone.state.value]).toEqual(["open", "elsewhere"]);
  // Now exactly 60,000 ms have passed. `isInUse` demands less than that, so the phone gets in.
  later(1000);
  phone.cameToFront();
  const onPhone = await opened;
  await reaches(desk, "elsewhere");

  // No page gets it by itself, however long the phone lies there, even while its line is broken.
  later(minute);
  lines.at(-1)!.terminate();
  await expect.poll(() => host.isOpen).toBe(false);
  // Loaded without the user opening it, so it is refused however long the phone was unused. The
  // phone's line broke without the code for a closed page, hence its session still holds the app.
  const again = newPage("desk", { opened: false });
  const reloaded = again.connect();
  await reaches(again, "elsewhere");
  await expect.poll(() => host.isOpen).toBe(true);

  phone.used();
  phone.leftFront();
  // As messages arrive in order, this answer shows that the host knows the phone has left the
  // front and no longer counts as in use.
  await onPhone.settings.put("a", 2);
  again.cameToFront();
  await reloaded;
  await reaches(phone, "elsewhere");

  // Closed, it needs nobody's leave.
  lines.at(-1)!.emit("close", 1001);
  // The code 1001 marks the session as closed in `accept`. Then another tab gets in even with
  // `opened: false` and without taking over.
  await newPage("phone", { opened: false }).connect();
});

test("a page that was signed out loads anew once it is let in again: the host knows its browser by another id", async () => {
  startHost();
  const page = newPage();
  await page.connect();
  // Forgets the session but leaves its socket open, so the test cuts it. The reconnecting page
  // then finds the same run of the host, but no session to resume.
  host.signOut();
  lines[0]!.terminate();
  await reaches(page, "overtaken");
});

test("a page of an older build doesn't tell whether it is used, so nobody gets the app from it unasked", async () => {
  startHost();
  const old = new WebSocket(url);
  onTestFinished(() => old.close());
  const opened = new Promise((done) => old.addEventListener("message", done, { once: true }));
  old.onopen = () => {
    // Written by hand, as `PageLink` sends more. The "alive" message lacks the time of last use,
    // so `usedAt` stays infinite and the page counts as in use for good.
    old.send(pack(["hello", { page: "old", tab: "old", takeOver: false, waiting: [], seen: 0 }] as unknown as ToHost));
    old.send(pack(["alive", 0] as unknown as ToHost));
  };
  await opened;
  const page = newPage();
  void page.connect();
  await reaches(page, "elsewhere");
});

test("a page without a way in, or without a line, says so; lost answers are asked for again", async () => {
  startHost();
  // A failed request for a token is tried again, whereas the answer null below is final and means
  // "refused".
  const answers = [Promise.reject(new Error("lost")), Promise.resolve("token")];
  const askForToken = vi.fn(() => answers.shift()!);
  await newPage("new", { askForToken }).connect();
  expect(askForToken).toHaveBeenCalledTimes(2);

  const stranger = newPage("stranger", { askForToken: async () => null });
  void stranger.connect();
  await reaches(stranger, "refused");

  // Relies on nothing listening at this port, so that no line ever comes about.
  const barred = newPage("barred", { url: "ws://127.0.0.1:9" });
  void barred.connect();
  await reaches(barred, "barred");
});

test("settings that a stopped host never confirmed reach the next one before the page loads anew", async () => {
  const never = new Promise<never>(() => undefined);
  // Stands for work that the first host doesn't finish before it stops, so the page gets no
  // confirmation.
  startHost({
    settings: { all: async () => [], put: () => never } as never,
    push: { token: () => never } as never,
  });
  const page = newPage();
  const port = await page.connect();
  port.settings.put("a", 1).catch(() => undefined);
  port.settings.put("b", ["x"]).catch(() => undefined);
  const token = port.push.token();
  await expect.poll(() => lines.length).toBe(1);
  stopHost();
  startHost();
  // Settings are handed to the next host, but this call isn't: its service ended with the first
  // one.
  await expect(token).rejects.toMatchObject({ kind: "gone" });
  expect(page.state.value).toBe("restarted");
  // The first host's settings stored nothing, so both values can only have come from the page by
  // way of the second host.
  expect(await platform.settings.all()).toEqual([
    ["a", 1],
    ["b", ["x"]],
  ]);
});

test("what the player did while the host was away reaches the next one; what may cost something twice isn't repeated", async () => {
  const done: string[] = [];
  const services = {
    alarms: { cancel: async (id: string) => void done.push(id) },
    cloud: { call: async () => done.push("paid") },
    gameLogin: { forget: async () => void done.push("login") },
    webViews: { endSession: async () => void done.push("session") },
  } as never;
  startHost(services);
  const page = newPage();
  const { alarms, cloud, gameLogin, settings, webViews } = await page.connect();
  stopHost();
  await reaches(page, "lost");
  // These three can be repeated without harm, so the page keeps them for the next host. The
  // payment below must fail instead.
  const wanted = [alarms.cancel("bank"), gameLogin.forget(), webViews.endSession()];
  const paid = cloud.call("pay", {});
  unawaited(settings.put("first", 1), "first");
  // Taken before the spy replaces it, so that the mock can still store the value.
  const { put } = platform.settings;
  // While the page hands over what it holds, the player goes on.
  vi.spyOn(platform.settings, "put").mockImplementationOnce((key, value) => {
    // Comes in while "first" is being stored, so the page must also send what is added during the
    // handover.
    unawaited(settings.put("second", 2), "second");
    return put(key, value);
  });
  startHost(services);
  await expect(paid).rejects.toMatchObject({ kind: "gone" });
  await Promise.all(wanted);
  // Shows the order as well, and that "paid" is absent: the payment didn't run on the new host
  // either.
  expect(done).toEqual(["bank", "login", "session"]);
  await expect.poll(() => platform.settings.get("second")).toBe(2);
});

test("what the player was writing when the host was started anew is still stored, also after one more restart", async () => {
  // Would change the settings under a page that has read them.
  const beforePage = vi.fn(async () => undefined);
  startHost({}, beforePage);
  const page = newPage();
  const { settings, webViews, on } = await page.connect();
  const heard: unknown[] = [];
  on("reachability", (online) => heard.push(online));
  // Brings the first host's numbering to 5. The next hosts count from 1 again, so a page that kept
  // the old count would take their first messages for ones it has seen.
  for (let i = 0; i < 5; i++) host.emit("reachability", true);
  await expect.poll(() => heard.length).toBe(5);
  for (const note of ["first", "second"]) {
    stopHost();
    await reaches(page, "lost");
    startHost({}, beforePage);
    await reaches(page, "restarted");
    await settings.put("note", note);
    expect(await platform.settings.get("note")).toBe(note);
  }
  // Three hosts had this callback, but it ran only for the first load. The surviving page doesn't
  // count as newly loaded.
  expect(beforePage).toHaveBeenCalledOnce();
  host.emit("reachability", false);
  await expect.poll(() => heard.at(-1)).toBe(false);
  // Those it knows ended with the first host.
  await expect(webViews.version()).rejects.toMatchObject({ kind: "gone" });
});

test("only what a service declares can be called; failures keep their kind and values their type", async () => {
  // `fail` lies on the prototype, the other two on the object itself, so `methodOf` has to look in
  // both places.
  class Service {
    _secret = async () => "secret";
    async fail() {
      throw new PlatformError("certificate", "not trusted", "EXPIRED");
    }
    echo = async (...values: unknown[]) => values;
  }
  startHost({ cloud: new Service() as never });
  const { cloud, webViews } = (await newPage().connect()) as unknown as Record<
    string,
    Record<string, (...a: unknown[]) => Promise<unknown>>
  >;
  await expect(cloud!.fail!()).rejects.toMatchObject({ kind: "certificate", code: "EXPIRED" });
  // Covers each ground for refusal: the underscore, the constructor, what Object's prototype
  // offers, and a name that doesn't exist.
  for (const name of ["_secret", "constructor", "toString", "hasOwnProperty", "__defineGetter__", "missing"]) {
    await expect(cloud![name]!(), name).rejects.toMatchObject({ kind: "unsupported" });
  }
  await expect(webViews!.version!()).rejects.toMatchObject({ kind: "unsupported" });
  // Values that plain JSON would lose or refuse: a bigint beyond the exact range of numbers, a
  // date and undefined.
  const values = [10n ** 17n, new Date(5), undefined, { a: [null, 1.5] }, "é", true];
  expect(await cloud!.echo!(...values)).toEqual(values);
  expect(await cloud!.echo!(new Uint8Array([1, 2]))).toEqual([expect.objectContaining({ 0: 1, 1: 2, length: 2 })]);
  clock.reset();
});

test("services that repeat in their refusals what they were sent tell the page no secret", async () => {
  const outsider = createServer(async (request, response) => {
    // Repeats all headers and the whole body, so whatever secret a service sends comes back in its
    // refusal.
    const told = JSON.stringify(request.headers) + (await text(request));
    const user = { localId: "1", refreshToken: "RefreshToken1", idToken: "IdToken1", expiresIn: "3600" };
    const signsUp = /accounts:signUp|api\/v1\/auth/.test(request.url!);
    // The cloud and the chat say by the status that they refuse, others only by what they answer.
    response.writeHead(/^(cloud|chat)/.test(request.headers.host!) && !signsUp ? 400 : 200, {
      "set-cookie": "sid=Cookie1",
    });
    response.end(JSON.stringify(signsUp ? user : { success: false, message: told, error: { message: told } }));
  }).listen(0, "127.0.0.1");
  onTestFinished(() => void outsider.close());
  await new Promise((done) => outsider.once("listening", done));
  const { port } = outsider.address() as AddressInfo;
  const names = { "chat.zendra.localhost": `127.0.0.1:${port}` };
  const others = await testPlatform({ game: { port, names, key: "KuvoLocalPlayer1", chatToken: "MasterToken1" } });
  onTestFinished(() => others.end());
  const { cloud, chat, gameLogin, awards } = others;
  startHost({ cloud, chat, gameLogin, awards });
  const page = await newPage().connect();
  // Must come first, so that the cloud call below has an ID token to send.
  await page.cloud.signInAnonymously();
  // Some refusals arrive as results and others as errors. Both become text, so that one check fits
  // all.
  const heard = await Promise.all(
    [
      page.cloud.call("any", null),
      page.chat.connect(7),
      page.gameLogin.logIn(7, "me@example.test", "Password1"),
      page.awards.list("KuvoLocalPlayer1"),
    ].map((call) => call.then(JSON.stringify, String)),
  );
  // In the order of the calls above. The password is looked for in Base64.
  const secrets = ["IdToken1", "MasterToken1", btoa("Password1"), "Cookie1"];
  for (const [place, said] of heard.entries()) {
    // Without the mask, the next check would also pass if the refusal had repeated nothing at all.
    expect(said).toContain("***");
    expect(said).not.toContain(secrets[place]);
  }
});
