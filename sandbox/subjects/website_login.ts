import { createHash, randomBytes } from "node:crypto";
import bcrypt from "bcryptjs";
import { asInt, asText, type JsonObject, readJsonObject } from "../../src/utils/exact_json.ts";
import type { Player } from "../state.ts";
import type { Reply, Subject } from "../subject.ts";
import type { World } from "../world.ts";

declare module "../state.ts" {
  interface Player {
    /** How apps log them in to the website. */
    login: {
      email: string;
      /** Given to apps in place of the password. */
      hash: string;
      /** Wrong passwords in a row. */
      failures: number;
      captcha: boolean;
    };
  }
  interface State {
    /** What the other site vouches for whom with. */
    idTokens: Record<string, number>;
  }
}

/** Of every player. This is a toy: nobody should be tempted to type a real one. */
export const password = "kuvo";

const failuresBeforeCaptcha = 3;
/** How long an address that logs in does so. */
const linkSeconds = 300;

const newHash = () => randomBytes(16).toString("hex");
const played = (world: World) => world.state.players.filter(({ key }) => key);
const withEmail = (world: World, email: string) =>
  played(world).find(({ login }) => login.email.toLowerCase() === email.toLowerCase());

const refused = (message: string, isCaptchaRequired = false) => ({ success: false, message, isCaptchaRequired });
const granted = (world: World, { id, login }: Player) => ({
  success: true,
  hash: login.hash,
  playerId: id,
  email: login.email,
  userData: { serverTimestamp: world.now() },
});

type Step = (world: World, sent: JsonObject) => Reply | Promise<Reply>;

const steps: Record<string, Step> = {
  getNewDataForLogin(world, sent) {
    const player = withEmail(world, asText(sent.get("email")) ?? "");
    if (!player) return refused("Password check is failed");
    const { login } = player;
    if (login.captcha) return refused("Please prove that you are human", true);
    if (sent.get("passwordHash") === Buffer.from(password).toString("base64")) {
      login.failures = 0;
      return granted(world, player);
    }
    login.failures++;
    login.captcha = login.failures >= failuresBeforeCaptcha;
    return refused("Password check is failed", login.captcha);
  },
  getNewDataForGoogleLogin(world, sent) {
    const token = asText(sent.get("idtoken")) ?? "";
    const { idTokens } = world.state;
    const player = Object.hasOwn(idTokens, token) ? world.player(idTokens[token]!) : undefined;
    delete idTokens[token];
    return player ? granted(world, player) : refused("This account isn't known here");
  },
  async getInitData(world, sent) {
    const player = played(world).find(({ id }) => id === asInt(sent.get("player_id")));
    const token = Buffer.from(asText(sent.get("stoken")) ?? "", "base64").toString();
    if (!player || !token.startsWith("$2b$10$") || !(await bcrypt.compare(player.login.hash, token)))
      return refused("Unknown token");
    return granted(world, player);
  },
};

/** The game's answer to an app that logs a player in. */
export async function answerApp(world: World, body: string): Promise<Reply> {
  const sent = readJsonObject(body);
  const step = asText(sent.get("step")) ?? "";
  return Object.hasOwn(steps, step) ? steps[step]!(world, sent) : refused("There is no such step");
}

/** The other site, where this player is always signed in. */
export function vouchFor(world: World, body: string): Reply {
  const idtoken = newHash();
  world.state.idTokens[idtoken] = asInt(readJsonObject(body).get("player")) ?? 0;
  return { idtoken };
}

/** Whom an address that an app has made logs in. */
export function playerOfLink(world: World, query: URLSearchParams): Player | undefined {
  const email = query.get("username") ?? "";
  const player = withEmail(world, email);
  const now = world.now();
  const isRight = (time: number) =>
    createHash("md5").update(`${email}${time}${player?.login.hash}`).digest("hex") === query.get("hashutp");
  return Array.from({ length: linkSeconds }, (_, ago) => now - ago).some(isRight) ? player : undefined;
}

/** True: that was right, and the player may try again. */
export function solveCaptcha(world: World, email: string, answer: string): boolean {
  const player = withEmail(world, email);
  if (!player || answer.trim() !== "7") return false;
  Object.assign(player.login, { captcha: false, failures: 0 });
  return true;
}

export const websiteLogin: Subject = {
  player: {
    login: ({ name }) => ({
      email: `${name.replace(/(?<=[a-z])(?=[A-Z])/, "@").toLowerCase()}.example`,
      hash: newHash(),
      failures: 0,
      captcha: false,
    }),
  },
  state: { idTokens: () => ({}) },
  changes: {
    email(_, { login }, email) {
      login.email = String(email);
    },
    /** The next login needs one. */
    captcha(_, { login }, captcha) {
      login.captcha = captcha === true;
    },
    /** As after a change of the password: apps have to log in anew. */
    newLogin(_, { login }) {
      login.hash = newHash();
    },
    /** The website no longer knows them: it shows its login form. */
    loggedOut({ state }, { id }) {
      for (const [token, player] of Object.entries(state.sessions)) if (player === id) delete state.sessions[token];
    },
  },
};
