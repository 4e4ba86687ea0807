/*
 * Shows a table with a row for each NPC, a column for each level and a switch in each cell. The
 * list of NPCs is fetched when the dialog opens, and again by the retry button. An empty list is
 * shown as a failure, because the fetch logs its errors and returns what it has gathered instead
 * of throwing. The switches keep no state of their own: they read the user's alert list from the
 * cloud helper and change it through the same helper.
 */
import Button from "@mui/material/Button";
import Switch from "@mui/material/Switch";
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import { the } from "../../config/registry.ts";
import { switchAlertWithActivationToast } from "../../providers/notifications/alert_switch.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { usePageHandle } from "../../widgets/common/page_handle.ts";
import { CardErrorMessage, LoadingMessage, TryAgainButton } from "../../widgets/common/status_messages.tsx";
import { fetchNpcsSupportedByAlerts, type NpcAlertModel } from "./npc_alerts.ts";

/**
 * Used for the header cells and for the switches of each row, so that both have the same columns
 * in the same order.
 */
const levelsWithLootAlerts = [4, 5];

/** Selects the NPCs and levels for loot alerts. */
export default function LootAlertsDialog() {
  const { close } = usePageHandle();
  // Null until the first fetch ends. A retry doesn't set it back to null, so the error section
  // stays in place until the new list arrives.
  const [npcs, setNpcs] = useState<NpcAlertModel[] | null>(null);
  const loadNpcs = async () => setNpcs(await fetchNpcsSupportedByAlerts());
  // biome-ignore lint/correctness/useExhaustiveDependencies: loads only when the dialog opens
  useEffect(() => unawaited(loadNpcs, "NPCs"), []);
  return (
    <KuvoDialog title="Loot alerts" onClose={() => close()} actions={<Button onClick={() => close()}>Close</Button>}>
      <div style={{ maxHeight: "60vh", overflowY: "auto" }}>
        <p>Choose which NPCs and levels you would like to be alerted about</p>
        {npcs === null ? (
          <LoadingMessage text="Retrieving configuration..." />
        ) : npcs.length === 0 ? (
          <section className="k-none">
            <CardErrorMessage text="There was a problem retrieving your current configuration from the database." />
            <p>Please check your internet connection.</p>
            <TryAgainButton sendRequest={loadNpcs} requestLogName="NPCs" />
          </section>
        ) : (
          <table className="al-npcs">
            <thead>
              <tr>
                <th />
                {levelsWithLootAlerts.map((level) => (
                  <th key={level}>LEVEL {level}</th>
                ))}
              </tr>
            </thead>
            <tbody>
              {npcs.map((npc) => (
                <NpcAlertConfigLine key={npc.id} {...npc} />
              ))}
            </tbody>
          </table>
        )}
      </div>
    </KuvoDialog>
  );
}

const NpcAlertConfigLine = observer(({ id, name }: NpcAlertModel) => {
  const alerts = the("FirestoreHelper");
  // Describes one cell in the form that the shared switch function takes: how to read the alert
  // and how to change it.
  const createLootAlert = (level: number) => ({
    name: `${name}, level ${level}`,
    needsRealCloud: true,
    // Entries join the NPC's id and the level, so id "4" at level 5 is stored as "4:5". While
    // there is no user, the comparison with true makes the switch show off.
    isAlertOn: () => alerts.user?.lootAlerts.includes(`${id}:${level}`) === true,
    setAlertOn: (on: boolean) => alerts.toggleNpcAlert(on, id, level),
  });
  return (
    <tr>
      <th scope="row">{name}</th>
      {levelsWithLootAlerts.map(createLootAlert).map((alert) => (
        <td key={alert.name}>
          <Switch
            checked={alert.isAlertOn()}
            onChange={(_, on) => unawaited(switchAlertWithActivationToast(alert, on), "loot alerts")}
            slotProps={{ input: { "aria-label": alert.name } }}
          />
        </td>
      ))}
    </tr>
  );
});
