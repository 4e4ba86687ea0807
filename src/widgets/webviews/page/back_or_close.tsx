import { mdiArrowLeft, mdiClose } from "@mdi/js";
import { useRef } from "react";
import { IconButton } from "../../common/icon_button.tsx";

interface Props {
  isClose: boolean;
  onBack(): void;
  onClose(): void;
}

/** Taps on "Close" are ignored for this long after "Back": the user can't have seen yet that the button has changed. */
const minCloseDelayMs = 500;

/** The first button of a browser's bar: "Back" or "Close browser". */
export function BackOrClose({ isClose, onBack, onClose }: Props) {
  const backAt = useRef(Number.NEGATIVE_INFINITY);
  const back = () => {
    backAt.current = performance.now();
    onBack();
  };
  const close = () => {
    if (performance.now() - backAt.current > minCloseDelayMs) onClose();
  };
  return isClose ? (
    <IconButton path={mdiClose} label="Close browser" onTap={close} />
  ) : (
    <IconButton path={mdiArrowLeft} label="Back" onTap={back} />
  );
}
