/*
 * Lets the user change the prices per item in the receipt of an open trade. The typed texts are
 * kept by item id, apart from the trade's own prices. Update checks them all, collects the prices
 * that differ and gives them to `trade.editPrices` in one call. The dialog closes after success or
 * if nothing changed, and shows an error otherwise.
 */
import Button from "@mui/material/Button";
import TextField from "@mui/material/TextField";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import type { OpenTrade } from "../../../../providers/trades/open_trade.ts";
import { errorText } from "../../../../utils/log.ts";
import { formatInteger } from "../../../../utils/numbers.ts";
import { showBrowserToast, toastColors } from "../../../../utils/toasts.ts";
import { unawaited } from "../../../../utils/unawaited.ts";
import { KuvoDialog } from "../../../common/kuvo_dialog.tsx";
import { useOpenPage } from "../../../common/open_page.ts";

/** Edits the prices of the items in a trading site's receipt. */
const TradeReceiptDialog = observer(({ trade }: { trade: OpenTrade }) => {
  const { close } = useOpenPage();
  // Holds only the fields that were edited, and the others go on showing the trade's price. Lines
  // with the same item id share one entry, so typing in one changes the text in both.
  const [typed, setTyped] = useState<ReadonlyMap<number, string>>(new Map());
  const [errorMessage, setErrorMessage] = useState("");
  const { site, siteView, isChangingReceipt } = trade;
  // Becomes empty if the trade loses its site view while the dialog is open. A note then replaces
  // the fields, and Update is disabled.
  const items = siteView?.prices.items ?? [];
  const name = site?.name ?? "";

  const update = async () => {
    const changes = new Map<number, number>();
    // One invalid price ends the update here, before anything is sent, so a receipt is never
    // changed in part by a typing error.
    for (const { itemId, price } of items) {
      const text = typed.get(itemId);
      if (text === undefined) continue;
      // The fields start with formatted prices, so separators must go: "1,250" becomes 1250.
      const value = Number(text.replaceAll(",", "").trim());
      // `Number("")` is 0, so an empty field needs its own test or it would set the price to 0.
      // Text such as "abc" or "12.5" fails as it isn't a whole number.
      if (text.trim() === "" || !Number.isSafeInteger(value) || value < 0) {
        setErrorMessage("All prices must be valid non-negative integers.");
        return;
      }
      if (value !== price) changes.set(itemId, value);
    }
    if (changes.size === 0) return close();
    setErrorMessage("");
    try {
      await trade.editPrices(changes);
      showBrowserToast({ text: `${name} receipt updated successfully!`, color: toastColors.green, seconds: 4 });
      close();
    } catch (error) {
      // The dialog stays open, so that the entered prices aren't lost.
      setErrorMessage(`Error updating receipt: ${errorText(error)}`);
    }
  };
  return (
    <KuvoDialog
      title={`Edit ${name} receipt`}
      dismissible={false}
      onClose={() => close()}
      actions={
        <>
          <Button onClick={() => close()}>Cancel</Button>
          <Button disabled={isChangingReceipt || items.length === 0} onClick={() => unawaited(update, "receipt")}>
            Update
          </Button>
        </>
      }
    >
      <p>
        You can update per-item prices for this receipt. {name} allows editing receipts for up to 6 hours after
        creation.
      </p>
      {items.length === 0 && <p className="k-orange">The trade has changed: there is no receipt for it yet.</p>}
      {items.map(({ itemId, name, quantity, price }, index) => (
        <TextField
          // biome-ignore lint/suspicious/noArrayIndexKey: one item may stand in several lines
          key={index}
          fullWidth
          margin="normal"
          label={`${name} x${formatInteger(quantity)}: price per item`}
          disabled={itemId < 1}
          helperText={itemId < 1 ? "The site gives no id for this item: its price can't be changed here." : undefined}
          value={typed.get(itemId) ?? formatInteger(price)}
          onChange={(event) => setTyped(new Map(typed).set(itemId, event.target.value))}
          slotProps={{ htmlInput: { inputMode: "numeric" } }}
        />
      ))}
      {errorMessage && <p className="k-red">{errorMessage}</p>}
    </KuvoDialog>
  );
});
export default TradeReceiptDialog;
