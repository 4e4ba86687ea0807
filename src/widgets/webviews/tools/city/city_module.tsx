import { showDialog } from "../../../../providers/navigation.ts";
import "./city.css";
import { mdiCityVariantOutline, mdiEye, mdiEyeOff } from "@mdi/js";
import { observer } from "mobx-react-lite";
import { the } from "../../../../config/registry.ts";
import { formatDollars } from "../../../../utils/numbers.ts";
import { IconButton } from "../../../common/icon_button.tsx";
import { useRetryEvery30Seconds } from "../../../common/use_retries.ts";
import type { PageModule, TabPage } from "../../page/page_module.ts";
import { FoldingPanel } from "../panels/folding_panel.tsx";
import { CityItemFinder } from "./city_finder.ts";

/** Shows the items that lie in the city, with their value. */
export function cityFinderModule(page: TabPage): PageModule {
  const finder = new CityItemFinder(page);
  return {
    gamePagesWithPanelAndButton: ["city"],
    panel: {
      position: "top",
      View: observer(() => {
        useRetryEvery30Seconds(
          page.isVisible && finder.hasValueRequestFailed && the("UserController").isApiKeyValid,
          finder.fetchItemValues,
        );
        return <CityItemsPanel finder={finder} />;
      }),
    },
    BarButton: CityOptionsButton,
    onLoadStart: finder.onLoadStart,
    dispose: finder.dispose,
  };
}

const CityOptionsButton = () => (
  <IconButton icon={mdiCityVariantOutline} label="City finder" onTap={() => showDialog("CityOptions", {})} />
);

const CityItemsPanel = observer(({ finder }: { finder: CityItemFinder }) => {
  const { items, isEnabled: isOn } = finder;
  if (!isOn) return null;
  return (
    <FoldingPanel title="City Finder" alwaysShownContent={<CitySummary finder={finder} />}>
      <ul className="city-items">
        {items?.map(({ name, marketValue }, index) => (
          // biome-ignore lint/suspicious/noArrayIndexKey: the same item may be on the map twice
          <li key={index}>
            {name}: <b className="k-green">{marketValue === null ? "unknown" : formatDollars(marketValue)}</b>
          </li>
        ))}
      </ul>
    </FoldingPanel>
  );
});

const CitySummary = observer(({ finder }: { finder: CityItemFinder }) => {
  const { items, itemCount, totalValue, hasValueRequestFailed, areItemMarkersHidden, hasMapTimedOut } = finder;
  // Shows a text of the same height as the later result, so that the page below doesn't move.
  if (!items && !hasValueRequestFailed) {
    // Checks the number of items, too, as the map may have loaded while the values are still being fetched.
    const isMapMissing = hasMapTimedOut && itemCount === 0;
    return <p className="city-found k-quiet">{isMapMissing ? "The map hasn't loaded" : "Looking at the map..."}</p>;
  }
  if (itemCount === 0) return <p className="city-found k-orange">No items found</p>;
  return (
    <div className="city-found">
      <p>
        Found {itemCount} {itemCount === 1 ? "item" : "items"}
        {hasValueRequestFailed &&
          (the("UserController").isApiKeyValid
            ? ", Zendra API unavailable (try later)"
            : ". With your API key you see what they are worth")}
        {!hasValueRequestFailed && itemCount > 1 && (
          <>
            , total value <b className="k-green">{formatDollars(totalValue)}</b>
          </>
        )}
      </p>
      <IconButton
        icon={areItemMarkersHidden ? mdiEyeOff : mdiEye}
        color="#ffa726"
        label={areItemMarkersHidden ? "Show items on map" : "Hide items from map"}
        onTap={finder.toggleItemMarkers}
      />
    </div>
  );
});
