import type { SearchableSection } from "../../widgets/settings/searchable_rows.tsx";
import { createSettingSwitchRow } from "../../widgets/settings/setting_rows.tsx";

/** Settings for the game's travel pages. */
export const createTravelSection = (): SearchableSection => ({
  title: "TRAVEL",
  rows: [
    createSettingSwitchRow("removeAirplane", "Remove airplane", "Removes airplane and cloud animation when traveling"),
    createSettingSwitchRow(
      "removeTravelQuickReturnButton",
      "Remove quick return button",
      "By default, when abroad, you'll see a home icon button that you can double-tap to initiate your travel back to Zendra. You can optionally disable it by using this option",
    ),
    createSettingSwitchRow(
      "removeForeignItemsDetails",
      "Hide foreign items details",
      "This will hide foreign items information (details such as description, value, circulation and its picture) when abroad, even if the item is inadvertently tapped, so that buying is quicker",
    ),
    createSettingSwitchRow(
      "preventBasketKeyboard",
      "Prevent keyboard on basket click",
      "When enabled, clicking the basket icon in vertical mode will not automatically open the keyboard, preventing layout shifts.",
    ),
  ],
});

/** Settings for buttons that fill in the maximum quantity the user can buy. */
export const createShopsSection = (): SearchableSection => ({
  title: "SHOPS",
  rows: [
    createSettingSwitchRow(
      "cityShopsBuyMaxEnabled",
      "Enable BUY MAX in city shops",
      "When enabled, a BUY MAX button injected next to each item in Zendra city shops, to fill the quantity field with the max you can buy",
    ),
    createSettingSwitchRow(
      "foreignStocksBuyMaxEnabled",
      "Enable BUY MAX in foreign stocks",
      "When enabled, a BUY MAX button is injected on foreign stock pages while abroad, filling the purchase quantity with the maximum affordable",
    ),
  ],
});
