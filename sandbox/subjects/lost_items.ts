/*
 * Offers each player a few randomly placed items on the city map and lets them pick these up. The
 * offered items are never stored: they are computed again from the player's id and the current
 * six-hour period, both when the map is drawn and when a pick-up arrives, so the two requests
 * agree within a period. The state only keeps the ids that were picked up, and these are filtered
 * out. In the browser, the script reads the items from the map element's data attribute, draws a
 * marker for each and posts its id when it is clicked.
 */
import { getSeededRandomNumber, seededInteger, seededPick } from "../seeded_random.ts";
import { html } from "../site/html.ts";
import type { PageRequest } from "../site/page.ts";
import type { Player } from "../state.ts";
import type { Subject } from "../subject.ts";
import { hourSeconds } from "../times.ts";
import type { World } from "../world.ts";

declare module "../state.ts" {
  interface Player {
    /** Ids of the last lost items that the player has picked up. */
    found: string[];
  }
}

/** Returns the items that this player can still pick up in the city. New ones appear every six hours. */
function getLostItems(world: World, player: Player) {
  // The index is part of each seed below, so the whole set changes at once when it goes up. At
  // 50,000 seconds it is floor(50,000 / 21,600) = 2, and it becomes 3 at 64,800. Items of the
  // earlier period can't be picked up after that, even if an open page still shows them.
  const periodIndex = Math.floor(world.nowSeconds() / (6 * hourSeconds));
  return Array.from({ length: seededInteger(2, 5, "lost", player.id, periodIndex) }, (_, n) => {
    // With n % 3 in the seed, items 0 and 3 are of the same kind, as are 1 and 4, so a period
    // offers at most three kinds.
    const item = seededPick(world.items, "thing", player.id, periodIndex, n % 3);
    // Both coordinates are percentages of the map's size. A random number from 0 to 1 gives 8 to
    // 92, for example 8 + 84 * 0.5 = 50, which keeps the markers off the edges.
    const [x, y] = ["x", "y"].map((axis) =>
      Math.round(8 + 84 * getSeededRandomNumber(axis, player.id, periodIndex, n)),
    );
    // An id such as "2-0" joins the period and the position, so it can't match an item of another
    // period. The filter has to come after the generation: the remaining items then keep their
    // position, and with it their id, kind and place.
    return { thing: `${periodIndex}-${n}`, id: item.id, x, y };
  }).filter(({ thing }) => !player.found.includes(thing));
}

/** Draws an empty element. The page script adds the map to it later, and after that the lost items. */
export const drawEmptyLostItemsMap = ({ world, player }: PageRequest) =>
  html`<h5>Lost and found</h5><div id="map" data-things="${JSON.stringify(getLostItems(world, player))}"></div>`;

/**
 * Looks the sent id up in a newly computed list. An invented id, one from an earlier period and
 * one that was already picked up therefore all get the same refusal.
 */
function pickUpItem({ world, player }: PageRequest, sentForm: URLSearchParams) {
  const foundItem = getLostItems(world, player).find(({ thing }) => thing === sentForm.get("thing"));
  if (!foundItem) return { text: "Somebody was quicker." };
  // Twenty ids are enough, because a period has at most five items: an id that drops out belongs
  // to a period that is over.
  player.found = [...player.found, foundItem.thing].slice(-20);
  // The entry is missing until the player owns the first item of this kind, so the count starts
  // from 0.
  player.items[foundItem.id] = (player.items[foundItem.id] ?? 0) + 1;
  return { text: `You found one ${world.getItem(foundItem.id)?.name}.` };
}

/**
 * Draws the lost items with a minimal map library, which has the names of the game's real one, because the app's tools
 * access the map through them.
 */
const mapScript = `
{
  const element = document.getElementById("map");
  class Layer {
    constructor(options) {
      this.options = options;
    }
    addTo(owner) {
      owner.addLayer(this);
      return this;
    }
  }
  class Marker extends Layer {
    constructor(place, options) {
      super(options);
      this.place = place;
      this.listeners = [];
    }
    getLatLng() {
      return this.place;
    }
    on(_, listener) {
      this.listeners.push(listener);
      return this;
    }
    fire() {
      for (const listener of this.listeners) listener();
    }
    onAdd() {
      const { iconUrl, iconSize = [24, 24], className = "" } = this.options.icon.options;
      this._icon = Object.assign(new Image(), { src: iconUrl, className });
      const [width, height] = iconSize;
      const [x, y] = this.place;
      Object.assign(this._icon.style, { position: "absolute", width: width + "px", height: height + "px" });
      Object.assign(this._icon.style, { left: "calc(" + x + "% - " + width / 2 + "px)", top: "calc(" + y + "% - " + height / 2 + "px)" });
      this._icon.onclick = () => this.fire();
      element.append(this._icon);
    }
    onRemove() {
      this._icon.remove();
    }
  }
  class Group extends Layer {
    layers = new Set();
    onAdd(map) {
      this.map = map;
      for (const layer of this.layers) map.addLayer(layer);
    }
    addLayer(layer) {
      this.layers.add(layer);
      this.map?.addLayer(layer);
    }
    clearLayers() {
      for (const layer of this.layers) this.map?.removeLayer(layer);
      this.layers.clear();
      return this;
    }
  }
  const layers = new Set();
  const lmap = {
    addLayer(layer) {
      layers.add(layer);
      layer.onAdd(lmap);
    },
    removeLayer(layer) {
      layers.delete(layer);
      layer.onRemove();
    },
    eachLayer: (visit) => [...layers].forEach(visit),
  };
  const draw = () => {
    window.L = {
      icon: (options) => ({ options }),
      marker: (place, options) => new Marker(place, options),
      layerGroup: () => new Group(),
    };
    window.zendra = { map: { lmap } };
    setTimeout(drawItems, 1500);
  };
  const drawItems = () => {
    for (const { thing, id, x, y } of JSON.parse(element.dataset.things)) {
      const icon = L.icon({ iconUrl: "images/city_items/" + id + ".png" });
      const marker = L.marker([x, y], { icon }).addTo(lmap);
      const oncomplete = ({ responseText }) => {
        lmap.removeLayer(marker);
        element.title = JSON.parse(responseText).text;
      };
      marker.on("click", () => ajaxWrapper({ url: "city.php?step=pickUp", type: "POST", data: "thing=" + thing, oncomplete }));
    }
  };
  if (element) setTimeout(draw, 1500);
}
`;

/**
 * The script is sent to the whole site and draws nothing where no element has the id "map".
 * Elsewhere it waits 1.5 seconds before it sets up the map and another 1.5 before it adds the
 * markers. A clicked marker goes away as soon as the reply arrives, whether or not the item was
 * found, and the reply's text becomes the map's tooltip.
 */
export const lostItemsSubject: Subject = {
  initialPlayerValueGetters: { found: () => [] },
  ajaxRoutes: [{ path: "city.php", queryPatterns: { step: /^pickUp$/ }, respondWithHtmlOrJson: pickUpItem }],
  siteWideScript: mapScript,
};
