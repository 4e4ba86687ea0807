import type { CloudUser } from "../../src/platform/cloud.ts";
import { PlatformError } from "../../src/platform/platform_error.ts";
import { type JsonObject, readJsonObject, writeJson } from "../../src/utils/exact_json.ts";
import { keepOutOfLogs } from "../../src/utils/log.ts";
import type { HostContext } from "../context.ts";
import { getPrivateFileSecretStore } from "../services/secure_store.ts";
import {
  type CloudHttpClient,
  type CloudReply,
  type CloudRequest,
  getCloudConfigOrThrow,
  getCloudServiceUrl,
} from "./cloud_client.ts";

interface StoredUser extends CloudUser {
  refreshToken: string;
}

/**
 * Errors which mean that this device can never act for the user again. After any other error the user is kept: the
 * player's document would be lost together with the user.
 */
const deletedUserErrorPattern = /^(INVALID_REFRESH_TOKEN|TOKEN_EXPIRED|USER_NOT_FOUND|USER_DISABLED)\b/;
export const isDeletedUserError = (error: unknown) =>
  error instanceof PlatformError && deletedUserErrorPattern.test(error.message);
const tokenRenewalMarginMs = 30_000;

/** Returns the HTTP headers that authenticate the user. Null: nobody is signed in. */
export const createAuthorizationHeaders = (token: string | null): Record<string, string> =>
  token ? { authorization: `Bearer ${token}` } : {};

/** Replaces the cloud's error text by the one that the client's sign-in code looks for. */
function translateSignInErrorForClient(error: unknown): unknown {
  if (!(error instanceof PlatformError)) return error;
  if (/TOO_MANY_ATTEMPTS/.test(error.message)) return new PlatformError("refused", "too-many-requests", error.code);
  if (error.kind === "network") return new PlatformError("network", "network-request-failed", error.code);
  return error;
}

/** The anonymous user of a cloud project. The user is stored across restarts, separately for each project. */
export class CloudIdentity {
  private readonly _hostContext: HostContext;
  private readonly _client: CloudHttpClient;
  private _storedUserPromise: Promise<StoredUser | null> | undefined;
  private _token: { user: StoredUser; text: string; renewAt: number } | undefined;
  private _pendingRenewal: Promise<string> | undefined;
  private _pendingSignIn: Promise<CloudUser> | undefined;

  constructor(context: HostContext, client: CloudHttpClient) {
    this._hostContext = context;
    this._client = client;
  }

  async getCurrentUser(): Promise<CloudUser | null> {
    const user = await this._loadUser();
    return user && { uid: user.uid };
  }

  /** Returns the current user's refresh token. A caller who keeps it can still act for the user after a sign-out. */
  async getRefreshToken(): Promise<string | undefined> {
    return (await this._loadUser())?.refreshToken;
  }

  /** Returns the signed-in user, or creates an anonymous one. Simultaneous calls create only one. */
  signInAnonymously(): Promise<CloudUser> {
    this._pendingSignIn ??= this._getOrCreateUser().finally(() => {
      this._pendingSignIn = undefined;
    });
    return this._pendingSignIn;
  }

  async signOut() {
    await this._storeUser(null);
    this._hostContext.emitToHostAndClient("cloud.user", null);
  }

  /**
   * Sends the request that `createRequest` returns for the user's token, which is null if nobody is signed in. If the
   * cloud refuses an expired token, renews the token and repeats the request once.
   */
  async sendWithUserToken(createRequest: (token: string | null) => CloudRequest): Promise<CloudReply> {
    const token = await this._getValidToken();
    try {
      return await this._client.send(createRequest(token));
    } catch (error) {
      const isTokenExpired = error instanceof PlatformError && (error.code === "UNAUTHENTICATED" || error.code === 401);
      if (!isTokenExpired || token === null) throw error;
      if (this._token?.text === token) this._token = undefined;
      return this._client.send(createRequest(await this._getValidToken()));
    }
  }

  private get _storageKey() {
    return `cloudUser.${getCloudConfigOrThrow(this._hostContext).projectId}`;
  }

  private _loadUser() {
    this._storedUserPromise ??= getPrivateFileSecretStore(this._hostContext)
      .get(this._storageKey)
      .then((text) => {
        if (text === null) return null;
        const storedUser = readJsonObject(text);
        const refreshToken = storedUser.text("refreshToken");
        keepOutOfLogs(refreshToken);
        return { uid: storedUser.text("uid"), refreshToken };
      });
    this._storedUserPromise.catch(() => {
      this._storedUserPromise = undefined;
    });
    return this._storedUserPromise;
  }

  private async _storeUser(user: StoredUser | null) {
    const secretStore = getPrivateFileSecretStore(this._hostContext);
    if (user) {
      keepOutOfLogs(user.refreshToken);
      await secretStore.set(this._storageKey, writeJson({ uid: user.uid, refreshToken: user.refreshToken }));
    } else await secretStore.delete(this._storageKey);
    this._token = undefined;
    this._storedUserPromise = Promise.resolve(user);
  }

  private async _getOrCreateUser(): Promise<CloudUser> {
    const existingUser = await this.getCurrentUser();
    if (existingUser) return existingUser;
    const cloud = getCloudConfigOrThrow(this._hostContext);
    const url = `${getCloudServiceUrl(cloud, "identitytoolkit.googleapis.com")}/v1/accounts:signUp?key=${cloud.apiKey}`;
    try {
      const reply = (await this._client.send({ url, body: { returnSecureToken: true } })).parsedBody as JsonObject;
      const user = { uid: reply.text("localId"), refreshToken: reply.text("refreshToken") };
      await this._storeUser(user);
      this._cacheToken(user, reply.text("idToken"), reply.text("expiresIn"));
      this._hostContext.emitToHostAndClient("cloud.user", { uid: user.uid });
      return { uid: user.uid };
    } catch (error) {
      throw translateSignInErrorForClient(error);
    }
  }

  private _cacheToken(user: StoredUser, text: string, seconds: string) {
    keepOutOfLogs(text);
    this._token = { user, text, renewAt: Date.now() + Number(seconds) * 1000 - tokenRenewalMarginMs };
  }

  private async _getValidToken(): Promise<string | null> {
    const user = await this._loadUser();
    if (!user) return null;
    if (this._token?.user === user && Date.now() < this._token.renewAt) return this._token.text;
    this._pendingRenewal ??= this._renewToken(user).finally(() => {
      this._pendingRenewal = undefined;
    });
    return this._pendingRenewal;
  }

  /** Requests new tokens for the user with this refresh token, who may have signed out. */
  async requestNewTokens(refreshToken: string): Promise<JsonObject> {
    const cloud = getCloudConfigOrThrow(this._hostContext);
    const url = `${getCloudServiceUrl(cloud, "securetoken.googleapis.com")}/v1/token?key=${cloud.apiKey}`;
    const body = String(new URLSearchParams({ grant_type: "refresh_token", refresh_token: refreshToken }));
    return (await this._client.send({ url, body })).parsedBody as JsonObject;
  }

  private async _renewToken(user: StoredUser): Promise<string> {
    try {
      const reply = await this.requestNewTokens(user.refreshToken);
      if ((await this._loadUser()) !== user) throw new PlatformError("cancelled", "The user signed out");
      const refreshToken = reply.text("refresh_token");
      const renewedUser = refreshToken === user.refreshToken ? user : { uid: user.uid, refreshToken };
      if (renewedUser !== user) await this._storeUser(renewedUser);
      this._cacheToken(renewedUser, reply.text("id_token"), reply.text("expires_in"));
      return reply.text("id_token");
    } catch (error) {
      if (isDeletedUserError(error) && (await this._loadUser()) === user) await this.signOut();
      throw error;
    }
  }
}
