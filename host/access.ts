import { createHash, createHmac, randomBytes } from "node:crypto";
import { join } from "node:path";
import { errorText, keepOutOfLogs, log } from "../src/utils/log.ts";
import { removeFile } from "./files/atomic_files.ts";
import { JsonFileStore } from "./files/json_file_store.ts";
import { hashText } from "./hash_text.ts";

const codeLifetimeMs = 10 * 60_000;
/** Returns the hash of a browser's token. It identifies the browser where the token itself must stay secret. */
export const hashTokenToBrowserId = hashText;

interface ValidOneTimeCodeInfo {
  /**
   * The token that a browser got for this code. The code stays valid until the browser first uses the token, as the
   * response with the token may have been lost.
   */
  issuedToken?: string;
  expiryTimer: NodeJS.Timeout;
  /** Called once the code is no longer valid. Without a browser's id, it was cancelled or has expired. */
  onInvalidated(usedByBrowserId?: string): void;
}

/**
 * Decides which browsers may use the host. Sign-in links carry a one-time code behind "#", a part that browsers don't
 * send to servers. The client exchanges the code for a token. Only hashes of tokens are stored.
 */
export class Access {
  private readonly _codeInfosByHash = new Map<string, ValidOneTimeCodeInfo>();
  private readonly _tokenHashesPath: string;
  private readonly _tokenHashStore: JsonFileStore<number>;
  private readonly _tokenHashes = new Set<string>();

  constructor(folder: string) {
    this._tokenHashesPath = join(folder, "host", "sessions.json");
    this._tokenHashStore = new JsonFileStore(this._tokenHashesPath);
  }

  async loadTokenHashes() {
    for (const name of (await this._tokenHashStore.readValues()).keys()) this._tokenHashes.add(name);
  }

  /** Returns a new one-time code. `onInvalidated` runs when the code is no longer valid. */
  createOneTimeCode(
    onInvalidated: ValidOneTimeCodeInfo["onInvalidated"] = () => undefined,
    lifetimeMs = codeLifetimeMs,
  ): string {
    const code = randomBytes(24).toString("base64url");
    keepOutOfLogs(code);
    const codeHash = hashText(code);
    this._codeInfosByHash.set(codeHash, {
      onInvalidated,
      expiryTimer: setTimeout(() => this._cancelOneTimeCode(codeHash), lifetimeMs).unref(),
    });
    return code;
  }

  /**
   * Returns the proof that the host knows one of the secrets with these ids: a browser's token, otherwise a one-time
   * code (see `makeHostChallenge`). Null: the host knows none of them.
   */
  getHostProof(secretIds: string[], proofText: string): string | null {
    const hasRequestedId = (secretHash: string) =>
      secretIds.includes(createHash("sha256").update(secretHash, "base64url").digest("base64"));
    const tokenHash = [...this._tokenHashes].find(hasRequestedId);
    const codeHash = [...this._codeInfosByHash.keys()].find(hasRequestedId);
    // Cancels a code that the browser doesn't need, as it is signed in already.
    if (tokenHash && codeHash) this._cancelOneTimeCode(codeHash, tokenHash);
    const secretHash = tokenHash ?? codeHash;
    if (!secretHash) return null;
    return createHmac("sha256", Buffer.from(secretHash, "base64url")).update(proofText).digest("base64");
  }

  /** Returns a browser's token for its one-time code, or null if the code isn't valid. */
  async exchangeOneTimeCode(code: string): Promise<string | null> {
    const oneTimeCode = this._codeInfosByHash.get(hashText(code));
    if (!oneTimeCode) return null;
    if (oneTimeCode.issuedToken === undefined) {
      const token = randomBytes(32).toString("base64url");
      keepOutOfLogs(token);
      oneTimeCode.issuedToken = token;
      this._tokenHashes.add(hashText(token));
      // If the token can't be stored, it is valid until the host ends.
      await this._tokenHashStore
        .updateValues((tokens) => void tokens.set(hashText(token), Date.now()))
        .catch((error) => log(`A browser's access can't be stored: ${errorText(error)}`, "host"));
    }
    return oneTimeCode.issuedToken;
  }

  isBrowserIdSignedIn(browserId: string): boolean {
    return this._tokenHashes.has(browserId);
  }

  /**
   * Returns whether the token is valid. If so, also cancels the one-time code for which it was issued, as the browser
   * has evidently received the token.
   */
  checkTokenAndCancelCode(token: string): boolean {
    if (!this.isBrowserIdSignedIn(hashTokenToBrowserId(token))) return false;
    for (const [codeHash, code] of this._codeInfosByHash)
      if (code.issuedToken === token) this._cancelOneTimeCode(codeHash, hashTokenToBrowserId(token));
    return true;
  }

  /** Signs out all browsers and cancels all one-time codes. */
  async signOutAll() {
    this.cancelOneTimeCodes();
    this._tokenHashes.clear();
    // Deletes the file first: on a full disk the emptied list may be written too late, and the old tokens would be
    // valid again after a restart.
    await removeFile(this._tokenHashesPath);
    await this._tokenHashStore.updateValues((tokens) => tokens.clear());
  }

  cancelOneTimeCodes() {
    for (const codeHash of [...this._codeInfosByHash.keys()]) this._cancelOneTimeCode(codeHash);
  }

  private _cancelOneTimeCode(codeHash: string, usedByBrowserId?: string) {
    const code = this._codeInfosByHash.get(codeHash);
    if (!code) return;
    this._codeInfosByHash.delete(codeHash);
    clearTimeout(code.expiryTimer);
    code.onInvalidated(usedByBrowserId);
  }
}
