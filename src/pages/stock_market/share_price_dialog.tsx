import { mdiChartLine, mdiCurrencyUsd, mdiDeleteOutline, mdiPercentOutline } from "@mdi/js";
import Button from "@mui/material/Button";
import InputAdornment from "@mui/material/InputAdornment";
import TextField from "@mui/material/TextField";
import { observer } from "mobx-react-lite";
import { useState } from "react";
import type { StockMarketStock } from "../../models/stock_market/stock_market_model.ts";
import { requestNotificationPermission } from "../../providers/notifications/alert_toasts.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { IconButton } from "../../widgets/common/icon_button.tsx";
import { KuvoDialog } from "../../widgets/common/kuvo_dialog.tsx";
import { onEnter } from "../../widgets/common/on_enter.ts";
import { useOpenPage } from "../../widgets/common/open_page.ts";
import { priceText } from "./alert_entry.ts";
import { mostSigns, PriceField } from "./price_field.ts";
import { saveShare } from "./save_share.ts";

/** At which prices the player is told of this stock. */
const SharePriceDialog = observer(({ stock }: { stock: StockMarketStock }) => {
  const { close } = useOpenPage();
  const { currentPrice, acronym } = stock;
  const price = currentPrice ?? 0;
  const [gain] = useState(() => new PriceField("gain", price, stock.alertGain));
  const [loss] = useState(() => new PriceField("loss", price, stock.alertLoss));
  const set = () => {
    // Both say what is wrong with them.
    if (![gain.check(), loss.check()].every((isRight) => isRight)) return;
    if (gain.alert !== null || loss.alert !== null) requestNotificationPermission();
    close();
    unawaited(saveShare(acronym ?? "", { gain: gain.alert, loss: loss.alert }), "stock alert");
  };
  return (
    <KuvoDialog
      name={`Price alerts of ${acronym}`}
      badge={{ path: mdiChartLine }}
      dismissible={false}
      onClose={() => close()}
      actions={
        <>
          <Button onClick={set}>Set</Button>
          <Button onClick={() => close()}>Cancel</Button>
        </>
      }
    >
      <p>Configure your price alerts here. Use the red bin icon to the right to remove the current alert.</p>
      <p className="sm-price">
        {acronym}'s price: <b>${priceText(price)}</b>
      </p>
      <Field title="Gain alert price" field={gain} onDone={set} />
      <Field title="Loss price alert" field={loss} onDone={set} />
    </KuvoDialog>
  );
});
export default SharePriceDialog;

const Field = observer(({ title, field, onDone }: { title: string; field: PriceField; onDone(): void }) => (
  <section className="sm-field">
    <h3>
      {title} <i>({field.otherWay})</i>
    </h3>
    <div className="k-row">
      <TextField
        className="k-grow"
        value={field.text}
        placeholder={field.placeholder}
        error={field.fault !== ""}
        helperText={field.fault}
        onChange={(event) => field.type(event.target.value)}
        onKeyDown={onEnter(onDone)}
        slotProps={{
          htmlInput: {
            "aria-label": `${title} in ${field.isPercent ? "percent" : "dollars"}`,
            inputMode: "decimal",
            maxLength: mostSigns,
            className: field.isDoubtful ? "k-orange" : "",
          },
          input: {
            startAdornment: <InputAdornment position="start">{field.isPercent ? "%" : "$"}</InputAdornment>,
          },
        }}
      />
      <IconButton
        path={field.isPercent ? mdiCurrencyUsd : mdiPercentOutline}
        label={`${title}: type it in ${field.isPercent ? "dollars" : "percent"}`}
        onTap={field.turn}
      />
      <IconButton path={mdiDeleteOutline} label={`Remove: ${title}`} className="k-red" onTap={field.clear} />
    </div>
  </section>
));
