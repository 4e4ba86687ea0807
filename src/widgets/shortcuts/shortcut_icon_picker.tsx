/*
 * Draws the choice of icon and colours as groups of radio buttons, and keeps no state of its own.
 * A click goes out through a callback, and the checked button changes once the parent passes the
 * new value back in as a prop. The icon colour and the border colour share one palette component
 * and one list of colours. The controls for the icon colour depend on the selected icon: a
 * full-colour icon hides them.
 */
import "./shortcuts.css";
import { type CSSProperties, useId } from "react";
import {
  isFullColorShortcutIcon,
  type ShortcutIconOption,
  shortcutIconOptions,
} from "../../models/shortcuts/shortcut_icon_option.ts";
import { toCssColor } from "../../utils/stored_color.ts";
import { SwitchRow } from "../common/form.tsx";
import { ShortcutIcon } from "./shortcut_icon.tsx";

/** Colour that the icon gets when the user switches "Icon color overlay" on. */
const initialIconOverlayColor = 0xff212121;

/**
 * Each number serves as React key and is compared with === to find the checked button, so it must
 * be unique and unsigned. For example, 0xff212121 is 4280361249 here, and the same bits as a
 * negative number would match no entry.
 */
const colorOptions: readonly (readonly [color: number, name: string])[] = [
  [initialIconOverlayColor, "Black"],
  [0xfff5f5f5, "White"],
  [0xffff8f00, "Amber"],
  [0xff757575, "Grey"],
  [0xff388e3c, "Green"],
  [0xff1976d2, "Blue"],
  [0xff7b1fa2, "Purple"],
  [0xffd32f2f, "Red"],
  [0xffef9a9a, "Light red"],
  [0xffce93d8, "Light purple"],
  [0xff90caf9, "Light blue"],
  [0xffa5d6a7, "Light green"],
  [0xffffcc80, "Light orange"],
  [0xffbcaaa4, "Light brown"],
];

interface Props {
  selectedIconUrl: string;
  /** Colour of the icon as 32-bit ARGB, or null for the colour of the text around it. */
  iconColor: number | null;
  /** Colour of the tile's border as 32-bit ARGB. */
  borderColor: number;
  onIconOptionChange(option: ShortcutIconOption): void;
  /**
   * Gets null when the overlay is switched off or a full-colour icon is chosen.
   */
  onIconColorChange(color: number | null): void;
  onBorderColorChange(color: number): void;
}

/** Lets the user choose a shortcut's icon and colours. The parent component stores the choice. */
export function ShortcutIconPicker({
  selectedIconUrl,
  iconColor,
  borderColor,
  onIconOptionChange,
  onIconColorChange,
  onBorderColorChange,
}: Props) {
  // Choosing a full-colour icon also clears the overlay colour. Its controls are hidden for such
  // an icon, so a colour left behind would reappear with the next plain icon.
  const selectIcon = (option: ShortcutIconOption) => {
    onIconOptionChange(option);
    if (option.isFullColor) onIconColorChange(null);
  };
  // Called once per group, but both grids sit in one radiogroup because they offer a single
  // choice. ShortcutIcon ignores the colour for full-colour icons, so passing it to every tile is
  // harmless. If no option has the selected path, no tile is checked.
  const renderIconTiles = (wantsFullColor: boolean) =>
    shortcutIconOptions
      .filter(({ isFullColor }) => isFullColor === wantsFullColor)
      .map((option) => (
        <button
          key={option.path}
          type="button"
          role="radio"
          className="k-tap s-pick"
          aria-checked={option.path === selectedIconUrl}
          aria-label={option.label}
          title={option.label}
          onClick={() => selectIcon(option)}
        >
          <span>
            <ShortcutIcon iconUrl={option.path} color={iconColor} size="l" />
          </span>
        </button>
      ));
  return (
    <>
      <p className="k-t12">Choose an icon:</p>
      <div className="s-icons" role="radiogroup" aria-label="Icon">
        <div className="s-grid">{renderIconTiles(false)}</div>
        <p className="k-t11 k-quiet">Full color:</p>
        <div className="s-grid">{renderIconTiles(true)}</div>
      </div>
      {!isFullColorShortcutIcon(selectedIconUrl) && (
        <>
          <SwitchRow
            label="Icon color overlay:"
            value={iconColor !== null}
            onChange={(on) => onIconColorChange(on ? initialIconOverlayColor : null)}
          />
          {iconColor !== null && (
            <ShortcutColorPalette label="Icon color" selectedColor={iconColor} onChange={onIconColorChange} />
          )}
        </>
      )}
      <ShortcutColorPalette
        label="Border color:"
        isLabelVisible
        selectedColor={borderColor}
        onChange={onBorderColorChange}
      />
    </>
  );
}

interface ShortcutColorPaletteProps {
  label: string;
  /** Whether the label is visible above the colours. Otherwise only screen readers read it. */
  isLabelVisible?: boolean;
  selectedColor: number;
  onChange(color: number): void;
}

function ShortcutColorPalette({ label, isLabelVisible, selectedColor, onChange }: ShortcutColorPaletteProps) {
  // Both palettes can be on the page at once, so each needs its own id to be labelled by the right
  // paragraph. The label still works while that paragraph is hidden.
  const id = useId();
  return (
    <>
      <p id={id} className="k-t12" hidden={!isLabelVisible}>
        {label}
      </p>
      <div className="s-grid" role="radiogroup" aria-labelledby={id}>
        {colorOptions.map(([color, name]) => (
          <button
            key={color}
            type="button"
            role="radio"
            className="k-tap s-pick"
            aria-checked={color === selectedColor}
            aria-label={name}
            title={name}
            onClick={() => onChange(color)}
          >
            <span className="s-color" style={{ "--c": toCssColor(color) } as CSSProperties} />
          </button>
        ))}
      </div>
    </>
  );
}
