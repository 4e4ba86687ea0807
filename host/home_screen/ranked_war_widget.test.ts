/*
 * Checks which ranked war is chosen and how it is described. `getValues` builds a reply from short
 * descriptions of wars, whose times are given relative to a stopped clock, and passes it through
 * the model to `getRankedWarValues`. The player belongs to faction 8 throughout.
 */
import { afterEach, beforeEach, expect, test } from "vitest";
import { RankedWarsModel } from "../../src/models/chaining/ranked_wars_model.ts";
import { OwnProfileBasic } from "../../src/models/profile/own_profile_basic.ts";
import { clock } from "../../src/utils/clock.ts";
import { readJsonObject } from "../../src/utils/exact_json.ts";
import { getRankedWarValues } from "./ranked_war_widget.ts";

const now = Date.UTC(2026, 2, 5, 14) / 1000;
const minute = 60;
const hour = 3600;
beforeEach(() => clock.stopAt(now * 1000));
afterEach(() => clock.reset());

const player = OwnProfileBasic.fromJson(readJsonObject('{"faction":{"faction_id":8,"faction_tag":"ASH"}}'));
interface War {
  startsInSeconds: number;
  /**
   * If omitted, the war gets an end of 0, which stands for a war that hasn't ended.
   */
  endedSecondsAgo?: number;
  /**
   * Any id other than 8 makes it a war between strangers, which must not be shown.
   */
  userFactionId?: number;
  userFactionScore?: number;
}
function getValues(...wars: War[]) {
  // A war's position becomes its id and part of the enemy's name, so "Enemy 1" in an expectation
  // means the second war passed.
  const rankedWarEntries = wars.map(
    ({ startsInSeconds, endedSecondsAgo, userFactionId = 8, userFactionScore = 100 }, id) => {
      const factions = {
        [userFactionId]: { name: "Ashes", score: userFactionScore, chain: 47 },
        12: { name: `Enemy ${id}`, score: 100, chain: 0 },
      };
      return [
        id,
        {
          factions,
          war: {
            start: now + startsInSeconds,
            end: endedSecondsAgo ? now - endedSecondsAgo : 0,
            target: 5000,
            winner: 0,
          },
        },
      ];
    },
  );
  const reply = JSON.stringify({ rankedwars: Object.fromEntries(rankedWarEntries) });
  return getRankedWarValues(RankedWarsModel.fromJson(readJsonObject(reply)), player, "zendraTime");
}

test.each([
  [14 * minute + 59, "about to start!", true],
  [50 * minute, "in less than 1h!", true],
  [23 * hour, "in 23h", true],
  [30.5 * hour, "in 1d 06h", false],
])("describes a war that starts in %i seconds as %s", (startsInSeconds, text, isSoon) => {
  expect(getValues({ startsInSeconds })).toMatchObject({
    rw_state: "upcoming",
    rw_countdown_string: text,
    rw_upcoming_soon: isSoon,
  });
});

/**
 * Began 90 hours ago, earlier than the oldest end used below, 72 hours ago.
 */
const pastWar = { startsInSeconds: -90 * hour };
// An unfinished war comes before a finished one, even if it is later in the reply. Of two finished
// wars the first in the reply is shown, though it ended earlier: 47 hours before 14:00 on 5 March
// is 15:00 on 3 March.
test.each<[string, War[], object]>([
  [
    "none of the player's",
    [{ startsInSeconds: hour, userFactionId: 5 }],
    { rw_widget_visibility: false, rw_player_chain: 0 },
  ],
  ["one that ended three days ago", [{ ...pastWar, endedSecondsAgo: 72 * hour }], { rw_widget_visibility: false }],
  [
    "one under way",
    [{ startsInSeconds: -hour }],
    {
      rw_state: "active",
      rw_player_score: 100,
      rw_target_score: 5000,
      rw_player_chain: 47,
      rw_player_faction_tag: "ASH",
    },
  ],
  [
    "one that has just ended and one ahead",
    [{ ...pastWar, endedSecondsAgo: hour }, { startsInSeconds: hour }],
    { rw_state: "upcoming", rw_enemy_faction_name: "Enemy 1", rw_date_string: "Mar 5, 15:00" },
  ],
  [
    "two that have just ended",
    [
      { ...pastWar, endedSecondsAgo: 47 * hour },
      { ...pastWar, endedSecondsAgo: hour },
    ],
    { rw_state: "finished", rw_winner: "Enemy 0", rw_end_date_string: "Mar 3, 15:00" },
  ],
  ["one that was won", [{ ...pastWar, endedSecondsAgo: hour, userFactionScore: 101 }], { rw_winner: "Ashes" }],
])("chooses which war to show: %s", (_, wars, values) => {
  // Compares only the keys that a row lists, so rows can leave out values they aren't about.
  expect(getValues(...wars)).toMatchObject(values);
});
