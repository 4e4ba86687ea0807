import { mdiArrowLeft, mdiClose } from "@mdi/js";
import { type MouseEvent, useRef } from "react";
import { isLateEnoughToAnswer } from "../../../utils/pause.ts";
import { IconButton } from "../../common/icon_button.tsx";

interface Props {
  isCloseButton: boolean;
  onBack(): void;
  onClose(): void;
}

/** The first button of a browser's app bar: "Back" or "Close browser". */
export function BackOrCloseButton({ isCloseButton, onBack, onClose }: Props) {
  const lastBackTapAt = useRef(Number.NEGATIVE_INFINITY);
  const goBack = () => {
    lastBackTapAt.current = performance.now();
    onBack();
  };
  // Ignores a tap right after "Back", as the user can't have seen yet that the button has changed.
  const closeUnlessJustChanged = ({ timeStamp }: MouseEvent) => {
    if (isLateEnoughToAnswer(lastBackTapAt.current, timeStamp)) onClose();
  };
  return isCloseButton ? (
    <IconButton icon={mdiClose} label="Close browser" onTap={closeUnlessJustChanged} />
  ) : (
    <IconButton icon={mdiArrowLeft} label="Back" onTap={goBack} />
  );
}
