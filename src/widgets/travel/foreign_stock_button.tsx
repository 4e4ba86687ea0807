import { mdiPackageVariantClosed } from "@mdi/js";
import { hasPage } from "../../config/pages.ts";
import { the } from "../../config/registry.ts";
import { gameUrl } from "../../services/open_link.ts";
import { unawaited } from "../../utils/unawaited.ts";
import { Icon } from "../common/icon.tsx";

interface Props {
  launchBrowser(link: { url: string; shortTap: boolean }): void;
  /** The player has gone to the travel agency: a flight may begin. */
  updateCallback(): Promise<void>;
}

/** Opens the foreign stocks; who leaves them by a country's flag goes on to the game's travel agency. */
export function ForeignStockButton({ launchBrowser, updateCallback }: Props) {
  if (!hasPage("ForeignStockPage")) return null;
  const open = async () => {
    const result = await the("Navigation").open("ForeignStockPage", {});
    if (!result?.flagPressed) return;
    launchBrowser({ url: gameUrl("travelagency.php"), shortTap: result.shortTap });
    await updateCallback();
  };
  return (
    <button
      type="button"
      className="k-tap k-round"
      aria-label="Open Foreign Stocks page"
      title="Foreign stocks"
      onClick={() => unawaited(open(), "foreign stocks")}
    >
      <Icon path={mdiPackageVariantClosed} />
    </button>
  );
}
