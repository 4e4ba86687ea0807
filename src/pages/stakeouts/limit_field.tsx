import { NumberField, type useNumberField } from "../../widgets/common/number_field.tsx";

interface Props {
  label: string;
  unit?: string;
  limitField: ReturnType<typeof useNumberField>;
}

/** Number field that submits on Enter and when it loses the focus. */
export const LimitField = ({ label, unit, limitField: { fieldProps, isUnsaved, submitNumber } }: Props) => (
  <NumberField
    {...fieldProps}
    unit={unit}
    onBlur={submitNumber}
    sx={{ width: 150 }}
    inputAttributes={{
      "aria-label": label,
      "data-unsaved": isUnsaved,
      style: { textAlign: "center", fontWeight: 700 },
    }}
  />
);
