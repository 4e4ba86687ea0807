/*
 * Builds a settings section with a single row that opens the dialog for choosing reviving
 * services. The icon is red unless the theme provider's accesibilityNoTextColors is set, in which
 * case no colour is passed.
 */
import { mdiHospitalBox } from "@mdi/js";
import { the } from "../../config/registry.ts";
import { NavigationRow } from "../../widgets/common/form.tsx";
import type { SearchableSection } from "../../widgets/settings/searchable_rows.tsx";

/** Selects the services that the user can ask for a revive. */
export function revivingServicesSection(): SearchableSection {
  // The label stands both on the row and in the view: the section type lists rows by their own
  // label, while NavigationRow displays the one it is given.
  const row = {
    label: "Choose reviving providers",
    view: (
      <NavigationRow
        label="Choose reviving providers"
        icon={mdiHospitalBox}
        color={the("ThemeProvider").accesibilityNoTextColors ? undefined : "var(--red)"}
        help="Choose which reviving services you might want to use. If enabled, when you are in hospital you'll have the option to call one of their revivers from several places (e.g., Profile and Chaining sections)."
        openPage={() => the("Navigation").openDialog("RevivingServicesDialog", {})}
      />
    ),
  };
  return { title: "REVIVING SERVICES", rows: [row] };
}
