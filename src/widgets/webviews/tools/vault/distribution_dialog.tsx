import { mdiSafe } from "@mdi/js";
import Button from "@mui/material/Button";
import { useState } from "react";
import { the } from "../../../../config/registry.ts";
import type { VaultShares } from "../../../../providers/vault/vault_status.ts";
import { formatDollars, formatInteger } from "../../../../utils/numbers.ts";
import { readTypedNumber } from "../../../../utils/typed_numbers.ts";
import { KuvoDialog } from "../../../common/kuvo_dialog.tsx";
import { NumberField } from "../../../common/number_field.tsx";
import { getSpouseNameOrPlaceholder } from "./vault_tracker.ts";

interface Props {
  /** The money in the vault now, in dollars. */
  total: number;
  savedShares: VaultShares | null;
  onUserShareSet(playerShare: number): void;
  onClose(): void;
}

/** Asks how the vault's money is divided between the user and their spouse. Typing one share calculates the other. */
export function DistributionDialog({ total, savedShares, onUserShareSet, onClose }: Props) {
  const [typedShare, setTypedShare] = useState({ shareIndex: 0, text: "" });
  // Whoever has taken out more than their share has a negative one.
  const shareRules = { min: Number.NEGATIVE_INFINITY, max: total, emptyError: "", tooHighError: "Not enough money!" };
  const { value: validAmount, error } = readTypedNumber(typedShare.text, shareRules);
  const otherShare = validAmount === null ? null : total - validAmount;
  const playerShare = typedShare.shareIndex === 0 ? validAmount : otherShare;
  const createField = (label: string, shareIndex: 0 | 1, savedShare: number | undefined) => {
    const isTypedShare = typedShare.shareIndex === shareIndex;
    return (
      <NumberField
        fullWidth
        margin="normal"
        label={label}
        placeholder={formatDollars(savedShare ?? 0)}
        text={isTypedShare ? typedShare.text : otherShare === null ? "" : formatInteger(otherShare)}
        // A single minus is the beginning of a negative share.
        error={isTypedShare && typedShare.text !== "-" ? error : ""}
        // The number keyboards of some phones have no minus.
        inputAttributes={{ inputMode: "text" }}
        onTextChange={(text) => setTypedShare({ shareIndex, text })}
      />
    );
  };
  return (
    <KuvoDialog
      isForTyping
      badge={{ icon: mdiSafe }}
      title={`Total: ${formatDollars(total)}`}
      closesOnOutsideTap={false}
      onClose={onClose}
      actions={
        <>
          <Button onClick={onClose}>Cancel</Button>
          <Button disabled={playerShare === null} onClick={() => playerShare !== null && onUserShareSet(playerShare)}>
            Set
          </Button>
        </>
      }
    >
      {createField(`${the("UserController").playerName || "Player"}'s share`, 0, savedShares?.player)}
      {createField(`${getSpouseNameOrPlaceholder()}'s share`, 1, savedShares?.spouse)}
    </KuvoDialog>
  );
}
