/*
 * Puts the header above a scrolling list built from visibleSections. An entry that starts with
 * "divider" becomes a line, and the others look up their label and icon in labelAndIconBySection,
 * so a new section needs an entry there. The entries serve as React keys, so they must be
 * distinct, dividers included.
 */
import { observer } from "mobx-react-lite";
import { the } from "../../config/registry.ts";
import { Icon } from "../common/icon.tsx";
import { DrawerHeader } from "./drawer_header.tsx";
import { labelAndIconBySection } from "./section_labels.ts";

/** Content of the drawer: the header, and links to all sections in the order that the user has chosen. */
export const DrawerContent = observer(() => {
  const drawerState = the("DrawerPageState");
  return (
    <div style={{ height: "100%", display: "flex", flexDirection: "column" }}>
      <DrawerHeader />
      <nav
        className="k-nav"
        style={{ padding: "8px 0 calc(8px + var(--inset-bottom))", overflowY: "auto", flex: 1 }}
        aria-label="Sections"
      >
        {drawerState.visibleSections.map((section) =>
          section.startsWith("divider") ? (
            <hr key={section} />
          ) : (
            <a
              key={section}
              href={`#${section}`}
              className={section === drawerState.currentSection ? "on" : ""}
              aria-current={section === drawerState.currentSection ? "page" : undefined}
              onClick={(event) => {
                // The href makes this a real link, but the browser must not follow it on a click,
                // since openSection does the switching.
                event.preventDefault();
                drawerState.openSection(section);
              }}
            >
              <Icon path={labelAndIconBySection[section].icon} />
              {labelAndIconBySection[section].label}
            </a>
          ),
        )}
      </nav>
    </div>
  );
});
