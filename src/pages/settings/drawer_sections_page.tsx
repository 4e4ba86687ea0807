import { mdiEye, mdiEyeOff } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { hasPage } from "../../config/pages.ts";
import { the } from "../../config/registry.ts";
import { type DrawerSection, drawerSections } from "../../models/drawer_section.ts";
import { alwaysThere, isSectionVisible, orderedSections } from "../../providers/drawer_page_state.ts";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { SortableList, useSortableRow } from "../../widgets/common/sortable_list.tsx";
import { sectionNames } from "../../widgets/drawer/section_names.ts";

function toggle(section: DrawerSection) {
  const settings = the("SettingsProvider");
  const visible = isSectionVisible(section);
  if (section === "stockMarket") settings.changeStockExchangeInMenu(!visible);
  else if (section === "wiki") settings.showWikiInDrawer = !visible;
  else if (section === "rankedWars") settings.changeRankedWarsInMenu(!visible);
  else if (section === "travel") settings.changeDisableTravelSection(visible);
  else {
    const hidden = settings.drawerSectionHidden.filter((name) => name !== section);
    settings.drawerSectionHidden = visible ? [...hidden, section] : hidden;
    // With neither order nor hidden entries the next start would take the player for a new one.
    settings.drawerSectionOrder = orderedSections(settings.drawerSectionOrder);
  }
}

function reset() {
  const settings = the("SettingsProvider");
  settings.drawerSectionOrder = [...drawerSections];
  settings.changeDisableTravelSection(false);
  settings.changeRankedWarsInMenu(false);
  settings.changeStockExchangeInMenu(false);
  settings.showWikiInDrawer = true;
  settings.drawerSectionHidden = [];
}

/** The drawer's entries: their order by dragging, and which of them show. */
const DrawerSectionsPage = observer(() => {
  const settings = the("SettingsProvider");
  const [asking, setAsking] = useState(false);
  const all = orderedSections(settings.drawerSectionOrder);
  const sections = all.filter((section) => section.startsWith("divider") || hasPage(`section:${section}`));
  const move = (from: number, to: number) => {
    const moved = sections[from]!;
    const place = all.indexOf(sections[to]!);
    settings.drawerSectionOrder = all.filter((section) => section !== moved).toSpliced(place, 0, moved);
  };
  return (
    <PageFrame
      title="Drawer Sections"
      actions={
        <Button color="inherit" sx={{ bgcolor: "var(--sunk)", minHeight: 36, mr: 1 }} onClick={() => setAsking(true)}>
          RESET
        </Button>
      }
    >
      <div className="k-form">
        <SortableList ids={sections} onMove={move}>
          {sections.map((section) => (
            <Entry key={section} section={section} />
          ))}
        </SortableList>
      </div>
      <KuvoDialog
        open={asking}
        onClose={() => setAsking(false)}
        title="Reset to default?"
        actions={
          <>
            <Button onClick={() => setAsking(false)}>Cancel</Button>
            <Button
              color="error"
              onClick={() => {
                reset();
                setAsking(false);
              }}
            >
              Reset
            </Button>
          </>
        }
      >
        This will restore the default order and visibility for all drawer sections.
      </KuvoDialog>
    </PageFrame>
  );
});

export default DrawerSectionsPage;

const Entry = observer(({ section }: { section: DrawerSection }) => {
  const { label, icon } = sectionNames[section];
  const { row, handle } = useSortableRow(section, label);
  const visible = isSectionVisible(section);
  return (
    <div
      {...row}
      className="k-card k-opt"
      style={{
        ...row.style,
        background: visible ? undefined : "var(--well)",
        marginBottom: 8,
        paddingLeft: 12,
        gap: 0,
      }}
    >
      <span className={visible ? "" : "k-quiet"}>
        <Icon path={icon} />
        {label}
      </span>
      {!alwaysThere.includes(section) && (
        <IconButton
          path={visible ? mdiEye : mdiEyeOff}
          label={`${visible ? "Hide" : "Show"} ${label}`}
          className={visible ? "" : "k-quiet"}
          onTap={() => toggle(section)}
        />
      )}
      {handle}
    </div>
  );
});
