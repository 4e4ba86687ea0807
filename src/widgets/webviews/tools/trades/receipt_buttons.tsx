import { mdiFileDocumentEditOutline, mdiLinkVariant, mdiReceiptText } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { platform } from "../../../../platform/platform.ts";
import { showDialog } from "../../../../providers/navigation.ts";
import type { OpenTrade } from "../../../../providers/trades/open_trade.ts";
import type { Receipt } from "../../../../providers/trades/site_prices.ts";
import type { TradeSite } from "../../../../providers/trades/trade_sites.ts";
import { errorText } from "../../../../utils/log.ts";
import { showBrowserToast, toastPalette } from "../../../../utils/toasts.ts";
import { unawaited } from "../../../../utils/unawaited.ts";
import { IconButton } from "../../../common/icon_button.tsx";

interface Props {
  trade: OpenTrade;
  site: TradeSite;
}

/** Buttons for the trading site's receipt: copy its message or link, and edit its prices if the site supports that. */
export const CopyAndEditReceiptButtons = observer(({ trade, site }: Props) => {
  const copyReceiptText = (getText: (receipt: Receipt) => string, successText: string, seconds: number) =>
    unawaited(async () => {
      const text = trade.getOrCreateReceipt().then(getText);
      try {
        // Copies at once, although the text is still being fetched: some browsers allow copying only during a tap.
        await platform().clientDevice.copyText(text);
        showBrowserToast({ text: `${successText}:\n\n${await text}`, color: toastPalette.green, seconds });
      } catch (error) {
        const errorMessage = `Nothing was copied from ${site.name}: ${errorText(error)}`;
        showBrowserToast({ text: errorMessage, color: toastPalette.red, seconds: 5 });
      }
    }, "receipt");
  const openPriceEditor = () => {
    if (trade.currentSitePrices?.sitePrices.receipt?.id) {
      return showDialog("EditSavedReceiptPricesDialog", { trade });
    }
    const text = "Receipt ID not available, unable to edit prices.";
    showBrowserToast({ text, color: toastPalette.red, seconds: 5 });
  };
  const createButton = (path: string, caption: string, label: string, onTap: () => void) => (
    <IconButton
      icon={path}
      label={label}
      captionIfRoom={caption}
      color={site.color}
      disabled={!trade.currentSitePrices || trade.isChangingReceipt}
      onTap={onTap}
    />
  );
  return (
    <>
      {createButton(mdiReceiptText, "Receipt", "Copy the receipt's message", () =>
        copyReceiptText(({ message }) => message, "Receipt copied to clipboard", 8),
      )}
      {createButton(mdiLinkVariant, "Link", "Copy the receipt's link", () =>
        copyReceiptText(({ url }) => url, "Receipt URL copied to clipboard", 5),
      )}
      {site.changeReceiptPrices &&
        createButton(mdiFileDocumentEditOutline, "Prices", "Edit the receipt's prices", openPriceEditor)}
    </>
  );
});
