import { mdiCheck } from "@mdi/js";
import Button from "@mui/material/Button";
import Checkbox from "@mui/material/Checkbox";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import type { ListOption } from "../../../platform/live_view_protocol.ts";
import { Icon } from "../../common/icon.tsx";
import { KuvoDialog } from "../../common/kuvo_dialog.tsx";
import { createEnterHandler, ignoreHeldKey } from "../../common/on_enter.ts";
import { OptionsList } from "./options_list.tsx";
import type { PictureState } from "./picture_state.ts";

/** Shows the options of a select list in the web page. */
export const SelectListDialog = observer(({ state }: { state: PictureState }) =>
  state.visibleSelectList ? (
    <OptionsDialog key={state.visibleSelectList.list} list={state.visibleSelectList} onDone={state.submitListChoice} />
  ) : null,
);

interface OptionsDialogProps {
  list: NonNullable<PictureState["visibleSelectList"]>;
  /** Called with the indexes of the chosen options. Null: the user has cancelled. */
  onDone(chosenIndexes: number[] | null): void;
}

function OptionsDialog({ list: { options, several }, onDone }: OptionsDialogProps) {
  const [chosenIndexes, setChosenIndexes] = useState(() =>
    options.flatMap((option, index) => (option.selected ? [index] : [])),
  );

  const chooseOption = (index: number) => {
    if (!several) onDone([index]);
    else
      setChosenIndexes((now) =>
        now.includes(index) ? now.filter((one) => one !== index) : [...now, index].sort((a, b) => a - b),
      );
  };
  const actions = several && (
    <>
      <Button onClick={() => onDone(null)}>Cancel</Button>
      <Button onClick={() => onDone(chosenIndexes)}>OK</Button>
    </>
  );
  return (
    <KuvoDialog name="Options" onClose={() => onDone(null)} actions={actions}>
      <OptionsList options={options} several={several}>
        {(option, index) => (
          <ListOptionButton
            option={option}
            index={index}
            isMultiple={several}
            isChosen={chosenIndexes.includes(index)}
            onTap={() => chooseOption(index)}
          />
        )}
      </OptionsList>
    </KuvoDialog>
  );
}

function ListOptionButton({
  option,
  index,
  isMultiple,
  isChosen,
  onTap,
}: {
  option: ListOption;
  index: number;
  isMultiple: boolean;
  isChosen: boolean;
  onTap(): void;
}) {
  return (
    <button
      type="button"
      role="option"
      data-index={index}
      tabIndex={-1}
      aria-selected={isChosen}
      disabled={option.disabled}
      className="k-tap k-line k-option"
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
export const DateOrColorPickerDialog = observer(({ state }: { state: PictureState }) =>
  state.visibleDateOrColorPicker ? (
    <PickerDialog
      key={state.visibleDateOrColorPicker.picker}
      picker={state.visibleDateOrColorPicker}
      canFocusField={!state.isUsingTouch}
      onDone={state.submitDateOrColor}
    />
  ) : null,
);

interface PickerDialogProps {
  picker: NonNullable<PictureState["visibleDateOrColorPicker"]>;
  /** Whether the field gets the focus at once. On a phone, that would open a keyboard or a picker above the dialog. */
  canFocusField: boolean;
  /** Called with the picked value. Empty: clears the field. Null: the user has cancelled. */
  onDone(value: string | null): void;
}

function PickerDialog({
  picker: { type, value: initialValue, min, max, step },
  canFocusField,
  onDone,
}: PickerDialogProps) {
  const [value, setValue] = useState(initialValue);
  return (
    <KuvoDialog
      title={pickerTitles[type]}
      onClose={() => onDone(null)}
      actions={
        <>
          {type !== "color" && <Button onClick={() => onDone("")}>Clear</Button>}
          <Button onClick={() => onDone(null)}>Cancel</Button>
          <Button onClick={() => onDone(value)}>OK</Button>
        </>
      }
    >
      <input
        type={type}
        // biome-ignore lint/a11y/noAutofocus: the user has just opened the field
        autoFocus={canFocusField}
        aria-label={pickerTitles[type]}
        value={value}
        min={min || undefined}
        max={max || undefined}
        step={step || undefined}
        onChange={(event) => setValue(event.target.value)}
        onKeyDown={type === "color" ? ignoreHeldKey : createEnterHandler(() => onDone(value))}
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
}
