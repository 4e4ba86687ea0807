interface MapMarker {
  options?: { icon?: { options?: { iconUrl?: unknown } } };
  getLatLng?(): unknown;
  on(event: "click", act: () => void): MapMarker;
  fire(event: "click"): void;
  addTo(owner: unknown): MapMarker;
}
interface LayerGroup {
  addTo(owner: unknown): LayerGroup;
  clearLayers(): void;
}
interface CityWindow {
  /** The game's map and the map library, as properties of `window`. */
  zendra?: { map?: { lmap?: { eachLayer(visit: (layer: MapMarker) => void): void } } };
  L?: {
    icon(options: object): unknown;
    marker(place: unknown, options: object): MapMarker;
    layerGroup(): LayerGroup;
  };
  _kuvoCityItemIds?: string[];
  _kuvoHighlightLayer?: LayerGroup;
  _kuvoCityHighlightHidden?: boolean;
  /** Ids of the items that are drawn now. The items are drawn again only when this changes. */
  _kuvoCityItemSig?: string;
  /** Timer that looks for new items on the map. */
  _kuvoHlInterval?: ReturnType<typeof setInterval>;
  _kuvoSetCityHighlightHidden?(hidden: boolean): void;
}

/**
 * Runs in the city page. Returns the ids of the items on its map as JSON, or "NOT_READY" while the map is loading, and
 * draws a large marker on each item. The property names on `window` are shared with newer versions of this script from
 * the server.
 */
export function findAndMarkCityItems(): string {
  const cityWindow = window as CityWindow;
  const { L, zendra } = cityWindow;
  const map = zendra?.map?.lmap;
  if (!L || !map) return "NOT_READY";
  const drawItems = () => {
    const foundItems: { id: string; marker: MapMarker }[] = [];
    map.eachLayer((marker) => {
      const id = /city_items\/(\d+)/.exec(String(marker.options?.icon?.options?.iconUrl))?.[1];
      if (id && marker.getLatLng) foundItems.push({ id, marker });
    });
    cityWindow._kuvoCityItemIds = foundItems.map(({ id }) => id);
    if (!cityWindow._kuvoHighlightLayer) {
      const styleSheet = new CSSStyleSheet();
      styleSheet.replaceSync(`.kuvoCityItemBig { box-sizing: border-box; width: 40px; height: 40px; padding: 3px;
        object-fit: contain; border: 3px dashed rgb(21 101 255); border-radius: 50%; background: rgb(206 202 184 / 77%);
        box-shadow: 0 0 6px rgb(21 101 255 / 55%); cursor: pointer }`);
      document.adoptedStyleSheets = [...document.adoptedStyleSheets, styleSheet];
      cityWindow._kuvoHighlightLayer = L.layerGroup().addTo(map);
    }
    const shownItems = cityWindow._kuvoCityHighlightHidden ? [] : foundItems;
    const signature = shownItems.map(({ id }) => id).join();
    if (signature === cityWindow._kuvoCityItemSig) return;
    cityWindow._kuvoCityItemSig = signature;
    cityWindow._kuvoHighlightLayer.clearLayers();
    for (const { id, marker } of shownItems) {
      const iconUrl = `/images/items/${id}/large.png`;
      L.marker(marker.getLatLng!(), { icon: L.icon({ iconUrl, iconSize: [40, 40], className: "kuvoCityItemBig" }) })
        .on("click", () => marker.fire("click"))
        .addTo(cityWindow._kuvoHighlightLayer);
    }
  };
  cityWindow._kuvoSetCityHighlightHidden = (hidden) => {
    cityWindow._kuvoCityHighlightHidden = hidden;
    drawItems();
  };
  clearInterval(cityWindow._kuvoHlInterval);
  cityWindow._kuvoHlInterval = setInterval(drawItems, 2500);
  drawItems();
  return JSON.stringify(cityWindow._kuvoCityItemIds);
}

export const setItemMarkersHidden = (hidden: boolean) => (window as CityWindow)._kuvoSetCityHighlightHidden?.(hidden);
