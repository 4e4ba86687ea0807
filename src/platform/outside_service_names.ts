/** Outside services for which the local game has a stand-in. */
export const simulatedOutsideServices = [
  "userscripts",
  "ovik",
  "zendrastats",
  "ffscouter",
  "prometheus",
  "zendraexchange",
  "zendraw3b",
  "loot",
  "revive_midnight",
  "revive_nuke",
  "revive_uhc",
  "revive_wtf",
  "revive_wolverines",
  "revive_combat_ready",
  "revive_nuke_chat",
  "revive_uhc_chat",
  "revive_wtf_chat",
  "revive_midnight_chat",
  "revive_wolverines_chat",
] as const;

/** Outside services that are only available if the configuration has an address for them. */
export const unsimulatedOutsideServices = [
  "api_docs",
  "arsonwarehouse",
  "chat_community",
  "developer_docs",
  "loot_rangers_chat",
  "revive_combat_ready_chat",
  "support_thread",
  "userscripts_api_source",
  "userscripts_evaluate_source",
  "userscripts_gm_source",
  "userscripts_list",
  "userscripts_notifications_docs",
  "userscripts_notifications_test",
  "zendraexchange_web",
] as const;

/** Outside services whose API begins at the root of their host. */
export const servicesAtHostRoot: readonly string[] = simulatedOutsideServices.filter(
  (name) => !/^(loot|userscripts)$|_chat$/.test(name),
);

export type OutsideServiceName = (typeof simulatedOutsideServices | typeof unsimulatedOutsideServices)[number];
