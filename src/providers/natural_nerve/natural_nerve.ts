import { the } from "../../config/registry.ts";
import { bool, int, mapOf, maybe, needed, or, record, text } from "../../models/record.ts";
import { PlatformError } from "../../platform/platform_error.ts";
import type { ServiceName } from "../../platform/service_names.ts";
import { askSite, isConfigured } from "../../services/outside_site.ts";
import { prefs } from "../../services/prefs.ts";
import { clock } from "../../utils/clock.ts";
import { JsonError, readJsonObject } from "../../utils/exact_json.ts";
import { withoutSecrets } from "../../utils/log.ts";
import type { NaturalNerveBarSource } from "../settings_rows.ts";
import { refusalIn } from "../strength/ovik_estimate.ts";

export type NerveSource = Exclude<NaturalNerveBarSource, "off">;

/** How much nerve the members of the player's faction have by nature, by their ids. Who doesn't tell is missing. */
export type NaturalNerves = Record<string, number>;

/** What a site says when it doesn't answer the question. */
class Refusal extends Error {}

const OvikReply = record({ members: needed(mapOf(record({ nnb: maybe(int), nnb_share: maybe(int) }))) });
const ZendraStatsReply = record({
  status: or(bool, false),
  message: or(text, ""),
  members: or(mapOf(record({ natural_nerve: maybe(int) })), () => new Map()),
});

interface Site {
  /** As the configuration calls it. */
  service: ServiceName;
  /** Below the site's address; it holds the player's key. */
  path(): string;
  read(reply: string): [id: string, nerve: number | null][];
  stored(): Promise<string>;
  store(reply: string): Promise<void>;
  storedAt(): Promise<number>;
  setStoredAt(ms: number): Promise<void>;
}

const sites: Record<NerveSource, Site> = {
  ovik: {
    service: "ovik",
    path: () => `/api/v1/faction/members/?key=${encodeURIComponent(the("UserController").alternativeOvikKey)}`,
    read(reply) {
      const json = readJsonObject(reply);
      const refusal = json.has("members") ? undefined : refusalIn(json);
      if (refusal) throw new Refusal(refusal.error);
      const { members } = OvikReply.fromJson(json);
      return Array.from(members, ([id, { nnb, nnbShare }]) => [id, nnbShare === 1 ? nnb : null]);
    },
    stored: prefs.getNaturalNerveOvikModel,
    store: prefs.setNaturalNerveOvikModel,
    storedAt: prefs.getNaturalNerveOvikTime,
    setStoredAt: prefs.setNaturalNerveOvikTime,
  },
  zendraStats: {
    service: "zendrastats",
    path: () => `/api/v2/${encodeURIComponent(the("UserController").alternativeZendraStatsKey)}/faction/crimes`,
    read(reply) {
      const { status, message, members } = ZendraStatsReply.fromJson(readJsonObject(reply));
      if (!status) throw new Refusal(message || "it gives no reason");
      return Array.from(members, ([id, { naturalNerve }]) => [id, naturalNerve]);
    },
    stored: prefs.getNaturalNerveZendraStatsModel,
    store: prefs.setNaturalNerveZendraStatsModel,
    storedAt: prefs.getNaturalNerveZendraStatsTime,
    setStoredAt: prefs.setNaturalNerveZendraStatsTime,
  },
};

const keptMs = 2 * 3_600_000;
const limitMs = 15_000;

const nervesIn = (members: [string, number | null][]): NaturalNerves =>
  Object.fromEntries(members.flatMap(([id, nerve]) => (nerve === null ? [] : [[id, nerve]])));

/** False: this installation has no address for the site. */
export const hasNerveSource = (source: NerveSource): boolean => isConfigured(sites[source].service);

/** From the site that the player chose, or as it answered within the last two hours. Rejects with words for the player. */
export async function naturalNerves(source: NerveSource): Promise<NaturalNerves> {
  const { service, path, read, stored, store, storedAt, setStoredAt } = sites[source];
  if (clock.since(await storedAt()) < keptMs) {
    try {
      return nervesIn(read(await stored()));
    } catch {
      // Damaged: the site is asked again.
    }
  }
  const asked = path();
  try {
    const { text: reply } = await askSite(service, asked, { totalMs: limitMs });
    const members = read(reply);
    // What another player's key got is theirs.
    if (asked === path()) {
      await store(reply);
      await setStoredAt(clock.now());
    }
    return nervesIn(members);
  } catch (error) {
    throw new Error(reasonOf(error));
  }
}

function reasonOf(error: unknown): string {
  if (error instanceof Refusal) return withoutSecrets(error.message);
  if (error instanceof JsonError) return "its answer can't be read";
  if (!(error instanceof PlatformError)) return "something went wrong";
  return error.kind === "timeout" ? "it doesn't answer in time" : "it can't be reached";
}

/** Another player, or another faction: nothing that is kept holds for them. */
export async function forgetNaturalNerves() {
  await Promise.all(Object.values(sites).flatMap(({ store, setStoredAt }) => [setStoredAt(0), store("")]));
}
