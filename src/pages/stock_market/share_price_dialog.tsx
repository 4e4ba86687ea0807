/*
 * Lets the user type a gain and a loss price for one stock and saves both together. Each price
 * lives in its own PriceFieldState, which a PriceFieldRow displays and edits, so cancelling simply
 * drops what was typed. Saving checks both fields, closes the dialog and then passes the prices to
 * saveAlertsAndShowResult, which reports the outcome in a toast.
 */
import { mdiChartLine, mdiCurrencyUsd, mdiDeleteOutline, mdiPercentOutline } from "@mdi/js";
import Button from "@mui/material/Button";
import InputAdornment from "@mui/material/InputAdornment";
import TextField from "@mui/material/TextField";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import type { StockMarketStock } from "../../models/stock_market/stock_market_model.ts";
import { requestNotificationPermissionOnce } from "../../providers/notifications/alert_toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { useCorrectedText } from "../../widgets/common/correct_typed_text.ts";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { createEnterHandler } from "../../widgets/common/on_enter.ts";
import { usePageHandle } from "../../widgets/common/page_handle.ts";
import { formatWithMinOneDecimal } from "./price_alerts.ts";
import { PriceFieldState } from "./price_field_state.ts";
import { saveAlertsAndShowResult } from "./save_share_alerts.ts";

/** Sets the prices at which the user gets an alert for this stock. */
const SharePriceDialog = observer(({ stock }: { stock: StockMarketStock }) => {
  const { close } = usePageHandle();
  const { currentPrice, acronym } = stock;
  // With an unknown price the fields compare with 0, so a gain alert above 0 passes but a loss
  // alert never does.
  const price = currentPrice ?? 0;
  // The initializer keeps the field of the first render, so a later change of the stock neither
  // overwrites typed text nor moves the price it is checked against.
  const [gainField] = useState(() => new PriceFieldState("gain", price, stock.alertGain));
  const [lossField] = useState(() => new PriceFieldState("loss", price, stock.alertLoss));
  // Runs for the Set button and for Enter in either row. An empty field gives null, which removes
  // that alert.
  const saveAlerts = () => {
    // Checks both fields before stopping, so that each shows its own error.
    if (![gainField.checkPriceAndShowError(), lossField.checkPriceAndShowError()].every((isValid) => isValid)) return;
    // Removing both alerts asks for no permission.
    if (gainField.alertPrice !== null || lossField.alertPrice !== null) requestNotificationPermissionOnce();
    // Closes before the save has finished, so a failed save doesn't bring the dialog back.
    close();
    unawaited(
      saveAlertsAndShowResult(acronym ?? "", { gain: gainField.alertPrice, loss: lossField.alertPrice }),
      "stock alert",
    );
  };
  return (
    <KuvoDialog
      isForTyping
      name={`Price alerts of ${acronym}`}
      badge={{ icon: mdiChartLine }}
      closesOnOutsideTap={false}
      onClose={() => close()}
      actions={
        <>
          <Button onClick={saveAlerts}>Set</Button>
          <Button onClick={() => close()}>Cancel</Button>
        </>
      }
    >
      <p>Configure your price alerts here. Use the red bin icon to the right to remove the current alert.</p>
      <p className="sm-price">
        {acronym}'s price: <b>${formatWithMinOneDecimal(price)}</b>
      </p>
      <PriceFieldRow title="Gain alert price" field={gainField} onDone={saveAlerts} />
      <PriceFieldRow title="Loss price alert" field={lossField} onDone={saveAlerts} />
    </KuvoDialog>
  );
});
export default SharePriceDialog;

/**
 * Observes its own field, so typing in one row re-renders neither the other row nor the dialog's
 * content. The field's methods can be passed as bare handlers because PriceFieldState binds them.
 */
const PriceFieldRow = observer(
  ({ title, field, onDone }: { title: string; field: PriceFieldState; onDone(): void }) => {
    // Returns what the field kept instead of what was typed, since setTypedText may shorten, sign
    // or refuse the text.
    const correctedTextProps = useCorrectedText(field.typedText, ({ value }) => {
      field.setTypedText(value);
      return field.typedText;
    });
    // An empty field reads "not set" in the title, while the placeholder shows the suggestion: at
    // a price of 200, the gain row says "e.g. 210 (+5.00%)". Orange text marks an invalid price
    // already during typing; the message for a price on the wrong side waits for the save.
    return (
      <section className="sm-field">
        <h3>
          {title} <i>({field.typedText === "" ? "not set" : field.textInOtherUnit})</i>
        </h3>
        <div className="k-row">
          <TextField
            className="k-grow"
            {...correctedTextProps}
            placeholder={`e.g. ${field.placeholder} (${field.textInOtherUnit})`}
            error={field.errorMessage !== ""}
            helperText={field.errorMessage}
            onKeyDown={createEnterHandler(onDone)}
            slotProps={{
              htmlInput: {
                "aria-label": `${title} in ${field.isTypedInPercent ? "percent" : "dollars"}`,
                inputMode: "decimal",
                className: field.isPriceInvalid ? "k-orange" : "",
              },
              input: {
                startAdornment: <InputAdornment position="start">{field.isTypedInPercent ? "%" : "$"}</InputAdornment>,
              },
            }}
          />
          <IconButton
            icon={field.isTypedInPercent ? mdiCurrencyUsd : mdiPercentOutline}
            label={`${title}: type it in ${field.isTypedInPercent ? "dollars" : "percent"}`}
            onTap={field.toggleUnit}
          />
          <IconButton icon={mdiDeleteOutline} label={`Remove: ${title}`} className="k-red" onTap={field.clearText} />
        </div>
      </section>
    );
  },
);
