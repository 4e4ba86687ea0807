import { type Writable, writeJson } from "../src/utils/exact_json.ts";
import { asked, type Call, GameError, links } from "./call.ts";
import type { Reply, Selection, Subject } from "./subject.ts";
import { subjects } from "./subjects/subjects.ts";
import { minute } from "./times.ts";
import type { World } from "./world.ts";

const callsAMinute = 100;

const section = (name: keyof NonNullable<Subject["v1"]>): Record<string, Selection> =>
  Object.assign({}, ...subjects.map(({ v1 }) => v1?.[name]));
const sections = new Map(
  (["user", "faction", "company", "zendra"] as const).map((name) => [name as string, section(name)]),
);
const v2User: NonNullable<Subject["v2User"]> = Object.assign({}, ...subjects.map((subject) => subject.v2User));
const v2 = subjects.flatMap((subject) => subject.v2 ?? []);

const selectionsOf = ({ query }: Call) => (query.get("selections") ?? "").split(",");

/** Version 1: "/SECTION/ID?selections=A,B" answers with all of them in one object. */
function answerV1(section: string, call: Call): Reply {
  const table = sections.get(section);
  if (!table) throw new GameError(3);
  const reply: Reply = {};
  for (const name of selectionsOf(call)) {
    const selection = Object.hasOwn(table, name) ? table[name] : undefined;
    if (!selection) throw new GameError(4);
    Object.assign(reply, selection(call));
  }
  return reply;
}

/** `legacy` lists the selections that are wanted in their old form; "*" means all that have one. */
function answerV2User(call: Call): Reply {
  const about = { ...call, id: call.query.get("id") ?? "" };
  const legacy = (call.query.get("legacy") || call.world.legacy).split(",");
  const reply: Reply = {};
  for (const name of selectionsOf(call)) {
    const selection = Object.hasOwn(v2User, name) ? v2User[name] : undefined;
    if (!selection) throw new GameError(4);
    if (asked(about) !== call.me && !selection.ofOthers) throw new GameError(7);
    const old = legacy.includes(name) || legacy.includes("*");
    Object.assign(reply, (old && selection.before ? selection.before : selection.now)(about));
  }
  return { ...reply, ...links() };
}

/** Version 2: an address for each kind of record. The path comes without "/v2". */
function answerV2(path: string, call: Call): Reply {
  if (path === "/user") return answerV2User(call);
  for (const [pattern, answer] of v2) {
    const match = pattern.exec(path);
    if (match) return answer({ ...call, id: match[1] ?? "" });
  }
  throw new GameError(3);
}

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
