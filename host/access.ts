import { createHash, randomBytes } from "node:crypto";
import { join } from "node:path";
import { keepOutOfLogs } from "../src/utils/log.ts";
import { SmallStore } from "./files/small_store.ts";

const codeMs = 10 * 60_000;
const hash = (text: string) => createHash("sha256").update(text).digest("base64url");

/**
 * Who may use the host. The address that is opened or printed carries a one-time code behind "#", which no server or
 * proxy ever sees; the page swaps it for a token. Only the tokens' hashes are stored.
 */
export class Access {
  private readonly _codes = new Map<string, number>();
  private readonly _store: SmallStore<number>;
  private _known: ReadonlyMap<string, number> = new Map();

  constructor(folder: string) {
    this._store = new SmallStore(join(folder, "host", "sessions.json"));
  }

  async load() {
    this._known = await this._store.read();
  }

  newCode(): string {
    const code = randomBytes(24).toString("base64url");
    keepOutOfLogs(code);
    this._codes.set(hash(code), Date.now() + codeMs);
    return code;
  }

  /** Null: the code is wrong, old or used. A browser that has a token already keeps it. */
  async swap(code: string, known = ""): Promise<string | null> {
    const until = this._codes.get(hash(code));
    this._codes.delete(hash(code));
    if (until === undefined || until < Date.now()) return null;
    if (this.isToken(known)) return known;
    const token = randomBytes(32).toString("base64url");
    keepOutOfLogs(token);
    await this._store.change((tokens) => void tokens.set(hash(token), Date.now()));
    return token;
  }

  isToken = (token: string): boolean => this._known.has(hash(token));
}
