/*
 * Builds the chat part of the settings as searchable rows. Two switches are present in every case,
 * and the rows for choosing words and a color follow only while highlighting is on.
 */
import { mdiRenameOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { ColorPickerRow } from "../../widgets/common/color_row.tsx";
import { NavigationRow } from "../../widgets/common/form.tsx";
import type { SearchableSection } from "../../widgets/settings/searchable_rows.tsx";
import { createSettingSwitchRow } from "../../widgets/settings/setting_rows.tsx";

/**
 * Being an observer, this row renders again by itself when the color changes, without a new call
 * of createChatSection.
 */
const HighlightColorRow = observer(() => {
  const settings = the("SettingsProvider");
  return (
    <ColorPickerRow
      label="Select highlight color"
      value={settings.highlightColor}
      onChange={(color) => settings.changeHighlightColor(color)}
    />
  );
});

/** Settings for hiding the game's chat and highlighting messages. */
export function createChatSection(): SearchableSection {
  const rows = [
    createSettingSwitchRow("chatRemoveEnabled", "Show chat remove icon"),
    createSettingSwitchRow("highlightChat", "Highlight messages in chat"),
  ];
  // Read while the section is built, so the section must be built again before these rows appear
  // or vanish after a switch.
  if (the("SettingsProvider").highlightChat) {
    rows.push(
      {
        label: "Select words to highlight",
        view: (
          <NavigationRow
            label="Select words to highlight"
            icon={mdiRenameOutline}
            openPage={() => the("Navigation").openDialog("ChatHighlightAddWordsDialog", {})}
          />
        ),
      },
      { label: "Select highlight color", view: <HighlightColorRow /> },
    );
  }
  return { title: "CHAT", rows };
}
