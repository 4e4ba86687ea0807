import { hasErrorKind, PlatformError } from "../../src/platform/platform_error.ts";
import { type JsonObject, readJson, writeJson } from "../../src/utils/exact_json.ts";
import { errorText, keepOutOfLogs, log } from "../../src/utils/log.ts";
import { Retries } from "../../src/utils/retries.ts";
import type { HostContext } from "../context.ts";
import { KeyedQueue } from "../keyed_queue.ts";
import { getPrivateFileSecretStore } from "../services/secure_store.ts";
import { getCloudConfigOrThrow } from "./cloud_client.ts";
import { type CloudIdentity, isDeletedUserError } from "./cloud_identity.ts";

/** Returns whether another attempt would fail too, as the user no longer exists or doesn't own the document. */
const isFinalError = (error: unknown) =>
  isDeletedUserError(error) || hasErrorKind(error, "refused") || hasErrorKind(error, "missing");

/**
 * Deletes players' cloud documents, which contain their API keys. If the cloud is unavailable, the deletion is repeated
 * until it succeeds, also after a restart of the host and after the user has signed out.
 */
export class PendingDocumentDeletions {
  private readonly _hostContext: HostContext;
  private readonly _cloudIdentity: CloudIdentity;
  private readonly _sendDeletionRequest: (name: string, token: string) => Promise<unknown>;
  /** Refresh tokens of the documents' owners, by document name. */
  private _ownerTokensPromise: Promise<Map<string, string>> | undefined;
  private readonly _taskQueueByDocument = new KeyedQueue();
  private readonly _retryScheduler = new Retries(() => this.retryAll());

  constructor(
    context: HostContext,
    identity: CloudIdentity,
    sendDeletionRequest: PendingDocumentDeletions["_sendDeletionRequest"],
  ) {
    this._hostContext = context;
    this._cloudIdentity = identity;
    this._sendDeletionRequest = sendDeletionRequest;
  }

  /** Deletes a document of the current user. Rejects if the first attempt fails; others then follow. */
  async delete(name: string) {
    const refreshToken = await this._cloudIdentity.getRefreshToken();
    if (!refreshToken) throw new PlatformError("refused", "No user is signed in to the cloud");
    const ownerTokens = await this._loadOwnerTokens();
    ownerTokens.set(name, refreshToken);
    // Stores the deletion before the first attempt, as the host may end while it waits for the cloud.
    await this._saveOwnerTokens(ownerTokens);
    try {
      await this.deleteIfPending(name);
    } catch (error) {
      this._retryScheduler.scheduleRetry();
      throw error;
    }
  }

  /** Tries again to delete the document if its deletion is pending. Rejects if that fails. */
  deleteIfPending(name: string): Promise<void> {
    return this._taskQueueByDocument.runTask(name, async () => {
      const ownerTokens = await this._loadOwnerTokens();
      const refreshToken = ownerTokens.get(name);
      if (refreshToken === undefined) return;
      const forgetDeletion = () => {
        ownerTokens.delete(name);
        return this._saveOwnerTokens(ownerTokens);
      };
      try {
        const newTokens = await this._cloudIdentity.requestNewTokens(refreshToken);
        await this._sendDeletionRequest(name, newTokens.text("id_token"));
      } catch (error) {
        if (isFinalError(error)) await forgetDeletion();
        throw error;
      }
      await forgetDeletion();
    });
  }

  /** Tries all pending deletions now, and again later if one fails. */
  async retryAll() {
    const ownerTokens = await this._loadOwnerTokens();
    const attempts = [...ownerTokens.keys()].map((name) =>
      this.deleteIfPending(name).catch((error) =>
        log(`A former player's document is still there: ${errorText(error)}`, "host"),
      ),
    );
    await Promise.all(attempts);
    if (ownerTokens.size > 0) this._retryScheduler.scheduleRetry();
    else this._retryScheduler.cancelRetries();
  }

  private get _storageKey() {
    return `cloudLeftBehind.${getCloudConfigOrThrow(this._hostContext).projectId}`;
  }

  private _loadOwnerTokens() {
    this._ownerTokensPromise ??= getPrivateFileSecretStore(this._hostContext)
      .get(this._storageKey)
      .then((text) => {
        const storedDeletions = text === null ? [] : (readJson(text) as JsonObject[]);
        const tokens = storedDeletions.map((one) => [one.text("name"), one.text("refreshToken")] as const);
        for (const [, refreshToken] of tokens) keepOutOfLogs(refreshToken);
        return new Map(tokens);
      });
    this._ownerTokensPromise.catch(() => {
      this._ownerTokensPromise = undefined;
    });
    return this._ownerTokensPromise;
  }

  private _saveOwnerTokens(ownerTokens: ReadonlyMap<string, string>) {
    const secretStore = getPrivateFileSecretStore(this._hostContext);
    const storedDeletions = [...ownerTokens].map(([name, refreshToken]) => ({ refreshToken, name }));
    return storedDeletions.length > 0
      ? secretStore.set(this._storageKey, writeJson(storedDeletions))
      : secretStore.delete(this._storageKey);
  }
}
