import { mdiArrowLeft, mdiClose } from "@mdi/js";
import { useRef } from "react";
import { IconButton } from "../../common/icon_button.tsx";

interface Props {
  isCloseButton: boolean;
  onBack(): void;
  onClose(): void;
}

/**
 * Minimum time between a tap on "Back" and one on "Close". An earlier tap is ignored, as the user can't have seen yet
 * that the button has changed.
 */
const minBackToCloseMs = 500;

/** The first button of a browser's app bar: "Back" or "Close browser". */
export function BackOrCloseButton({ isCloseButton, onBack, onClose }: Props) {
  const lastBackTapAt = useRef(Number.NEGATIVE_INFINITY);
  const goBack = () => {
    lastBackTapAt.current = performance.now();
    onBack();
  };
  const closeUnlessJustChanged = () => {
    if (performance.now() - lastBackTapAt.current > minBackToCloseMs) onClose();
  };
  return isCloseButton ? (
    <IconButton icon={mdiClose} label="Close browser" onTap={closeUnlessJustChanged} />
  ) : (
    <IconButton icon={mdiArrowLeft} label="Back" onTap={goBack} />
  );
}
