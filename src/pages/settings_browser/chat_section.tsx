import { mdiRenameOutline } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { hasTool } from "../../config/tools.ts";
import { ColorRow } from "../../widgets/common/color_row.tsx";
import { OpenRow } from "../../widgets/common/form.tsx";
import { appSwitch } from "../../widgets/settings/rows.tsx";
import type { SearchableSection } from "../../widgets/settings/searchable_rows.tsx";

const HighlightColor = observer(() => {
  const settings = the("SettingsProvider");
  return (
    <ColorRow
      label="Select highlight color"
      value={settings.highlightColor}
      onChange={(color) => settings.changeHighlightColor(color)}
    />
  );
});

/** The game's chat: how it is hidden, and which messages stand out. */
export function chatSection(): SearchableSection {
  const rows = [appSwitch("chatRemoveEnabled", "Show chat remove icon")];
  if (hasTool("chatHighlight")) {
    rows.push(appSwitch("highlightChat", "Highlight messages in chat"));
    if (the("SettingsProvider").highlightChat) {
      rows.push(
        {
          label: "Select words to highlight",
          view: (
            <OpenRow
              label="Select words to highlight"
              icon={mdiRenameOutline}
              open={() => the("Navigation").ask("ChatHighlightAddWordsDialog", {})}
            />
          ),
        },
        { label: "Select highlight color", view: <HighlightColor /> },
      );
    }
  }
  return { title: "CHAT", rows };
}
