import { mdiPencilOutline } from "@mdi/js";
import { NumberDialog } from "../../widgets/common/number_dialog.tsx";

interface Props {
  onSet(level: number): void;
  onClose(): void;
  currentValue: number;
  maxValue: number;
  minValue: number;
}

/**
 * Lets the user type the exact energy or nerve level that triggers a notification. The page's slider is less precise.
 */
export const EnergyNerveTriggerDialog = ({ onSet, onClose, currentValue, maxValue, minValue }: Props) => (
  <NumberDialog
    title="Set new trigger"
    icon={mdiPencilOutline}
    fieldName="Trigger"
    initialValue={currentValue}
    rules={{ min: minValue, max: maxValue }}
    onSet={(level) => {
      onClose();
      onSet(level);
    }}
    onClose={onClose}
  />
);
