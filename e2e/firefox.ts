import { type ChildProcess, spawn, spawnSync } from "node:child_process";
import { mkdtempSync, writeFileSync } from "node:fs";
import { rm } from "node:fs/promises";
import { constants, setPriority, tmpdir } from "node:os";
import { join } from "node:path";
import { WebSocket } from "ws";
import type { Point } from "./fingers.ts";
import { maxWaitMs } from "./timeouts.ts";

/** Enables touch as on a phone and a readable clipboard, and disables the pages and dialogs of a first start. */
const defaultPreferences = {
  "dom.w3c_touch_events.enabled": 1,
  "dom.events.testing.asyncClipboard": true,
  "browser.shell.checkDefaultBrowser": false,
  "datareporting.policy.dataSubmissionEnabled": false,
  "app.normandy.enabled": false,
};

interface FirefoxMessage {
  id?: number;
  result?: Record<string, unknown>;
  message?: string;
}

const pause = (ms: number) => new Promise((done) => setTimeout(done, ms));

interface ElementReference {
  sharedId: string;
}

/** Calls `findValue` again and again until it returns a truthy value. */
async function pollUntilTruthy<T>(description: string, findValue: () => Promise<T>): Promise<NonNullable<T>> {
  const start = performance.now();
  while (performance.now() - start < maxWaitMs) {
    const value = await findValue();
    if (value) return value;
    await pause(50);
  }
  throw new Error(`Firefox doesn't come to ${description}`);
}

/** Name of the command that starts Firefox. Undefined: Firefox isn't installed. */
export const firefoxCommandIfInstalled = ["firefox", "firefox-esr"].find(
  (name) => spawnSync("which", [name]).status === 0,
);

/**
 * Raises the priority of a process. Chromium does that for itself, so Firefox would hardly run beside several of them.
 */
function raisePriority(id: number) {
  try {
    setPriority(id, constants.priority.PRIORITY_ABOVE_NORMAL);
  } catch {
    // Continues without, as this user may not change priorities.
  }
}

/**
 * An ordinary Firefox with one page, controlled through WebDriver BiDi. Playwright supports only its own modified
 * Firefox.
 */
export class Firefox {
  private readonly _process: ChildProcess;
  private readonly _profileFolder: string;
  private readonly _socket: WebSocket;
  private readonly _pendingCalls = new Map<number, { done(result: never): void; fail(error: Error): void }>();
  private _lastCallId = 0;
  private _pageId = "";

  private constructor(process: ChildProcess, folder: string, socket: WebSocket) {
    this._process = process;
    this._profileFolder = folder;
    this._socket = socket;
    socket.on("message", (data) => {
      const { id = 0, result, message } = JSON.parse(String(data)) as FirefoxMessage;
      const call = this._pendingCalls.get(id);
      this._pendingCalls.delete(id);
      if (result) call?.done(result as never);
      else call?.fail(new Error(message));
    });
  }

  static async start(
    program: string,
    viewport: { width: number; height: number },
    extraPreferences: Record<string, string | number | boolean> = {},
  ): Promise<Firefox> {
    const folder = mkdtempSync(join(tmpdir(), "kuvo-firefox-"));
    const allPreferences = Object.entries({ ...defaultPreferences, ...extraPreferences });
    const lines = allPreferences.map(([name, value]) => `user_pref("${name}", ${JSON.stringify(value)});\n`);
    writeFileSync(join(folder, "user.js"), lines.join(""));
    const args = ["--headless", "--no-remote", "--profile", folder, "--remote-debugging-port", "0"];
    const child = spawn(program, args, { stdio: ["ignore", "ignore", "pipe"] });
    raisePriority(child.pid!);
    const address = await new Promise<string>((done, fail) => {
      let output = "";
      child.stderr.on("data", (part) => {
        output += part;
        const socketAddress = /BiDi listening on (ws:\S+)/.exec(output)?.[1];
        if (socketAddress) done(socketAddress);
      });
      child.on("exit", () => fail(new Error(`Firefox ended: ${output}`)));
    });
    const socket = new WebSocket(`${address}/session`);
    await new Promise((done) => socket.once("open", done));
    const browser = new Firefox(child, folder, socket);
    await browser._send("session.new", { capabilities: {} });
    [browser._pageId = ""] = await browser._getPageIds();
    await browser._send("browsingContext.setViewport", { context: browser._pageId, viewport, devicePixelRatio: 2 });
    return browser;
  }

  private async _getPageIds(): Promise<string[]> {
    const { contexts } = await this._send<{ contexts: { context: string }[] }>("browsingContext.getTree", {});
    return contexts.map(({ context }) => context);
  }

  /** Closes the page and opens an empty one, as Firefox would otherwise end. */
  async replaceWithEmptyPage() {
    const { context } = await this._send<{ context: string }>("browsingContext.create", { type: "tab" });
    await this._send("browsingContext.close", { context: this._pageId });
    this._pageId = context;
  }

  /** Waits for a page that opens by itself, and controls that one from now on. */
  async waitForNewPageAndSwitch() {
    const before = this._pageId;
    while (this._pageId === before) {
      this._pageId = (await this._getPageIds()).find((page) => page !== before) ?? before;
      await pause(50);
    }
  }

  private _send<T>(method: string, params: object): Promise<T> {
    const id = ++this._lastCallId;
    this._socket.send(JSON.stringify({ id, method, params }));
    return new Promise<T>((done, fail) => this._pendingCalls.set(id, { done, fail }));
  }

  async openUrl(url: string) {
    await this._send("browsingContext.navigate", { context: this._pageId, url, wait: "complete" });
  }

  /** Runs a function in the page, and returns its result. Arguments and result are sent as JSON. */
  async runInPage<T, A extends unknown[]>(pageFunction: (...args: A) => T, ...args: A): Promise<Awaited<T>> {
    const { result, exceptionDetails } = await this._send<{
      result?: { value: string };
      exceptionDetails?: { text: string };
    }>("script.callFunction", {
      functionDeclaration: `async () => JSON.stringify([await (${pageFunction})(...${JSON.stringify(args)})])`,
      target: { context: this._pageId },
      awaitPromise: true,
    });
    if (!result) throw new Error(exceptionDetails?.text);
    return JSON.parse(result.value)[0];
  }

  /** Runs a function in the page again and again until it returns a truthy value. */
  waitForTruthyResult<T, A extends unknown[]>(
    pageFunction: (...args: A) => T,
    ...args: A
  ): Promise<NonNullable<Awaited<T>>> {
    return pollUntilTruthy(`${pageFunction} with ${JSON.stringify(args)}`, () => this.runInPage(pageFunction, ...args));
  }

  private _waitForElementByRole(role: string, name: string): Promise<ElementReference> {
    const locator = { type: "accessibility", value: { role, name } };
    return pollUntilTruthy(`${role} "${name}"`, async () => {
      const locateParams = { context: this._pageId, locator, maxNodeCount: 1 };
      const { nodes } = await this._send<{ nodes: ElementReference[] }>("browsingContext.locateNodes", locateParams);
      return nodes[0];
    });
  }

  /** Taps a point, or an element with this role and name once it exists. */
  async tapPointOrElement(target: Point | { role: string; name: string }) {
    const isPoint = "x" in target;
    const origin = isPoint
      ? "viewport"
      : { type: "element", element: await this._waitForElementByRole(target.role, target.name) };
    const offset = isPoint ? { x: Math.round(target.x), y: Math.round(target.y) } : { x: 0, y: 0 };
    await this._performActions({
      type: "pointer",
      id: "finger",
      parameters: { pointerType: "touch" },
      actions: [
        { type: "pointerMove", origin, ...offset },
        { type: "pointerDown", button: 0 },
        { type: "pointerUp", button: 0 },
      ],
    });
  }

  /** Presses these keys one after the other while the keys in `held` are down. */
  async pressKeys(keys: Iterable<string>, held: string[] = []) {
    const createKeyDown = (value: string) => ({ type: "keyDown", value });
    const createKeyUp = (value: string) => ({ type: "keyUp", value });
    const keyActions = [...keys].flatMap((key) => [createKeyDown(key), createKeyUp(key)]);
    await this._performActions({
      type: "key",
      id: "keyboard",
      actions: [...held.map(createKeyDown), ...keyActions, ...held.map(createKeyUp)],
    });
  }

  private async _performActions(source: object) {
    await this._send("input.performActions", { context: this._pageId, actions: [source] });
  }

  async end() {
    const processExit = new Promise((done) => this._process.once("exit", done));
    await this._send("browser.close", {});
    await processExit;
    await rm(this._profileFolder, { recursive: true, force: true });
  }
}
