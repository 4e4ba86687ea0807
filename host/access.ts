import { createHash, createHmac, randomBytes } from "node:crypto";
import { join } from "node:path";
import { errorText, keepOutOfLogs, log } from "../src/utils/log.ts";
import { unawaited } from "../src/utils/unawaited.ts";
import { removeFile } from "./files/atomic_files.ts";
import { JsonFileStore } from "./files/json_file_store.ts";
import { hashText } from "./hash_text.ts";

const codeLifetimeMs = 10 * 60_000;
const movedBrowserCodeLifetimeMs = 86_400_000;
/** Returns the hash of a browser's token. It identifies the browser where the token itself must stay secret. */
export const hashTokenToBrowserId = hashText;

/** Returns a random secret of this length in bytes. */
function createSecret(size: number): string {
  const secret = randomBytes(size).toString("base64url");
  keepOutOfLogs(secret);
  return secret;
}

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

/** A one-time code that stays valid after a restart. */
interface StoredOneTimeCodeInfo {
  /** Id of the browser that got the code, at the computer's former address. */
  formerBrowserId: string;
  /** In epoch milliseconds. */
  expiresAt: number;
}

/**
 * Decides which browsers may use the host. Sign-in links carry a one-time code behind "#", a part that browsers don't
 * send to servers. The client exchanges the code for a token. Only hashes of tokens and codes are stored.
 */
export class Access {
  private readonly _codeInfosByHash = new Map<string, ValidOneTimeCodeInfo>();
  private readonly _tokenHashesPath: string;
  private readonly _tokenHashStore: JsonFileStore<number>;
  private readonly _tokenHashes = new Set<string>();
  private readonly _storedCodesPath: string;
  /** Codes for moved browsers by their hashes. */
  private readonly _codeStore: JsonFileStore<StoredOneTimeCodeInfo>;
  private readonly _onBrowserMoved: (formerBrowserId: string, newBrowserId: string) => void;

  /** `onBrowserMoved`: called when a browser has signed in by a code from `createCodeForMovedBrowser`. */
  constructor(folder: string, onBrowserMoved: Access["_onBrowserMoved"] = () => undefined) {
    this._tokenHashesPath = join(folder, "host", "sessions.json");
    this._tokenHashStore = new JsonFileStore(this._tokenHashesPath);
    this._storedCodesPath = join(folder, "host", "sign_in_codes.json");
    this._codeStore = new JsonFileStore(this._storedCodesPath);
    this._onBrowserMoved = onBrowserMoved;
  }

  /** Loads the signed-in browsers and the codes that an earlier run has stored. */
  async load() {
    for (const name of (await this._tokenHashStore.readValues()).keys()) this._tokenHashes.add(name);
    for (const [codeHash, info] of await this._codeStore.readValues()) this._acceptStoredCode(codeHash, info);
  }

  /** Returns a new one-time code. `onInvalidated` runs when the code is no longer valid. */
  createOneTimeCode(onInvalidated: ValidOneTimeCodeInfo["onInvalidated"] = () => undefined): string {
    const code = createSecret(24);
    this._acceptCode(hashText(code), codeLifetimeMs, onInvalidated);
    return code;
  }

  /**
   * Returns a one-time code by which a browser signs in at this computer's new address. The code is valid for a day, also
   * after a restart, as the user gets it in a notification and may tap that hours later.
   */
  createCodeForMovedBrowser(formerBrowserId: string): string {
    const code = createSecret(24);
    const info = { formerBrowserId, expiresAt: Date.now() + movedBrowserCodeLifetimeMs };
    this._acceptStoredCode(hashText(code), info);
    const isStored = this._codeStore.updateValues((codes) => void codes.set(hashText(code), info));
    unawaited(isStored, "sign-in codes");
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
      const token = createSecret(32);
      oneTimeCode.issuedToken = token;
      this._tokenHashes.add(hashText(token));
      // After a restart, the host wouldn't know that the token was issued for this code, and would accept the code again.
      await this._deleteStoredCode(hashText(code));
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
    for (const codeHash of [...this._codeInfosByHash.keys()]) this._cancelOneTimeCode(codeHash);
    this._tokenHashes.clear();
    // Deletes each file first: on a full disk the emptied list may be written too late, and the old tokens or codes would
    // be valid again after a restart.
    await removeFile(this._tokenHashesPath);
    await this._tokenHashStore.updateValues((tokens) => tokens.clear());
    await removeFile(this._storedCodesPath);
    await this._codeStore.updateValues((codes) => codes.clear());
  }

  private _acceptCode(codeHash: string, lifetimeMs: number, onInvalidated: ValidOneTimeCodeInfo["onInvalidated"]) {
    const expiryTimer = setTimeout(() => this._cancelOneTimeCode(codeHash), lifetimeMs).unref();
    this._codeInfosByHash.set(codeHash, { onInvalidated, expiryTimer });
  }

  private _acceptStoredCode(codeHash: string, { formerBrowserId, expiresAt }: StoredOneTimeCodeInfo) {
    this._acceptCode(codeHash, Math.max(0, expiresAt - Date.now()), (newBrowserId) => {
      void this._deleteStoredCode(codeHash);
      if (newBrowserId) this._onBrowserMoved(formerBrowserId, newBrowserId);
    });
  }

  private async _deleteStoredCode(codeHash: string) {
    try {
      if ((await this._codeStore.readValues()).has(codeHash))
        await this._codeStore.updateValues((codes) => codes.delete(codeHash));
    } catch (error) {
      log(`A one-time code can't be deleted: ${errorText(error)}`, "host");
    }
  }

  private _cancelOneTimeCode(codeHash: string, usedByBrowserId?: string) {
    const code = this._codeInfosByHash.get(codeHash);
    if (!code) return;
    this._codeInfosByHash.delete(codeHash);
    clearTimeout(code.expiryTimer);
    code.onInvalidated(usedByBrowserId);
  }
}
