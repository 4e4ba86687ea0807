/*
 * Shows a scrollable dialog that explains discreet notifications and lists the example table as
 * kind, title and body. The table is fixed data apart from one NPC name taken from the
 * configuration, and nothing here reads or changes the user's setting.
 */
import Button from "@mui/material/Button";
import { permanentNpcNames } from "../../config/npc_names.ts";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { usePageHandle } from "../../widgets/common/page_handle.ts";
import "./alerts.css";

/** Examples of discreet notifications: kind, title and body. Without a body, the notification has only a title. */
const exampleDiscreetTitlesAndBodies: readonly (readonly [kind: string, title: string, body?: string])[] = [
  ["Travel", "T"],
  ["Flight departure", "Scheduled", "Body: Departure"],
  ["Energy", "E", "Body: Full"],
  ["Nerve", "N", "Body: Full"],
  ["Life", "Lf", "Body: Full"],
  ["Hospital admission", "H", "Body: Adm"],
  ["Hospital release (approaching)", "H", "Body: App"],
  ["Hospital release (out)", "H", "Body: Out"],
  ["Drug cooldown", "D", "Body: Exp"],
  ["Booster cooldown", "B", "Body: Exp"],
  ["Medical cooldown", "Med", "Body: Exp"],
  ["Race start", "R", "Body: Start"],
  ["Race ending", "R", "Body: End"],
  ["Message", "M", "Body: Hollin"],
  ["Event", "Event"],
  ["Trade", "Trade"],
  ["Foreign stock", "Stock"],
  ["Refills", "Refills"],
  ["Retaliation", "Retal"],
  ["Loot", "L", `Body: ${permanentNpcNames[4]} - 4`],
  ["Loot Rangers", "LR"],
  ["Assist", "Assist", "Level 20 - 200 days old"],
  ["Stock market", "Shares"],
  ["Ranked War", "W", "App"],
  ["War target notification", "WT"],
];

/** Shows examples of discreet notifications, which don't reveal the game. */
export default function DiscreetInfo() {
  // The page handle closes the dialog. Both ways out, the dialog's own `onClose` and the button,
  // call it through an arrow function, so that no click event is passed on as an argument.
  const { close } = usePageHandle();
  // The kind serves as the React key, so it has to be unique in the table; titles may repeat, as
  // "H" does for the three hospital entries. The label "Title:" is added here, while a body is
  // printed just as it is stored. Only an absent body gives the placeholder: "Travel" shows
  // "Title: T" and "(blank body)", "Energy" shows "Title: E" and "Body: Full".
  return (
    <KuvoDialog
      title="Discreet notifications"
      onClose={() => close()}
      actions={<Button onClick={() => close()}>Quiet!</Button>}
    >
      <div style={{ maxHeight: "60vh", overflowY: "auto", display: "grid", gap: 12 }}>
        <p>
          Discreet notifications are designed for environments (work, school...) where the standard notification text
          (i.e.: referencing loot, drugs, etc.) would not be appropriate.
        </p>
        <p>Instead, you will receive a much shorter text, as explained below.</p>
        <p>
          Be aware that you might lose some key information in the notification (e.g.: event or message details).
          Applies both for manual notifications and automatic alerts.
        </p>
        <p>NOTE: This setting also applies to titles for alarms and timers.</p>
        <p>Examples notification titles and bodies if discreet notifications are enabled:</p>
        <dl className="al-examples">
          {exampleDiscreetTitlesAndBodies.map(([kind, title, body]) => (
            <div key={kind}>
              <dt>
                <b>{kind}</b>
              </dt>
              <dd>Title: {title}</dd>
              <dd>{body ?? <i className="k-quiet">(blank body)</i>}</dd>
            </div>
          ))}
        </dl>
      </div>
    </KuvoDialog>
  );
}
