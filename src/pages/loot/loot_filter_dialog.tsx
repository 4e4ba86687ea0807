/*
 * Shows a switch for each given boss, where on means hidden. The switches read the `lootFiltered`
 * setting directly and write it on every change, so there is no draft to save and closing the
 * dialog discards nothing.
 */
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import type { LootModel } from "../../models/loot/loot_model.ts";
import { SwitchRow } from "../../widgets/common/form.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";

interface Props {
  bosses: readonly LootModel[];
  onClose(): void;
}

/** Lets the user hide bosses from the loot page. */
export const LootFilterDialog = observer(({ bosses, onClose }: Props) => {
  const settings = the("SettingsProvider");
  const setBossHidden = (id: string, hides: boolean) => {
    // Removes the id before adding it, so it can't be listed twice. With 4 and 15 hidden, hiding 4
    // again gives 15, 4, and showing it gives 15. Hidden ids of bosses outside this list are kept.
    const otherHiddenIds = settings.lootFiltered.filter((one) => one !== id);
    settings.lootFiltered = hides ? [...otherHiddenIds, id] : otherHiddenIds;
  };
  return (
    <KuvoDialog title="Filter out NPCs" onClose={onClose} actions={<Button onClick={onClose}>Close</Button>}>
      <div style={{ maxHeight: "60vh", overflowY: "auto" }}>
        <p style={{ fontSize: "0.8125rem", marginBottom: 8 }}>
          Choose if you would like to filter OUT NPCs (only currently active NPCs are shown)
        </p>
        {bosses.map(({ id, name }) => (
          <SwitchRow
            key={id}
            isRedWhenOn
            label={name}
            value={settings.lootFiltered.includes(id)}
            onChange={(hides) => setBossHidden(id, hides)}
          />
        ))}
      </div>
    </KuvoDialog>
  );
});
