import { isWebPageToolRegistered } from "../../config/web_page_tools.ts";
import type { SearchableRow, SearchableSection } from "../../widgets/settings/searchable_rows.tsx";
import { createSettingSwitchRow } from "../../widgets/settings/setting_rows.tsx";

/** Creates a section, or returns null if it has no rows. */
const createSectionIfNotEmpty = (title: string, rows: (SearchableRow | false)[]): SearchableSection | null => {
  const availableRows = rows.filter((row) => row !== false);
  return availableRows.length > 0 ? { title, rows: availableRows } : null;
};

/** Settings for the game's travel pages. */
export function createTravelSection() {
  return createSectionIfNotEmpty("TRAVEL", [
    isWebPageToolRegistered("travelAnimation") &&
      createSettingSwitchRow(
        "removeAirplane",
        "Remove airplane",
        "Removes airplane and cloud animation when traveling",
      ),
    isWebPageToolRegistered("travelHome") &&
      createSettingSwitchRow(
        "removeTravelQuickReturnButton",
        "Remove quick return button",
        "By default, when abroad, you'll see a home icon button that you can double-tap to initiate your travel back to Zendra. You can optionally disable it by using this option",
      ),
    isWebPageToolRegistered("foreignShops") &&
      createSettingSwitchRow(
        "removeForeignItemsDetails",
        "Hide foreign items details",
        "This will hide foreign items information (details such as description, value, circulation and its picture) when abroad, even if the item is inadvertently tapped, so that buying is quicker",
      ),
    isWebPageToolRegistered("foreignShops") &&
      createSettingSwitchRow(
        "preventBasketKeyboard",
        "Prevent keyboard on basket click",
        "When enabled, clicking the basket icon in vertical mode will not automatically open the keyboard, preventing layout shifts.",
      ),
  ]);
}

/** Settings for buttons that fill in the maximum quantity the user can buy. */
export function createShopsSection() {
  return createSectionIfNotEmpty("SHOPS", [
    isWebPageToolRegistered("cityShopsMax") &&
      createSettingSwitchRow(
        "cityShopsBuyMaxEnabled",
        "Enable BUY MAX in city shops",
        "When enabled, a BUY MAX button injected next to each item in Zendra city shops, to fill the quantity field with the max you can buy",
      ),
    isWebPageToolRegistered("foreignShops") &&
      createSettingSwitchRow(
        "foreignStocksBuyMaxEnabled",
        "Enable BUY MAX in foreign stocks",
        "When enabled, a BUY MAX button is injected on foreign stock pages while abroad, filling the purchase quantity with the maximum affordable",
      ),
  ]);
}
