import { mdiArrowLeft, mdiClose } from "@mdi/js";
import { useRef } from "react";
import { IconButton } from "../../common/icon_button.tsx";

interface Props {
  closes: boolean;
  onBack(): void;
  onClose(): void;
}

/** So soon after "Back" nobody has seen yet that the button closes the browser now. */
const unseenMs = 500;

/** The first button of a browser's bar. */
export function BackOrClose({ closes, onBack, onClose }: Props) {
  const backAt = useRef(Number.NEGATIVE_INFINITY);
  const back = () => {
    backAt.current = performance.now();
    onBack();
  };
  const close = () => {
    if (performance.now() - backAt.current > unseenMs) onClose();
  };
  return closes ? (
    <IconButton path={mdiClose} label="Close browser" onTap={close} />
  ) : (
    <IconButton path={mdiArrowLeft} label="Back" onTap={back} />
  );
}
