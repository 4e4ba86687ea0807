import "./color_row.css";
import { mdiPalette } from "@mdi/js";
import Button from "@mui/material/Button";
import {
  amber,
  blue,
  blueGrey,
  brown,
  cyan,
  deepOrange,
  deepPurple,
  green,
  grey,
  indigo,
  lightBlue,
  lightGreen,
  lime,
  orange,
  pink,
  purple,
  red,
  teal,
  yellow,
} from "@mui/material/colors";
import { useId, useState } from "react";
import { toCssColor } from "../../utils/stored_color.ts";
import { FormRow } from "./form.tsx";
import { Icon } from "./icon.tsx";
import { KuvoDialog } from "./kuvo_dialog.tsx";

interface ColorPickerRowProps {
  label: string;
  help?: string;
  /** 32-bit ARGB. The alpha part is ignored: the picker only offers opaque colours. */
  value: number;
  onChange(color: number): void;
}

const toOpaqueColor = (color: number) => (color | 0xff000000) >>> 0;
const convertHexToArgb = (hex: string) => toOpaqueColor(Number.parseInt(hex.slice(1), 16));
const formatHexColor = (color: number) => `#${(color & 0xffffff).toString(16).padStart(6, "0")}`;

/** Returns black or white, whichever is easier to read on this background. */
function getReadableTextColor(color: number): string {
  const [r = 0, g = 0, b = 0] = [16, 8, 0].map((shift) => (color >>> shift) & 255);
  return r * 0.299 + g * 0.587 + b * 0.114 > 150 ? "#000" : "#fff";
}

/** A form row with a colour swatch, which opens a colour picker. */
export function ColorPickerRow({ label, help, value, onChange }: ColorPickerRowProps) {
  const [open, setOpen] = useState(false);
  const id = useId();
  return (
    <FormRow label={label} help={help} labelId={id}>
      <button
        type="button"
        className="k-tap k-hit k-swatch"
        aria-labelledby={id}
        style={{ background: toCssColor(toOpaqueColor(value)), color: getReadableTextColor(value) }}
        onClick={() => setOpen(true)}
      >
        <Icon path={mdiPalette} />
      </button>
      <KuvoDialog
        open={open}
        title="Pick a color!"
        onClose={() => setOpen(false)}
        actions={<Button onClick={() => setOpen(false)}>Got it</Button>}
      >
        <ColorPicker value={toOpaqueColor(value)} onChange={onChange} />
      </KuvoDialog>
    </FormRow>
  );
}

const shadesByHueName = {
  Red: red,
  Pink: pink,
  Purple: purple,
  "Deep purple": deepPurple,
  Indigo: indigo,
  Blue: blue,
  "Light blue": lightBlue,
  Cyan: cyan,
  Teal: teal,
  Green: green,
  "Light green": lightGreen,
  Lime: lime,
  Yellow: yellow,
  Amber: amber,
  Orange: orange,
  "Deep orange": deepOrange,
  Brown: brown,
  Grey: grey,
  "Blue grey": blueGrey,
};
type HueName = keyof typeof shadesByHueName;

/** Returns the name of the hue that has this colour among its shades. */
const findHueByExactShade = (color: number) =>
  (Object.keys(shadesByHueName) as HueName[]).find((name) =>
    Object.values<string>(shadesByHueName[name]).includes(formatHexColor(color)),
  );

function ColorPicker({ value, onChange }: Pick<ColorPickerRowProps, "value" | "onChange">) {
  const hue = findHueByExactShade(value);
  const renderSwatch = (name: string, hex: string, chosen: boolean) => (
    <button
      key={name}
      type="button"
      className="k-tap k-hit k-swatch"
      aria-label={name}
      aria-pressed={chosen}
      title={name}
      style={{ background: hex, color: getReadableTextColor(convertHexToArgb(hex)) }}
      onClick={() => onChange(convertHexToArgb(hex))}
    />
  );
  return (
    <div className="k-swatches">
      <h3>Select color</h3>
      <div>
        {(Object.keys(shadesByHueName) as HueName[]).map((name) =>
          renderSwatch(name, shadesByHueName[name][500], name === hue),
        )}
      </div>
      {hue && (
        <>
          <h3>Select color shade</h3>
          <div>
            {Object.entries<string>(shadesByHueName[hue]).map(([shade, hex]) =>
              renderSwatch(`${hue} ${shade}`, hex, hex === formatHexColor(value)),
            )}
          </div>
        </>
      )}
      <label>
        Any other color
        <input
          type="color"
          value={formatHexColor(value)}
          onChange={(event) => onChange(convertHexToArgb(event.target.value))}
        />
      </label>
    </div>
  );
}
