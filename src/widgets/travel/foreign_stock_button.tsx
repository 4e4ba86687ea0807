import { mdiPackageVariantClosed } from "@mdi/js";
import { the } from "../../config/registry.ts";
import { hasForeignStockSource } from "../../providers/foreign_stocks/stock_sources.ts";
import { getGameUrl, type TappedLink } from "../../services/open_link.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { Icon } from "../common/icon.tsx";

type LaunchBrowser = (link: TappedLink) => void;

/**
 * Opens the page with foreign stocks. If the user leaves it by tapping a country's flag, and can fly by then, opens the
 * game's travel agency and returns true.
 */
export async function openStocksAndMaybeTravelAgency(
  launchBrowser: LaunchBrowser,
  canFly = () => true,
): Promise<boolean> {
  const result = await the("Navigation").openPage("ForeignStockPage", {});
  if (!result?.flagPressed || !canFly()) return false;
  launchBrowser({ url: getGameUrl("travelagency.php"), shortTap: result.shortTap });
  return true;
}

interface Props {
  launchBrowser: LaunchBrowser;
  /** Called after the user has opened the travel agency, because a flight may have begun. */
  updateCallback(): Promise<void>;
}

export function ForeignStockButton({ launchBrowser, updateCallback }: Props) {
  if (!hasForeignStockSource()) return null;
  const openStocks = async () => {
    if (await openStocksAndMaybeTravelAgency(launchBrowser)) await updateCallback();
  };
  return (
    <button
      type="button"
      className="k-tap k-raised"
      aria-label="Open Foreign Stocks page"
      title="Foreign stocks"
      onClick={() => unawaited(openStocks(), "foreign stocks")}
    >
      <span className="k-disc">
        <Icon path={mdiPackageVariantClosed} size="s" />
      </span>
      <span>
        Foreign
        <br />
        stocks
      </span>
    </button>
  );
}
