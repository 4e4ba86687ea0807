import { prefs } from "../../services/prefs.ts";
import type { NaturalNerveBarSource } from "../setting_fields.ts";

export type NerveSiteId = Exclude<NaturalNerveBarSource, "off">;

/** The stored settings that hold each site's latest response, and its time in epoch milliseconds. */
export const nerveReplyCachesBySite = {
  ovik: {
    loadReply: prefs.getNaturalNerveOvikModel,
    saveReply: prefs.setNaturalNerveOvikModel,
    loadReplyTime: prefs.getNaturalNerveOvikTime,
    saveReplyTime: prefs.setNaturalNerveOvikTime,
  },
  zendraStats: {
    loadReply: prefs.getNaturalNerveZendraStatsModel,
    saveReply: prefs.setNaturalNerveZendraStatsModel,
    loadReplyTime: prefs.getNaturalNerveZendraStatsTime,
    saveReplyTime: prefs.setNaturalNerveZendraStatsTime,
  },
} satisfies Record<NerveSiteId, unknown>;

/** Deletes all cached responses, because they belong to the former player or faction. */
export async function deleteCachedNerveReplies() {
  await Promise.all(
    Object.values(nerveReplyCachesBySite).flatMap(({ saveReply, saveReplyTime }) => [saveReplyTime(0), saveReply("")]),
  );
}
