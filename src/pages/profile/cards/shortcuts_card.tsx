/*
 * Turns the active shortcuts into tiles and places them in the container that the settings choose:
 * a paged grid for "gridcarousel", otherwise one row that wraps unless the menu is "carousel". The
 * order of the early returns matters: the first hides the card, and the second replaces the tiles
 * with a message. `NoShortcutsMessage` gets the edit setting as a prop, so only the card itself
 * reads the providers.
 */
import { observer } from "mobx-react-lite";
import { the } from "../../../config/registry.ts";
import { ShortcutPagedGrid } from "../../../widgets/shortcuts/shortcut_paged_grid.tsx";
import { getShortcutReactKey } from "../../../widgets/shortcuts/shortcut_react_key.ts";
import { EditShortcutsTile, ShortcutTile } from "../../../widgets/shortcuts/shortcut_tile.tsx";
import type { CardProps } from "./card_props.ts";

/** Shows the user's shortcuts to the game's pages in the layout from the settings. */
export const ShortcutsCard = observer(({ page }: CardProps) => {
  const { shortcutsEnabledProfile, showShortcutEditIcon } = the("SettingsProvider");
  const { allShortcuts, activeShortcuts, shortcutMenu, shortcutTile } = the("ShortcutsProvider");
  // Hides the card until the shortcuts are loaded. Afterwards `allShortcuts` is never empty, because it includes the
  // built-in shortcuts.
  if (!shortcutsEnabledProfile || allShortcuts.length === 0) return null;
  // The check above has already ruled out shortcuts that are still loading, so an empty list here
  // means that none is active.
  if (activeShortcuts.length === 0) return <NoShortcutsMessage canEditShortcuts={showShortcutEditIcon} />;

  const shortcutTiles = activeShortcuts.map((shortcut) => (
    <ShortcutTile
      key={getShortcutReactKey(shortcut)}
      shortcut={shortcut}
      tileType={shortcutTile}
      onOpen={page.launchBrowser}
    />
  ));
  // The edit tile goes last and is laid out like a shortcut. It shares their array, so it needs a
  // key of its own.
  if (showShortcutEditIcon) shortcutTiles.push(<EditShortcutsTile key="edit" tileType={shortcutTile} />);
  return (
    <section className="s-tiles" aria-label="Shortcuts">
      {shortcutMenu === "gridcarousel" ? (
        <ShortcutPagedGrid
          tiles={shortcutTiles}
          maxTileWidthRem={shortcutTile === "icon" ? 3.125 : 4.75}
          tileHeightRem={shortcutTile === "icon" || shortcutTile === "text" ? 3.125 : 4.125}
        />
      ) : (
        <div className={`s-row-of ${shortcutMenu === "carousel" ? "" : "wrap"}`}>{shortcutTiles}</div>
      )}
    </section>
  );
});

/**
 * One flag controls both the hint and the tile, so "Tap the icon" appears only when there is an
 * icon to tap.
 */
const NoShortcutsMessage = ({ canEditShortcuts }: { canEditShortcuts: boolean }) => (
  <section className="s-none" aria-label="Shortcuts">
    <p>
      No shortcuts configured, add some!
      <small>{canEditShortcuts ? "Tap the icon to configure" : "Use 'Configure shortcuts' in the settings"}</small>
    </p>
    {canEditShortcuts && <EditShortcutsTile tileType="icon" />}
  </section>
);
