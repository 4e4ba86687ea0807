import { mdiEye, mdiEyeOff } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { hasPage } from "../../config/pages.ts";
import { the } from "../../config/registry.ts";
import { type DrawerSection, drawerSections } from "../../models/drawer_section.ts";
import { alwaysVisibleSections, isSectionVisible, orderSections } from "../../providers/drawer_page_state.ts";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { SortableList, useSortableRow } from "../../widgets/common/sortable_list.tsx";
import { sectionLabels } from "../../widgets/drawer/section_labels.ts";

function toggleSection(section: DrawerSection) {
  const settings = the("SettingsProvider");
  const visible = isSectionVisible(section);
  if (section === "stockMarket") settings.changeStockExchangeInMenu(!visible);
  else if (section === "wiki") settings.showWikiInDrawer = !visible;
  else if (section === "rankedWars") settings.changeRankedWarsInMenu(!visible);
  else if (section === "travel") settings.changeDisableTravelSection(visible);
  else {
    const hidden = settings.drawerSectionHidden.filter((name) => name !== section);
    settings.drawerSectionHidden = visible ? [...hidden, section] : hidden;
    // Saves the order too: with neither an order nor hidden entries stored, the next start would treat the player as
    // new.
    settings.drawerSectionOrder = orderSections(settings.drawerSectionOrder);
  }
}

function resetSections() {
  const settings = the("SettingsProvider");
  settings.drawerSectionOrder = [...drawerSections];
  settings.changeDisableTravelSection(false);
  settings.changeRankedWarsInMenu(false);
  settings.changeStockExchangeInMenu(false);
  settings.showWikiInDrawer = true;
  settings.drawerSectionHidden = [];
}

/** Orders, hides and shows the drawer's entries. */
const DrawerSectionsPage = observer(() => {
  const settings = the("SettingsProvider");
  const [isDialogOpen, setIsDialogOpen] = useState(false);
  const allSections = orderSections(settings.drawerSectionOrder);
  const sections = allSections.filter((section) => section.startsWith("divider") || hasPage(`section:${section}`));
  const move = (from: number, to: number) => {
    const movedSection = sections[from]!;
    const place = allSections.indexOf(sections[to]!);
    settings.drawerSectionOrder = allSections
      .filter((section) => section !== movedSection)
      .toSpliced(place, 0, movedSection);
  };
  return (
    <PageFrame
      title="Drawer Sections"
      actions={
        <Button
          color="inherit"
          sx={{ bgcolor: "var(--sunk)", minHeight: 36, mr: 1 }}
          onClick={() => setIsDialogOpen(true)}
        >
          RESET
        </Button>
      }
    >
      <div className="k-form">
        <SortableList ids={sections} onMove={move}>
          {sections.map((section) => (
            <SectionRow key={section} section={section} />
          ))}
        </SortableList>
      </div>
      <KuvoDialog
        open={isDialogOpen}
        onClose={() => setIsDialogOpen(false)}
        title="Reset to default?"
        actions={
          <>
            <Button onClick={() => setIsDialogOpen(false)}>Cancel</Button>
            <Button
              color="error"
              onClick={() => {
                resetSections();
                setIsDialogOpen(false);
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

const SectionRow = observer(({ section }: { section: DrawerSection }) => {
  const { label, icon } = sectionLabels[section];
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
      {!alwaysVisibleSections.includes(section) && (
        <IconButton
          path={visible ? mdiEye : mdiEyeOff}
          label={`${visible ? "Hide" : "Show"} ${label}`}
          className={visible ? "" : "k-quiet"}
          onTap={() => toggleSection(section)}
        />
      )}
      {handle}
    </div>
  );
});
