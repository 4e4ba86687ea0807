import { mdiAccountEdit } from "@mdi/js";
import { maxJailScore } from "../../../../models/page_tools/jail_model.ts";
import { NumberDialog } from "../../../common/number_dialog.tsx";
import { usePageHandle } from "../../../common/page_handle.ts";

interface Props {
  currentMinScore: number;
  currentMaxScore: number;
}

/** Lets the user type a maximum score that is hard to set with the slider. Closes with the score. */
export default function JailRecordDialog({ currentMinScore, currentMaxScore }: Props) {
  const { close } = usePageHandle<"JailRecordDialog">();
  return (
    <NumberDialog
      title="Set max score"
      icon={mdiAccountEdit}
      fieldName="Highest score"
      initialValue={currentMaxScore}
      rules={{ min: currentMinScore + 1, max: maxJailScore, tooLowError: `Min score is ${currentMinScore}!` }}
      onSet={close}
      onClose={() => close()}
    />
  );
}
