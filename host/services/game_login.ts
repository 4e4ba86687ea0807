/*
 * Logs a player in to the game, keeps the login in the secret store and turns it into URLs that
 * sign a browser in. Both sign-in routes run as the pending login, then hand the website's reply
 * to one routine that checks and stores it. Asking for the stored login waits for that pending
 * work. Each deletion raises a counter that is compared before storing, so a login begun earlier
 * can't bring deleted data back.
 */
import { createHash } from "node:crypto";
import bcrypt from "bcryptjs";
import type { GameLogin, LoginMethod, LoginRefusal, StoredLoginSummary } from "../../src/platform/game_login.ts";
import { PlatformError } from "../../src/platform/platform_error.ts";
import { JsonError, type JsonObject, readJsonObject, writeJson } from "../../src/utils/exact_json.ts";
import { keepOutOfLogs } from "../../src/utils/log.ts";
import type { HostContext } from "../context.ts";
import { createHttpService } from "./http.ts";
import { getPrivateFileSecretStore } from "./secure_store.ts";

const requestTimeoutMs = 15_000;
const jsonContentType = "application/json";
/**
 * A new login writes all three entries together, and reading returns null if one is absent. Only
 * the owner entry names the player to whom the other two belong.
 */
const loginSecretKeys = { hash: "kuvo_nativePasswordHash", token: "kuvo_nativeSToken", owner: "kuvo_nativeLogin" };

interface StoredLogin extends StoredLoginSummary {
  playerId: number;
  /**
   * Comes from the game's reply and isn't computed here.
   */
  passwordHash: string;
  /**
   * The Base64 form of a bcrypt hash of `passwordHash`, made once at login and sent as `stoken`.
   */
  loginToken: string;
}

/**
 * Runs a request and converts unreadable responses to a "network" error, as they don't mean that the login was refused.
 * The original error could quote secrets.
 */
async function convertJsonErrorsToNetworkError<T>(work: () => Promise<T>): Promise<T> {
  try {
    return await work();
  } catch (error) {
    if (!(error instanceof JsonError || error instanceof SyntaxError)) throw error;
    throw new PlatformError("network", "The game's answer can't be read");
  }
}

const encodeBase64 = (text: string) => Buffer.from(text).toString("base64");

const bcryptRounds = 10;
/** Creates the token by which the game recognises this login later. Each login gets a new one. */
const createReusableLoginToken = async (hash: string) => encodeBase64(await bcrypt.hash(hash, bcryptRounds));

export function createGameLoginService(context: HostContext): GameLogin {
  const { config } = context;
  const secretStore = getPrivateFileSecretStore(context);
  const http = createHttpService(context);
  /** Number of deletions so far. A login that was in progress during a deletion isn't stored. */
  let deletionCount = 0;
  /** The login in progress. A client that was reloaded meanwhile waits for its result. */
  let pendingLogin: Promise<unknown> = Promise.resolve();
  // The promise kept for waiting swallows errors, so `getStoredLogin` still reads the store after
  // a failed login, while the caller of the login gets the rejection.
  const runLogin = (work: () => Promise<StoredLoginSummary | LoginRefusal>) => {
    const login = convertJsonErrorsToNetworkError(work);
    pendingLogin = login.catch(() => undefined);
    return login;
  };

  async function postJson(
    path: string,
    fields: Record<string, string | number>,
    contentType = jsonContentType,
  ): Promise<JsonObject> {
    const { status, body } = await http.request({
      url: `${config.game.site}/${path}`,
      method: "POST",
      headers: { "content-type": contentType },
      body: new TextEncoder().encode(writeJson(fields)),
      timeoutMs: requestTimeoutMs,
    });
    if (status >= 200 && status < 300) return readJsonObject(new TextDecoder().decode(body));
    // Reports redirects and too many requests (429) as a network error, as they don't mean that the login was refused.
    const isWebsiteUnavailable = status < 400 || status >= 500 || status === 429;
    // A 302, 429 or 503 becomes "network", a 403 or 404 becomes "other".
    throw new PlatformError(isWebsiteUnavailable ? "network" : "other", "The game's website fails", status);
  }
  const postStep = (name: string, fields: Record<string, string | number>, contentType = jsonContentType) =>
    postJson("page.php?sid=ZendraMobileApp", { step: name, ...fields }, contentType);

  async function readStoredLogin(playerId: number): Promise<StoredLogin | null> {
    const [storedOwner, hash, token] = await Promise.all([
      secretStore.get(loginSecretKeys.owner),
      secretStore.get(loginSecretKeys.hash),
      secretStore.get(loginSecretKeys.token),
    ]);
    if (!storedOwner || !hash || !token) return null;
    const storedOwnerJson = readJsonObject(storedOwner);
    const email = storedOwnerJson.text("email");
    if (storedOwnerJson.int("playerId") !== playerId || email === "") return null;
    const method = storedOwnerJson.text("method") as LoginMethod;
    return {
      playerId,
      email,
      method,
      isRefused: storedOwnerJson.bool("isRefused", false),
      passwordHash: hash,
      loginToken: token,
    };
  }

  /** Stores whether the game has refused the login, for the settings page. */
  async function storeRefusal(
    { playerId, email, method, passwordHash: hash, ...storedLogin }: StoredLogin,
    isRefused: boolean,
  ) {
    // Skips the change if the user has logged in again or logged out meanwhile.
    if (isRefused === storedLogin.isRefused || (await readStoredLogin(playerId))?.passwordHash !== hash) return;
    // Rewrites only the owner entry. The hash and token stay, so a later accepted request can
    // clear the flag again.
    await secretStore.set(loginSecretKeys.owner, writeJson({ playerId, email, method, isRefused }));
  }

  /** Checks the whole response before storing the new login in place of the old one. */
  async function storeLogin(
    reply: JsonObject,
    playerId: number,
    method: LoginMethod,
    typedEmail: string | undefined,
    previousDeletionCount: number,
  ): Promise<StoredLoginSummary | LoginRefusal> {
    if (reply.get("success") !== true) {
      const captchaRequired = reply.get("isCaptchaRequired") === true;
      return { refusalMessage: reply.text("message", null), captchaRequired };
    }
    // The typed address wins. The Google sign-in passes undefined, so there the address comes from
    // the reply.
    const [email, hash] = [typedEmail ?? reply.text("email"), reply.text("hash")];
    if (!email || !hash) throw new PlatformError("other", "The game's answer is incomplete");
    if (reply.int("playerId", playerId) !== playerId) {
      return { refusalMessage: "This is the login of another player than the API key's", captchaRequired: false };
    }
    const token = await createReusableLoginToken(hash);
    // Must come after the last wait before storing, as a deletion can happen during the request or
    // the hashing. If the count was 3 at the start and is 4 here, the login is dropped.
    if (previousDeletionCount !== deletionCount) throw new PlatformError("cancelled", "The player has changed");
    // Leaves out `isRefused`, which then reads as false, so a new login clears an earlier refusal.
    await secretStore.setOrDeleteSecrets({
      [loginSecretKeys.hash]: hash,
      [loginSecretKeys.token]: token,
      [loginSecretKeys.owner]: writeJson({ playerId, email, method }),
    });
    return { email, method };
  }

  return {
    async getStoredLogin(playerId) {
      await pendingLogin;
      const login = await readStoredLogin(playerId);
      return login && { email: login.email, method: login.method, ...(login.isRefused && { isRefused: true }) };
    },

    logInWithPassword: (playerId, email, password) =>
      runLogin(async () => {
        // Taken before the first wait. Read later, it would miss a deletion that happened during
        // the request.
        const previousDeletionCount = deletionCount;
        keepOutOfLogs(password);
        // Holds the password in Base64, e.g. "abc" as "YWJj". The hash that is stored later comes
        // from the reply.
        const loginFields = { email, passwordHash: encodeBase64(password) };
        return storeLogin(
          await postStep("getNewDataForLogin", loginFields),
          playerId,
          "password",
          email,
          previousDeletionCount,
        );
      }),

    logInWithGoogle: (playerId) =>
      runLogin(async () => {
        if (!config.client.usesLocalGame) throw new PlatformError("notConfigured", "There is no such sign-in here");
        const previousDeletionCount = deletionCount;
        const googleAccount = await postJson("googleSignIn.php", { player: playerId });
        const idtoken = googleAccount.text("idtoken");
        keepOutOfLogs(idtoken);
        const reply = await postStep("getNewDataForGoogleLogin", { idtoken }, "text/plain; charset=utf-8");
        return storeLogin(reply, playerId, "google", undefined, previousDeletionCount);
      }),

    // Returns null without a stored login or if the game refuses it. The URL ends with an empty
    // `redirectUrl=`, so the target can be appended.
    createLoginUrlPrefix: (playerId) =>
      convertJsonErrorsToNetworkError(async () => {
        const login = await readStoredLogin(playerId);
        if (!login) return null;
        const reply = await postStep("getInitData", { player_id: playerId, stoken: login.loginToken });
        // A reply without a player ID gives null here and so counts as refused too.
        const isRefused = reply.int("playerId", null) !== playerId;
        // Runs before the null return, so that a refusal is recorded. After an accepted request it
        // clears an old one.
        await storeRefusal(login, isRefused);
        if (isRefused) return null;
        const email = login.email.toLowerCase();
        const serverTime = reply.object("userData").int("serverTimestamp");
        // Joins address, time and hash without separators. The time is the server's, so a wrong
        // local clock doesn't matter.
        const digest = createHash("md5").update(`${email}${serverTime}${login.passwordHash}`).digest("hex");
        keepOutOfLogs(digest);
        const username = encodeURIComponent(email);
        return `${config.client.gameSite}/citywatch-auth.php?username=${username}&hashutp=${digest}&redirectUrl=`;
      }),

    async deleteStoredLogin(exceptPlayerId) {
      // Raised before any wait, so a login in progress is dropped even if the stored one is kept
      // below.
      deletionCount++;
      pendingLogin = Promise.resolve();
      if (exceptPlayerId !== undefined && (await readStoredLogin(exceptPlayerId))) return;
      await secretStore.setOrDeleteSecrets(
        Object.fromEntries(Object.values(loginSecretKeys).map((key) => [key, null])),
      );
    },
  };
}
