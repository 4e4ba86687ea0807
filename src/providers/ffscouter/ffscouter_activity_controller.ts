import type { FFScouterActivityBucket, FFScouterActivityResponse } from "../../models/ffscouter/replies.ts";
import { clock } from "../../utils/clock.ts";
import { FFScouterActivityPattern } from "./activity_pattern.ts";
import { Answers } from "./answers.ts";
import { FFScouterComm, type FFScouterResult } from "./ffscouter_comm.ts";

const weekSeconds = 604_800;
const keepSeconds = 21_600;

type Ask = (key: string, id: number, start: number, end: number) => Promise<FFScouterResult<FFScouterActivityResponse>>;

const patterns = (ask: Ask, activityOf: (bucket: FFScouterActivityBucket) => number) =>
  new Answers(keepSeconds, async (key, id) => {
    const now = clock.seconds();
    const result = await ask(key, id, now - weekSeconds, now);
    return result.success ? { ...result, data: FFScouterActivityPattern.fold(result.data, activityOf) } : result;
  });

/** When players and factions are usually active, from their last seven days. */
export class FFScouterActivityController {
  readonly players = patterns(FFScouterComm.getActivityPlayer, ({ activityScore }) => activityScore);
  readonly factions = patterns(FFScouterComm.getActivityFaction, ({ activeRatio }) => activeRatio ?? 0);
}
