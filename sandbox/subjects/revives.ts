import { asInt, asText, readJsonObject } from "../../src/utils/exact_json.ts";
import type { Service, ServiceReply } from "../services.ts";
import type { Subject } from "../subject.ts";
import { statusOf } from "./status.ts";

const refused = "This player isn't in hospital";

/** Who sends revivers where, and how each service says yes and no. */
function service(path: string, idKey: string, yes: (name: string) => ServiceReply, no: ServiceReply): Service {
  return ({ world, method, path: asked, body }) => {
    if (method !== "POST" || asked !== path) return undefined;
    const id = readJsonObject(body).get(idKey);
    const player = world.player(asInt(id) ?? Number(asText(id)));
    return player && statusOf(world, player).state === "Hospital" ? yes(player.name) : no;
  };
}

const message = (text: string) => ({ message: text });
const vendor = service("/request", "zendraid", () => ({ body: { contract: false } }), { status: 403, body: {} });

/** Where an invite to a service's chat server leads. */
const chat = (): ServiceReply => ({ body: message("Here would be the chat server. The small game has none.") });

export const revives: Subject = {
  services: {
    revive_nuke_chat: chat,
    revive_uhc_chat: chat,
    revive_wtf_chat: chat,
    revive_midnight_chat: chat,
    revive_wolverines_chat: chat,
    revive_nuke: service("/api/revive-request", "zendra_player_id", () => ({ status: 201, body: {} }), {
      status: 400,
      body: {},
    }),
    revive_uhc: service("/api/request", "userID", () => ({ body: {} }), { status: 400, body: { reason: refused } }),
    revive_wtf: service(
      "/wtfapi/revive",
      "userID",
      (name) => ({ body: message(`A reviver is on the way to ${name}`) }),
      {
        status: 400,
        body: message(refused),
      },
    ),
    revive_midnight: vendor,
    revive_wolverines: vendor,
    revive_combat_ready: service("/", "userId", (name) => ({ body: message(`${name}, help is coming`) }), {
      status: 400,
      body: message(refused),
    }),
  },
};
