/*
 * Runs a hold-to-confirm dialog that counts how long its button stays pressed. Pointer and key
 * events switch `isButtonHeld`, an interval moves `heldMs` up or down to match, and the bar shows
 * the share of the required time. At the limit the effect calls `onEnable` instead of starting
 * another timer. The dialog doesn't close itself, so `onEnable` has to make the parent unmount it.
 */
import Button from "@mui/material/Button";
import { type KeyboardEvent, useEffect, useRef, useState } from "react";
import { FillBar } from "../../widgets/common/fill_bar.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { suppressClickAfterRelease } from "../../widgets/common/use_long_press.ts";

const confirmButtonHoldMs = 3000;
const progressIntervalMs = 50;

interface Props {
  onEnable(): void;
  onClose(): void;
}

/**
 * Asks the user to hold a button for three seconds before long-press mode replaces the (+) button, so that they learn
 * the gesture.
 */
export function EnableLongPressToAddDialog({ onEnable, onClose }: Props) {
  const [isButtonHeld, setIsButtonHeld] = useState(false);
  const [heldMs, setHeldMs] = useState(0);
  // The effect reads the callback through this ref, so a new `onEnable` function from a parent
  // render doesn't restart the interval, and the latest one is still called.
  const onEnableRef = useRef(onEnable);
  onEnableRef.current = onEnable;
  // As a boolean this flips at the threshold, after 60 steps of 50 ms, so the effect doesn't rerun
  // on every tick.
  const isHoldComplete = heldMs >= confirmButtonHoldMs;

  // When the button is released, the progress decreases at the same speed.
  useEffect(() => {
    if (isHoldComplete) return onEnableRef.current();
    const progressStepMs = isButtonHeld ? progressIntervalMs : -progressIntervalMs;
    // Holding for 1000 ms and then letting go for 400 ms leaves 600 ms. Without the floor of 0, an
    // idle button would build up negative time that the next hold had to make up first.
    const timer = window.setInterval(() => setHeldMs((ms) => Math.max(0, ms + progressStepMs)), progressIntervalMs);
    return () => window.clearInterval(timer);
  }, [isButtonHeld, isHoldComplete]);

  const createKeyHandler = (isPressed: boolean) => (event: KeyboardEvent) => {
    if (event.key === " " || event.key === "Enter") setIsButtonHeld(isPressed);
  };
  const releaseButton = () => setIsButtonHeld(false);
  return (
    <KuvoDialog
      title="Long-press mode"
      closesOnOutsideTap={false}
      onClose={onClose}
      actions={<Button onClick={onClose}>Cancel</Button>}
    >
      <p>
        If you enable this, the (+) button will be replaced. You will need to long-press anywhere on the quick items bar
        to activate the item picker.
      </p>
      <p style={{ margin: "12px 0" }}>Once in add mode, tap or long-press anywhere to exit.</p>
      <FillBar
        fraction={heldMs / confirmButtonHoldMs}
        color="var(--mui-palette-warning-main)"
        size="thin"
        accessibleName="Held"
      />
      <Button
        fullWidth
        variant="contained"
        color="warning"
        sx={{ mt: 2, touchAction: "none", userSelect: "none" }}
        onPointerDown={({ target }) => {
          setIsButtonHeld(true);
          suppressClickAfterRelease(target);
        }}
        onPointerUp={releaseButton}
        onPointerCancel={releaseButton}
        onPointerLeave={releaseButton}
        onBlur={releaseButton}
        onKeyDown={createKeyHandler(true)}
        onKeyUp={createKeyHandler(false)}
        onContextMenu={(event) => event.preventDefault()}
      >
        {isButtonHeld ? "Keep holding..." : "Hold to confirm"}
      </Button>
    </KuvoDialog>
  );
}
