import { createHash, createHmac, randomBytes } from "node:crypto";
import { join } from "node:path";
import { errorText, keepOutOfLogs, log } from "../src/utils/log.ts";
import { removeFile } from "./files/atomic_files.ts";
import { JsonFileStore } from "./files/json_file_store.ts";

const codeLifetimeMs = 10 * 60_000;
const hashText = (text: string) => createHash("sha256").update(text).digest("base64url");
/** Returns the id of the browser with this token: the token's hash, which may appear where the token must not. */
export const getBrowserId = hashText;

interface OneTimeCode {
  /**
   * The token created for this code. The code stays valid until the token is first used, as the response may have been
   * lost.
   */
  token?: string;
  expiryTimer: NodeJS.Timeout;
  onExpired(): void;
}

/**
 * Decides which browsers may use the host. Sign-in links carry a one-time code behind "#", which browsers don't send to
 * servers. The client exchanges the code for a token. Only hashes of tokens are stored.
 */
export class Access {
  private readonly _oneTimeCodes = new Map<string, OneTimeCode>();
  private readonly _path: string;
  private readonly _tokenStore: JsonFileStore<number>;
  private readonly _tokenHashes = new Set<string>();

  constructor(folder: string) {
    this._path = join(folder, "host", "sessions.json");
    this._tokenStore = new JsonFileStore(this._path);
  }

  async loadTokens() {
    for (const name of (await this._tokenStore.readValues()).keys()) this._tokenHashes.add(name);
  }

  /** Creates a one-time code. `onExpired` runs when the code is no longer valid. */
  createOneTimeCode(onExpired: () => void = () => undefined): string {
    const code = randomBytes(24).toString("base64url");
    keepOutOfLogs(code);
    const codeHash = hashText(code);
    this._oneTimeCodes.set(codeHash, {
      onExpired,
      expiryTimer: setTimeout(() => this._cancelOneTimeCode(codeHash), codeLifetimeMs).unref(),
    });
    return code;
  }

  /**
   * Returns the proof that the host knows the token with this id (see `makeHostChallenge`). For an unknown token,
   * returns a new token for the one-time code, or null if the code isn't valid.
   */
  async proveIdentityOrSignIn(code: string, tokenId: string, nonce: string): Promise<string | null> {
    for (const storedHash of this._tokenHashes) {
      const tokenHash = Buffer.from(storedHash, "base64url");
      if (createHash("sha256").update(tokenHash).digest("base64") !== tokenId) continue;
      this._cancelOneTimeCode(hashText(code));
      return createHmac("sha256", tokenHash).update(nonce).digest("base64");
    }
    return this.signIn(code, "");
  }

  /**
   * Returns the browser's token if it is valid, otherwise a new token for the one-time code. Null: neither is valid.
   */
  async signIn(code: string, knownToken: string): Promise<string | null> {
    if (this.acceptToken(knownToken)) {
      this._cancelOneTimeCode(hashText(code));
      return knownToken;
    }
    const oneTimeCode = this._oneTimeCodes.get(hashText(code));
    if (!oneTimeCode) return null;
    if (oneTimeCode.token === undefined) {
      const token = randomBytes(32).toString("base64url");
      keepOutOfLogs(token);
      oneTimeCode.token = token;
      this._tokenHashes.add(hashText(token));
      // If the token can't be stored, it is valid until the host ends.
      await this._tokenStore
        .updateValues((tokens) => void tokens.set(hashText(token), Date.now()))
        .catch((error) => log(`A browser's access can't be stored: ${errorText(error)}`, "host"));
    }
    return oneTimeCode.token;
  }

  isSignedIn(browserId: string): boolean {
    return this._tokenHashes.has(browserId);
  }

  /** Returns whether the token is valid. If so, its one-time code expires, as the browser has received the token. */
  acceptToken(token: string): boolean {
    if (!this.isSignedIn(getBrowserId(token))) return false;
    for (const [codeHash, code] of this._oneTimeCodes) if (code.token === token) this._cancelOneTimeCode(codeHash);
    return true;
  }

  /** Signs out all browsers and cancels all one-time codes. */
  async signOutAll() {
    this.cancelOneTimeCodes();
    this._tokenHashes.clear();
    // Deletes the file first: on a full disk the emptied list may be written too late, and the old tokens would be
    // valid again after a restart.
    await removeFile(this._path);
    await this._tokenStore.updateValues((tokens) => tokens.clear());
  }

  cancelOneTimeCodes() {
    for (const codeHash of [...this._oneTimeCodes.keys()]) this._cancelOneTimeCode(codeHash);
  }

  private _cancelOneTimeCode(codeHash: string) {
    const code = this._oneTimeCodes.get(codeHash);
    if (!code) return;
    this._oneTimeCodes.delete(codeHash);
    clearTimeout(code.expiryTimer);
    code.onExpired();
  }
}
