import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../host/testing.ts";
import { registerAndInitInstance, the } from "../../config/registry.ts";
import { AttackModel } from "../../models/chaining/attack_model.ts";
import { readJsonObject } from "../../utils/exact_json.ts";
import { ApiCallsV1 } from "../api/api_calls_v1.ts";
import { ApiError } from "../api/api_error.ts";
import { UserController } from "../user_controller.ts";
import { AttacksProvider, mergeFightsByOpponent } from "./attacks_provider.ts";

const createAttackModel = (...attacks: object[]) =>
  AttackModel.fromJson(
    readJsonObject(JSON.stringify({ attacks: Object.fromEntries(attacks.map((one, n) => [`a${n}`, one])) })),
  );
const createOwnAttack = (defender: number, result: string, more = {}) => ({
  attacker_id: 1,
  attacker_name: "Me",
  defender_id: defender,
  defender_name: `P${defender}`,
  result,
  ...more,
});
const createAttackOnUser = (attacker: number | "", result: string) => ({
  attacker_id: attacker,
  attacker_name: attacker && `P${attacker}`,
  defender_id: 1,
  defender_name: "Me",
  result,
});

test("groups attacks by opponent, latest first, and keeps anonymous attacks apart", () => {
  const anonymous = createAttackOnUser("", "Hospitalized");
  const attacks = [
    createOwnAttack(7, "Mugged"),
    createOwnAttack(7, "Lost"),
    anonymous,
    createAttackOnUser(7, "Lost"),
    anonymous,
    createOwnAttack(7, "Assist"),
  ];
  const groupedAttacks = mergeFightsByOpponent(
    createAttackModel(...attacks, { ...anonymous, attacker_name: null }),
    "1",
  );
  expect(groupedAttacks.map(({ targetName, seriesResults }) => [targetName, seriesResults])).toEqual([
    ["P7", [true, false, true, true]],
    ["", [false]],
    ["", [false]],
  ]);
});

test.each<[string, object, number, number]>([
  ["won", createOwnAttack(7, "Hospitalized", { respect_gain: "2.475" }), 293, 2.475],
  ["mugged", createOwnAttack(7, "Mugged", { respect_gain: 0.75 }), 1, 0.75],
  [
    "with bonuses",
    createOwnAttack(7, "Attacked", { respect_gain: 9, modifiers: { fair_fight: 3, chain_bonus: "2" } }),
    100,
    9,
  ],
  ["without a bonus that could be", createOwnAttack(7, "Attacked", { respect_gain: 1, modifiers: { war: 0 } }), -1, 1],
  ["for nothing", createOwnAttack(7, "Attacked", { respect_gain: 0 }), -1, 0],
  ["lost", createOwnAttack(7, "Lost", { respect_gain: 3 }), -1, 0],
])("calculates level and respect of an opponent: %s", (_, attack, level, respect) => {
  expect(mergeFightsByOpponent(createAttackModel(attack), "1")).toMatchObject([
    { targetLevel: level, respectGain: respect },
  ]);
});

let platform: TestPlatform;
const getAttacks = vi.spyOn(ApiCallsV1, "getAttacks");
beforeEach(async () => {
  platform = await createTestPlatform();
  registerAndInitInstance("UserController", new UserController()).playerId = 1;
});
afterEach(() => platform.end());

test("keeps the attacks and the chosen order when a load fails, and discards the former user's attacks", async () => {
  const provider = new AttacksProvider();
  getAttacks.mockResolvedValue(
    createAttackModel(
      createOwnAttack(7, "Lost", { timestamp_ended: 5 }),
      createOwnAttack(8, "Lost", { timestamp_ended: 9 }),
    ),
  );
  expect(await provider.refreshAttackList()).toBe(true);
  provider.sortAttacks("levelDes");
  const failingResponse = Promise.withResolvers<ApiError>();
  getAttacks.mockReturnValue(failingResponse.promise);
  const failedLoad = provider.refreshAttackList();
  await vi.waitFor(() => expect(getAttacks).toHaveBeenCalledTimes(2));
  provider.sortAttacks("dateAsc");
  failingResponse.resolve(new ApiError({ errorId: 5 }));
  expect([await failedLoad, provider.currentSort]).toEqual([false, "dateAsc"]);
  expect(provider.latestFightPerOpponent.map(({ targetId }) => targetId)).toEqual(["7", "8"]);
  expect(provider.apiErrorReason).toContain("too many requests");

  const delayedResponse = Promise.withResolvers<AttackModel>();
  getAttacks.mockReturnValueOnce(delayedResponse.promise).mockResolvedValue(createAttackModel());
  const loading = provider.refreshAttackList();
  await vi.waitFor(() => expect(getAttacks).toHaveBeenCalledTimes(3));
  the("UserController").playerId = 2;
  provider.clearAttacks();
  expect(provider.latestFightPerOpponent).toEqual([]);
  delayedResponse.resolve(createAttackModel(createOwnAttack(9, "Lost")));
  await loading;
  expect(provider).toMatchObject({ latestFightPerOpponent: [], areAttacksLoaded: true, currentSort: "dateAsc" });
});
