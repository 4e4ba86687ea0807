import { createHash, randomBytes } from "node:crypto";
import bcrypt from "bcryptjs";
import { intOrUndefined, type JsonObject, readJsonObject, textOrUndefined } from "../../src/utils/exact_json.ts";
import type { Player } from "../state.ts";
import type { ApiResponse, Subject } from "../subject.ts";
import type { World } from "../world.ts";

declare module "../state.ts" {
  interface Player {
    /** Data for signing in to the game's website, also by apps. */
    login: {
      email: string;
      /** A random token, not a hash. Apps use it instead of the password after their first sign-in. */
      hash: string;
      /** Number of consecutive attempts with a wrong password. */
      failures: number;
      /** Whether the player must solve a captcha before the next attempt. */
      captcha: boolean;
    };
  }
  interface LocalGameState {
    /** Player ids by one-time token of the external sign-in service. */
    idTokens: Record<string, number>;
  }
}

/** The password of all players. The login page shows it, so that nobody enters a real one. */
export const websitePassword = "kuvo";

const failuresBeforeCaptcha = 3;
/** Time for which an app's sign-in link is valid. */
const linkLifetimeSeconds = 300;

const createRandomToken = () => randomBytes(16).toString("hex");
const getPlayablePlayers = (world: World) => world.state.players.filter(({ key }) => key);
export const findPlayerByEmail = (world: World, email: string) =>
  getPlayablePlayers(world).find(({ login }) => login.email.toLowerCase() === email.toLowerCase());

const createFailedSignInResponse = (message: string, isCaptchaRequired = false) => ({
  success: false,
  message,
  isCaptchaRequired,
});
const createSuccessfulSignInResponse = (world: World, { id, login }: Player) => ({
  success: true,
  hash: login.hash,
  playerId: id,
  email: login.email,
  userData: { serverTimestamp: world.nowSeconds() },
});

type SignInMethodHandler = (world: World, sentData: JsonObject) => ApiResponse | Promise<ApiResponse>;

/** Handlers by the name that apps send for each way to sign in. */
const signInMethodHandlers: Record<string, SignInMethodHandler> = {
  getNewDataForLogin(world, sentData) {
    const player = findPlayerByEmail(world, textOrUndefined(sentData.get("email")) ?? "");
    if (!player) return createFailedSignInResponse("Password check is failed");
    const { login } = player;
    if (login.captcha) return createFailedSignInResponse("Please prove that you are human", true);
    if (sentData.get("passwordHash") === Buffer.from(websitePassword).toString("base64")) {
      login.failures = 0;
      return createSuccessfulSignInResponse(world, player);
    }
    login.failures++;
    login.captcha = login.failures >= failuresBeforeCaptcha;
    return createFailedSignInResponse("Password check is failed", login.captcha);
  },
  getNewDataForGoogleLogin(world, sentData) {
    const token = textOrUndefined(sentData.get("idtoken")) ?? "";
    const { idTokens } = world.state;
    const player = Object.hasOwn(idTokens, token) ? world.getPlayer(idTokens[token]!) : undefined;
    delete idTokens[token];
    return player
      ? createSuccessfulSignInResponse(world, player)
      : createFailedSignInResponse("This account isn't known here");
  },
  /** Signs in with the token of an earlier sign-in, which the app sends as a bcrypt hash. */
  async getInitData(world, sentData) {
    const player = getPlayablePlayers(world).find(({ id }) => id === intOrUndefined(sentData.get("player_id")));
    const token = Buffer.from(textOrUndefined(sentData.get("stoken")) ?? "", "base64").toString();
    if (!player || !token.startsWith("$2b$10$") || !(await bcrypt.compare(player.login.hash, token)))
      return createFailedSignInResponse("Unknown token");
    return createSuccessfulSignInResponse(world, player);
  },
};

/** Handles sign-in requests from apps. */
export async function handleAppSignIn(world: World, body: string): Promise<ApiResponse> {
  const sentData = readJsonObject(body);
  const signInStep = textOrUndefined(sentData.get("step")) ?? "";
  return Object.hasOwn(signInMethodHandlers, signInStep)
    ? signInMethodHandlers[signInStep]!(world, sentData)
    : createFailedSignInResponse("There is no such step");
}

/** Responds as the external sign-in service: returns a one-time token for the requested player, without a password. */
export function createIdTokenResponse(world: World, body: string): ApiResponse {
  const idtoken = createRandomToken();
  world.state.idTokens[idtoken] = intOrUndefined(readJsonObject(body).get("player")) ?? 0;
  return { idtoken };
}

/** Returns the player whom an app's sign-in link signs in, or undefined if the link is invalid or expired. */
export function getPlayerByLoginLink(world: World, query: URLSearchParams): Player | undefined {
  const email = query.get("username") ?? "";
  const player = findPlayerByEmail(world, email);
  const now = world.nowSeconds();
  const isHashCorrect = (time: number) =>
    createHash("md5").update(`${email}${time}${player?.login.hash}`).digest("hex") === query.get("hashutp");
  return Array.from({ length: linkLifetimeSeconds }, (_, secondsAgo) => now - secondsAgo).some(isHashCorrect)
    ? player
    : undefined;
}

/** Checks the answer to a captcha. If it is correct, the player may try to sign in again. */
export function unlockLoginIfCaptchaCorrect(world: World, email: string, answer: string): boolean {
  const player = findPlayerByEmail(world, email);
  if (!player || answer.trim() !== "7") return false;
  Object.assign(player.login, { captcha: false, failures: 0 });
  return true;
}

export const websiteLoginSubject: Subject = {
  initialPlayerValueGetters: {
    login: ({ name }) => ({
      email: `${name.replace(/(?<=[a-z])(?=[A-Z])/, "@").toLowerCase()}.example`,
      hash: createRandomToken(),
      failures: 0,
      captcha: false,
    }),
  },
  initialLocalGameValueGetters: { idTokens: () => ({}) },
  playerPropertySetters: {
    email(_, { login }, email) {
      login.email = String(email);
    },
    /** Makes the next login require a captcha. */
    captcha(_, { login }, captcha) {
      login.captcha = captcha === true;
    },
    /** Invalidates the tokens of all apps, as after a change of password. */
    newLogin(_, { login }) {
      login.hash = createRandomToken();
    },
    /** Ends the player's website sessions. */
    loggedOut({ state }, { id }) {
      for (const [token, player] of Object.entries(state.sessions)) if (player === id) delete state.sessions[token];
    },
  },
};
