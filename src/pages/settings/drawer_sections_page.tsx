/*
 * Lets the user drag the drawer's entries into an order, hide or show them, and reset both after a
 * confirmation. Order and visibility live in the SettingsProvider, and the page itself only
 * remembers whether the dialog is open. Visibility is spread over several settings: some sections
 * have one of their own, and the others share a list of hidden names. Changes are written to the
 * settings at once, and the observers then draw the rows again.
 */
import { mdiEye, mdiEyeOff } from "@mdi/js";
import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import { the } from "../../config/registry.ts";
import { type DrawerSection, drawerSectionsAndDividers } from "../../models/drawer_section.ts";
import {
  alwaysVisibleSections,
  getAllSectionsInUserOrder,
  isSectionEnabledInSettings,
} from "../../providers/drawer_page_state.ts";
import { Icon } from "../../widgets/common/icon.tsx";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { PageFrame } from "../../widgets/common/page_frame.tsx";
import { SortableList, useSortableRow } from "../../widgets/common/sortable_list.tsx";
import { labelAndIconBySection } from "../../widgets/drawer/section_labels.ts";

/**
 * Reads the visibility first and then writes its opposite to the setting that belongs to the
 * section. Travel is the exception in form: its setter takes "disable", so it gets isVisible
 * itself and not the negation.
 */
function toggleDrawerSection(section: DrawerSection) {
  const settings = the("SettingsProvider");
  const isVisible = isSectionEnabledInSettings(section);
  if (section === "stockMarket") settings.changeStockExchangeInMenu(!isVisible);
  else if (section === "wiki") settings.showWikiInDrawer = !isVisible;
  else if (section === "rankedWars") settings.changeRankedWarsInMenu(!isVisible);
  else if (section === "travel") settings.changeDisableTravelSection(isVisible);
  else {
    // Takes the name out before adding it, so the list never gets it twice from here. With "a" and
    // "b" hidden, hiding "c" gives "a", "b", "c"; showing "a" again leaves "b".
    const hiddenSections = settings.drawerSectionHidden.filter((name) => name !== section);
    settings.drawerSectionHidden = isVisible ? [...hiddenSections, section] : hiddenSections;
    // Saves the order too: with neither an order nor hidden entries stored, the next start would treat the user as
    // new.
    settings.drawerSectionOrder = getAllSectionsInUserOrder(settings.drawerSectionOrder);
  }
}

/**
 * Resets the separate settings as well as the shared list, because emptying the list alone
 * wouldn't touch the sections with a setting of their own. The default isn't "show everything":
 * ranked wars and the stock market are switched off.
 */
function resetDrawerSections() {
  const settings = the("SettingsProvider");
  // Stores a copy, so that the settings never hold the shared array of defaults itself.
  settings.drawerSectionOrder = [...drawerSectionsAndDividers];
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
  // The rows, the ids of the SortableList and moveSection all use this one array, so an index from
  // a drag means the same section in each of them.
  const allSections = getAllSectionsInUserOrder(settings.drawerSectionOrder);
  const moveSection = (fromIndex: number, toIndex: number) => {
    // Removes the entry first and then inserts it, so toIndex counts positions in the shortened
    // list. Moving index 0 to 2 in a, b, c, d gives b, c, d and then b, c, a, d. toSpliced returns
    // new arrays, so allSections[fromIndex] still names the moved entry.
    settings.drawerSectionOrder = allSections.toSpliced(fromIndex, 1).toSpliced(toIndex, 0, allSections[fromIndex]!);
  };
  return (
    <PageFrame
      title="Drawer Sections"
      appBarButtons={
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
        <SortableList ids={allSections} onRowIndexChange={moveSection}>
          {allSections.map((section) => (
            <DrawerSectionRow key={section} section={section} />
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
                resetDrawerSections();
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

/**
 * A hidden section keeps its place in the list and is only dimmed, so it can still be moved or
 * shown again. Sections in alwaysVisibleSections get no eye button but can be dragged like the
 * rest. The style from useSortableRow is spread into the new style object, because a plain style
 * prop after the row's props would replace it entirely.
 */
const DrawerSectionRow = observer(({ section }: { section: DrawerSection }) => {
  const { label, icon } = labelAndIconBySection[section];
  const { row, handle } = useSortableRow(section, label);
  const isVisible = isSectionEnabledInSettings(section);
  return (
    <div
      {...row}
      className="k-card k-opt"
      style={{
        ...row.style,
        background: isVisible ? undefined : "var(--well)",
        marginBottom: 8,
        paddingLeft: 12,
        gap: 0,
      }}
    >
      <span className={isVisible ? "" : "k-quiet"}>
        <Icon path={icon} />
        {label}
      </span>
      {!alwaysVisibleSections.includes(section) && (
        <IconButton
          icon={isVisible ? mdiEye : mdiEyeOff}
          label={`${isVisible ? "Hide" : "Show"} ${label}`}
          className={isVisible ? "" : "k-quiet"}
          onTap={() => toggleDrawerSection(section)}
        />
      )}
      {handle}
    </div>
  );
});
