import { mdiArrowLeft, mdiClose } from "@mdi/js";
import { useState } from "react";
import { untilSeen } from "../../../utils/pause.ts";
import { unawaited } from "../../../utils/unawaited.ts";
import { IconButton } from "../../common/icon_button.tsx";

interface Props {
  closes: boolean;
  onBack(): void;
  onClose(): void;
}

/** The first button of a browser's bar. */
export function BackOrClose({ closes, onBack, onClose }: Props) {
  const [isTaken, setIsTaken] = useState(false);
  const back = async () => {
    onBack();
    setIsTaken(true);
    await untilSeen();
    setIsTaken(false);
  };
  return closes ? (
    <IconButton path={mdiClose} label="Close browser" disabled={isTaken} onTap={onClose} />
  ) : (
    <IconButton path={mdiArrowLeft} label="Back" disabled={isTaken} onTap={() => unawaited(back, "back")} />
  );
}
