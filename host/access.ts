import { createHash, createHmac, randomBytes } from "node:crypto";
import { join } from "node:path";
import { errorText, keepOutOfLogs, log } from "../src/utils/log.ts";
import { removeFile } from "./files/atomic.ts";
import { SmallStore } from "./files/small_store.ts";

const codeMs = 10 * 60_000;
const hash = (text: string) => createHash("sha256").update(text).digest("base64url");
/** What stands for a browser where its token must not. */
export const browserIdOf = hash;

interface Code {
  /** What a browser got for it. The answer may have been lost on its way until the token is first used. */
  token?: string;
  timer: NodeJS.Timeout;
  gone(): void;
}

/**
 * Who may use the host. The address that is opened or printed carries a one-time code behind "#", which no server or
 * proxy ever sees; the page swaps it for a token. Only the tokens' hashes are stored.
 */
export class Access {
  private readonly _codes = new Map<string, Code>();
  private readonly _path: string;
  private readonly _store: SmallStore<number>;
  private readonly _known = new Set<string>();

  constructor(folder: string) {
    this._path = join(folder, "host", "sessions.json");
    this._store = new SmallStore(this._path);
  }

  async load() {
    for (const name of (await this._store.read()).keys()) this._known.add(name);
  }

  /** `gone` runs as soon as the code lets nobody in any more. */
  newCode(gone: () => void = () => undefined): string {
    const code = randomBytes(24).toString("base64url");
    keepOutOfLogs(code);
    const name = hash(code);
    this._codes.set(name, { gone, timer: setTimeout(() => this._end(name), codeMs).unref() });
    return code;
  }

  /**
   * Returns the proof that the host knows the token with this id (see `makeHostChallenge`), else a new token for the
   * one-time code, or null if that isn't valid.
   */
  async answerChallenge(code: string, tokenId: string, nonce: string): Promise<string | null> {
    for (const known of this._known) {
      const tokenHash = Buffer.from(known, "base64url");
      if (createHash("sha256").update(tokenHash).digest("base64") !== tokenId) continue;
      this._end(hash(code));
      return createHmac("sha256", tokenHash).update(nonce).digest("base64");
    }
    return this.letIn(code, "");
  }

  /** The token that this browser shows from now on: the one it has, or one for its code. Null: it isn't let in. */
  async letIn(code: string, known: string): Promise<string | null> {
    if (this.accepts(known)) {
      this._end(hash(code));
      return known;
    }
    const entry = this._codes.get(hash(code));
    if (!entry) return null;
    if (entry.token === undefined) {
      const token = randomBytes(32).toString("base64url");
      keepOutOfLogs(token);
      entry.token = token;
      this._known.add(hash(token));
      // On a broken disk the browser is let in all the same, until the host ends.
      await this._store
        .change((tokens) => void tokens.set(hash(token), Date.now()))
        .catch((error) => log(`A browser's access can't be stored: ${errorText(error)}`, "host"));
    }
    return entry.token;
  }

  /** Whether the browser with this id is still let in. */
  knows(browserId: string): boolean {
    return this._known.has(browserId);
  }

  accepts(token: string): boolean {
    if (!this.knows(browserIdOf(token))) return false;
    for (const [name, code] of this._codes) if (code.token === token) this._end(name);
    return true;
  }

  /** From now on every browser needs a new code. */
  async withdraw() {
    this.endCodes();
    this._known.clear();
    // The empty list may have to wait for room on the disk; the old one must not outlive the host.
    await removeFile(this._path);
    await this._store.change((tokens) => tokens.clear());
  }

  endCodes() {
    for (const name of [...this._codes.keys()]) this._end(name);
  }

  private _end(name: string) {
    const code = this._codes.get(name);
    if (!code) return;
    this._codes.delete(name);
    clearTimeout(code.timer);
    code.gone();
  }
}
