import { mdiSafe } from "@mdi/js";
import Button from "@mui/material/Button";
import TextField from "@mui/material/TextField";
import { useState } from "react";
import { the } from "../../../../config/registry.ts";
import type { VaultShares } from "../../../../providers/vault/vault_status.ts";
import { formatDollars, formatInteger } from "../../../../utils/numbers.ts";
import { addThousandsSeparators, correctTypedText } from "../../../common/correct_typed_text.ts";
import { KuvoDialog } from "../../../common/kuvo_dialog.tsx";
import { getSpouseNameOrPlaceholder } from "./vault_tracker.ts";

interface Props {
  /** The money in the vault now, in dollars. */
  total: number;
  savedShares: VaultShares | null;
  onUserShareSet(playerShare: number): void;
  onClose(): void;
}

/** Returns the amount in a typed text, or null if it isn't a valid amount. */
const parseAmountOrNull = (text: string): number | null => {
  const amount = Number(text.replace(/[$,]/g, ""));
  return /\d/.test(text) && Number.isSafeInteger(amount) ? amount : null;
};

/** Asks how the vault's money is divided between the user and their spouse. Typing one share calculates the other. */
export function DistributionDialog({ total, savedShares, onUserShareSet, onClose }: Props) {
  const [typedShare, setTypedShare] = useState({ shareIndex: 0, text: "" });
  const typedAmount = parseAmountOrNull(typedShare.text);
  const isShareTooLarge = typedAmount !== null && typedAmount > total;
  const playerShare =
    typedAmount === null || isShareTooLarge ? null : typedShare.shareIndex === 0 ? typedAmount : total - typedAmount;
  const getFieldText = (shareIndex: number) => {
    if (typedShare.shareIndex === shareIndex) return typedShare.text;
    return typedAmount === null || isShareTooLarge ? "" : formatInteger(total - typedAmount);
  };
  const updateShare = (field: HTMLInputElement | HTMLTextAreaElement, shareIndex: number) => {
    const isAllowed = /^-?[\d,]{0,19}$/.test(field.value);
    const text = correctTypedText(field, isAllowed ? addThousandsSeparators(field) : getFieldText(shareIndex));
    if (isAllowed) setTypedShare({ shareIndex, text });
  };
  const createField = (label: string, shareIndex: 0 | 1, savedShare: number | undefined) => (
    <TextField
      fullWidth
      margin="normal"
      label={label}
      placeholder={formatDollars(savedShare ?? 0)}
      value={getFieldText(shareIndex)}
      error={isShareTooLarge && typedShare.shareIndex === shareIndex}
      onChange={(event) => updateShare(event.target, shareIndex)}
      slotProps={{ htmlInput: { inputMode: "numeric" }, inputLabel: { shrink: true } }}
    />
  );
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
      {isShareTooLarge && <p className="k-red">Not enough money!</p>}
    </KuvoDialog>
  );
}
