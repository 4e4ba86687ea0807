import { mdiCheck } from "@mdi/js";
import Button from "@mui/material/Button";
import Checkbox from "@mui/material/Checkbox";
import { observer } from "mobx-react-lite";
import { useEffect, useState } from "react";
import type { ListOption } from "../../../platform/live_view_protocol.ts";
import { Icon } from "../../common/icon.tsx";
import { KuvoDialog } from "../../common/kuvo_dialog.tsx";
import type { PictureState } from "./picture_state.ts";

/** Shows the options of a select list in the web page. */
export const SelectListDialog = observer(({ state }: { state: PictureState }) => {
  const { visibleSelectList } = state;
  const [chosenIndexes, setChosenIndexes] = useState<number[]>([]);
  useEffect(() => {
    setChosenIndexes(visibleSelectList?.options.flatMap((option, index) => (option.selected ? [index] : [])) ?? []);
  }, [visibleSelectList]);
  if (!visibleSelectList) return null;
  const { options, several } = visibleSelectList;

  const chooseOption = (index: number) => {
    if (!several) state.submitListChoice([index]);
    else
      setChosenIndexes((now) =>
        now.includes(index) ? now.filter((one) => one !== index) : [...now, index].sort((a, b) => a - b),
      );
  };
  const actions = several && (
    <>
      <Button onClick={() => state.submitListChoice(null)}>Cancel</Button>
      <Button onClick={() => state.submitListChoice(chosenIndexes)}>OK</Button>
    </>
  );
  return (
    <KuvoDialog name="Options" onClose={() => state.submitListChoice(null)} actions={actions}>
      <div
        role="listbox"
        aria-multiselectable={several}
        aria-label="Choose"
        style={{ maxHeight: "60vh", overflowY: "auto" }}
      >
        {options.map((option, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the options never change their order
          <div key={index}>
            {option.group !== "" && option.group !== options[index - 1]?.group && (
              <p className="k-quiet k-t12" style={{ paddingTop: 8, fontWeight: 700 }}>
                {option.group}
              </p>
            )}
            <ListOptionButton
              option={option}
              isMultiple={several}
              isChosen={chosenIndexes.includes(index)}
              onTap={() => chooseOption(index)}
            />
          </div>
        ))}
      </div>
    </KuvoDialog>
  );
});

function ListOptionButton({
  option,
  isMultiple,
  isChosen,
  onTap,
}: {
  option: ListOption;
  isMultiple: boolean;
  isChosen: boolean;
  onTap(): void;
}) {
  return (
    <button
      type="button"
      role="option"
      aria-selected={isChosen}
      disabled={option.disabled}
      className="k-tap k-line"
      style={{ minHeight: 44, width: "100%", fontWeight: isChosen ? 700 : undefined }}
      onClick={onTap}
    >
      {isMultiple && <Checkbox checked={isChosen} tabIndex={-1} sx={{ p: 0 }} />}
      <span className="k-grow">{option.label || "\u00a0"}</span>
      {isChosen && !isMultiple && <Icon path={mdiCheck} />}
    </button>
  );
}

const pickerTitles = {
  date: "Choose a date",
  time: "Choose a time",
  "datetime-local": "Choose date and time",
  month: "Choose a month",
  week: "Choose a week",
  color: "Choose a colour",
} as const;

/** Shows a date, time or colour picker for a field in the web page. */
export const DateOrColorPickerDialog = observer(({ state }: { state: PictureState }) => {
  const { visibleDateOrColorPicker } = state;
  const [value, setValue] = useState("");
  useEffect(() => setValue(visibleDateOrColorPicker?.value ?? ""), [visibleDateOrColorPicker]);
  if (!visibleDateOrColorPicker) return null;
  const { type, min, max, step } = visibleDateOrColorPicker;
  return (
    <KuvoDialog
      title={pickerTitles[type]}
      onClose={() => state.submitDateOrColor(null)}
      actions={
        <>
          {type !== "color" && <Button onClick={() => state.submitDateOrColor("")}>Clear</Button>}
          <Button onClick={() => state.submitDateOrColor(null)}>Cancel</Button>
          <Button onClick={() => state.submitDateOrColor(value)}>OK</Button>
        </>
      }
    >
      <input
        type={type}
        aria-label={pickerTitles[type]}
        value={value}
        min={min || undefined}
        max={max || undefined}
        step={step || undefined}
        onChange={(event) => setValue(event.target.value)}
        style={{
          width: "100%",
          minHeight: 44,
          font: "inherit",
          fontSize: "1rem",
          color: "inherit",
          background: "var(--well)",
          border: 0,
          borderRadius: 4,
          padding: "0 12px",
        }}
      />
    </KuvoDialog>
  );
});
