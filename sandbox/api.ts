import { type Writable, writeJson } from "../src/utils/exact_json.ts";
import { answerV1 } from "./api_v1.ts";
import { answerV2 } from "./api_v2.ts";
import { type Call, GameError } from "./call.ts";
import { minute } from "./tables.ts";
import type { World } from "./world.ts";

const callsAMinute = 100;

/** The game's API. Its own errors come with status 200, as members of the reply. */
export class Api {
  private readonly _world: World;
  private readonly _calls = new Map<string, number[]>();

  constructor(world: World) {
    this._world = world;
  }

  answer(path: string, query: URLSearchParams, authorization: string | undefined, site: string): string {
    try {
      return writeJson(this._answer(path, query, authorization, site));
    } catch (error) {
      if (!(error instanceof GameError)) throw error;
      return writeJson({ error: { code: error.code, error: error.message } });
    }
  }

  private _answer(path: string, query: URLSearchParams, authorization: string | undefined, site: string): Writable {
    const isV2 = path.startsWith("/v2/");
    const key = (isV2 && /^ApiKey (.*)$/.exec(authorization ?? "")?.[1]) || (query.get("key") ?? "");
    if (!key) throw new GameError(1);
    const me = this._world.playerWithKey(key);
    if (!me) throw new GameError(2);
    this._count(key);
    const call: Call = { world: this._world, me, id: "", query, site };
    if (isV2) return answerV2(path.slice(3), call);
    const [, section = "", id = ""] = /^\/(\w+)\/?(\d*)$/.exec(path) ?? [];
    return answerV1(section, { ...call, id });
  }

  private _count(key: string) {
    const now = this._world.clock.now();
    const recent = (this._calls.get(key) ?? []).filter((at) => at <= now && at > now - minute * 1000);
    if (recent.length >= callsAMinute) throw new GameError(5);
    this._calls.set(key, [...recent, now]);
  }
}
