/*
 * Plays the outside revive services that the app can call, each with its own path, id field and
 * answers. One factory makes the handlers: it checks the request, finds the player, and picks the
 * success or the refusal according to the player's status. No request changes the world, so the
 * same call can be repeated with the same result while the player stays in hospital. The chat
 * handlers ignore the request and give a fixed message.
 */
import { intOrUndefined, readJsonObject, textOrUndefined } from "../../src/utils/exact_json.ts";
import type { ServiceHandler, ServiceResponse } from "../services.ts";
import type { Subject } from "../subject.ts";
import { getStatus } from "./status.ts";

const notInHospitalText = "This player isn't in hospital";

/** Creates a revive service with its own request format and responses. */
function createReviveService(
  path: string,
  playerIdKey: string,
  createSuccess: (name: string) => ServiceResponse,
  refusedResponse: ServiceResponse,
): ServiceHandler {
  return ({ world, method, path: requestPath, bodyText }) => {
    // Undefined means that this handler has no answer for the request. Both the method and the
    // exact path must match.
    if (method !== "POST" || requestPath !== path) return undefined;
    const id = readJsonObject(bodyText).get(playerIdKey);
    // Services may get the id as a number or as text, so 12 and "12" find the same player. A
    // missing id becomes NaN, which matches no player and leads to the refusal.
    const player = world.getPlayer(intOrUndefined(id) ?? Number(textOrUndefined(id)));
    // An unknown player and one outside the hospital get the same refusal. The success is created
    // per request because some services put the player's name into it, while the refusal is one
    // object reused for every request.
    return player && getStatus(world, player).state === "Hospital" ? createSuccess(player.name) : refusedResponse;
  };
}

const createMessageResponseBody = (text: string) => ({ message: text });
/** Handles requests to two revive services that use the same format. */
const sharedReviveService = createReviveService("/request", "zendraid", () => ({ body: { contract: false } }), {
  status: 403,
  body: {},
});

/** Responds as the chat server to which the app invites users of a revive service. */
const createNoReviveChatResponse = (): ServiceResponse => ({
  body: createMessageResponseBody("The local game has no chat server."),
});

export const reviveServicesSubject: Subject = {
  outsideServiceHandlersByName: {
    revive_nuke_chat: createNoReviveChatResponse,
    revive_uhc_chat: createNoReviveChatResponse,
    revive_wtf_chat: createNoReviveChatResponse,
    revive_midnight_chat: createNoReviveChatResponse,
    revive_wolverines_chat: createNoReviveChatResponse,
    revive_nuke: createReviveService("/api/revive-request", "zendra_player_id", () => ({ status: 201, body: {} }), {
      status: 400,
      body: {},
    }),
    revive_uhc: createReviveService("/api/request", "userID", () => ({ body: {} }), {
      status: 400,
      body: { reason: notInHospitalText },
    }),
    revive_wtf: createReviveService(
      "/wtfapi/revive",
      "userID",
      (name) => ({ body: createMessageResponseBody(`A reviver is on the way to ${name}`) }),
      {
        status: 400,
        body: createMessageResponseBody(notInHospitalText),
      },
    ),
    revive_midnight: sharedReviveService,
    revive_wolverines: sharedReviveService,
    revive_combat_ready: createReviveService(
      "/",
      "userId",
      (name) => ({ body: createMessageResponseBody(`${name}, help is coming`) }),
      {
        status: 400,
        body: createMessageResponseBody(notInHospitalText),
      },
    ),
  },
};
