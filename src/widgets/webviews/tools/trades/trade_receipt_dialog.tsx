import Button from "@mui/material/Button";
import { observer } from "mobx-react-lite";
import { useRef, useState } from "react";
import type { OpenTrade } from "../../../../providers/trades/open_trade.ts";
import { errorText } from "../../../../utils/log.ts";
import { formatInteger } from "../../../../utils/numbers.ts";
import { showBrowserToast, toastPalette } from "../../../../utils/toasts.ts";
import { readTypedNumber } from "../../../../utils/typed_numbers.ts";
import { unawaited } from "../../../../utils/unawaited.ts";
import { KuvoDialog } from "../../../common/kuvo_dialog.tsx";
import { NumberField } from "../../../common/number_field.tsx";
import { usePageHandle } from "../../../common/page_handle.ts";

/**
 * Edits the prices of the items in a trading site's receipt. Each change of the trade creates a new receipt. Meanwhile,
 * all fields stay in place, because the user may be typing, but the prices can't be sent.
 */
const EditSavedReceiptPricesDialog = observer(({ trade }: { trade: OpenTrade }) => {
  const { close } = usePageHandle();
  const [typedPrices, setTypedPrices] = useState<ReadonlyMap<number, string>>(new Map());
  const [errorMessage, setErrorMessage] = useState("");
  const { tradeSite, currentSitePrices, isChangingReceipt } = trade;
  const receiptItems = currentSitePrices?.sitePrices.items;
  const [initialItems] = useState(receiptItems ?? []);
  const latestItems = useRef(initialItems);
  if (receiptItems) latestItems.current = receiptItems;
  const [siteName] = useState(tradeSite?.name ?? "");
  const missingReceiptReason = tradeSite
    ? trade.sitePriceError || trade.totalsCalculationError
    : trade.isTradeOpen
      ? "The other player offers no items any more."
      : "The trade is no longer open.";

  const updateReceipt = async () => {
    const changedPrices = new Map<number, number>();
    for (const { itemId, price } of receiptItems ?? []) {
      const typedPrice = typedPrices.get(itemId);
      if (typedPrice === undefined) continue;
      const newPrice = readTypedNumber(typedPrice, {}).value;
      if (newPrice === null) {
        setErrorMessage("All prices must be valid non-negative integers.");
        return;
      }
      if (newPrice !== price) changedPrices.set(itemId, newPrice);
    }
    if (changedPrices.size === 0) return close();
    setErrorMessage("");
    try {
      const isReceiptChanged = await trade.changeReceiptPrices(changedPrices);
      const text = isReceiptChanged
        ? `${siteName} receipt updated successfully!`
        : `The trade has changed. Its new ${siteName} receipt will have your prices.`;
      showBrowserToast({ text, color: toastPalette.green, seconds: 4 });
      close();
    } catch (error) {
      // Keeps the dialog open, so that the entered prices aren't lost.
      setErrorMessage(`Error updating receipt: ${errorText(error)}`);
    }
  };
  return (
    <KuvoDialog
      title={`Edit ${siteName} receipt`}
      closesOnOutsideTap={false}
      onClose={() => close()}
      actions={
        <>
          <Button onClick={() => close()}>Cancel</Button>
          <Button
            disabled={!receiptItems}
            loading={isChangingReceipt || (!receiptItems && !missingReceiptReason)}
            onClick={() => unawaited(updateReceipt, "receipt")}
          >
            Update
          </Button>
        </>
      }
    >
      <p>
        You can update per-item prices for this receipt. {siteName} allows editing receipts for up to 6 hours after
        creation.
      </p>
      {initialItems.map(({ itemId, name, price }, index) => {
        const latestItem = latestItems.current.find((item) => item.itemId === itemId && item.name === name);
        const priceText = typedPrices.get(itemId) ?? formatInteger(latestItem?.price ?? price);
        return (
          <NumberField
            // biome-ignore lint/suspicious/noArrayIndexKey: the list may contain an item twice
            key={index}
            fullWidth
            margin="normal"
            label={
              latestItem
                ? `${name} x${formatInteger(latestItem.quantity)}: price per item`
                : `${name}: no longer in the trade`
            }
            disabled={itemId < 1}
            helperText={itemId < 1 ? "The site gives no id for this item: its price can't be changed here." : undefined}
            text={priceText}
            error={readTypedNumber(priceText, { emptyError: "" }).error}
            onTextChange={(text) => {
              setTypedPrices(new Map(typedPrices).set(itemId, text));
              setErrorMessage("");
            }}
          />
        );
      })}
      {!receiptItems && missingReceiptReason && <p className="k-red">There is no receipt: {missingReceiptReason}</p>}
      {errorMessage && <p className="k-red">{errorMessage}</p>}
    </KuvoDialog>
  );
});
export default EditSavedReceiptPricesDialog;
