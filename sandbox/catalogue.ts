/*
 * Turns a table of item types, typical prices and names into the full list of items. The table is
 * flattened to one template per name, and `createItems` walks the templates by position, so a
 * position decides an item's id, name and type. Prices, circulation and coverage are drawn with
 * the id as part of the seed, and the remaining fields follow from the type. Nothing is cached:
 * each call builds a new array.
 */
import { getSeededRandomNumber, seededInteger } from "./seeded_random.ts";

export interface Item {
  id: number;
  name: string;
  description: string;
  /**
   * Built from `barAndCooldownEffectByType`; empty for types without an entry there. The text
   * names the cooldown but not its minutes.
   */
  effect: string;
  /**
   * Empty except for cars.
   */
  requirement: string;
  type: string;
  /** Such as "Clubbing" for an item of the type "Melee"; null for items that aren't weapons. */
  weaponType: string | null;
  /**
   * 0 for artifacts and special items; otherwise 110% of the market value, rounded.
   */
  buyPrice: number;
  /**
   * 70% of the market value, rounded, so below `buyPrice` wherever that isn't 0.
   */
  sellPrice: number;
  /**
   * A whole number, at least 1; both other prices are derived from it.
   */
  marketValue: number;
  circulation: number;
  /**
   * Null except for defensive items, which get one entry per body part, such as "Heart Coverage".
   * A draw of 2 gives 2 * 25 * 0.97 = 48.5, a draw of 4 gives 97.
   */
  coverage: Record<string, number> | null;
  tradeable: boolean;
}

/** What using an item does, by its type: adds `amount` to the bar, and `minutes` to the cooldown. */
export const barAndCooldownEffectByType: Record<
  string,
  {
    bar: "energy" | "nerve" | "happy" | "life";
    amount: number;
    /**
     * Candy, energy drinks, alcohol and boosters all add to the same "booster" cooldown.
     */
    cooldown: "drug" | "medical" | "booster";
    minutes: number;
  }
> = {
  Drug: { bar: "energy", amount: 100, cooldown: "drug", minutes: 400 },
  Medical: { bar: "life", amount: 400, cooldown: "medical", minutes: 20 },
  Candy: { bar: "happy", amount: 75, cooldown: "booster", minutes: 30 },
  "Energy Drink": { bar: "energy", amount: 20, cooldown: "booster", minutes: 120 },
  Alcohol: { bar: "nerve", amount: 3, cooldown: "booster", minutes: 60 },
  Booster: { bar: "nerve", amount: 10, cooldown: "booster", minutes: 360 },
};

/** Item types with their typical price and names. */
const itemTypeTemplates: [string, number, string[]][] = [
  [
    "Alcohol",
    900,
    ["Fizzy Ginger Keg", "Bottle of Harbour Fog", "Elderflower Flask", "Cellar Cordial", "Old Captain's Reserve"],
  ],
  ["Artifact", 9e6, ["Cracked Sundial", "Clay Whistle", "Sailor's Astrolabe", "Bronze Frog", "Stone Acorn"]],
  [
    "Book",
    8e6,
    ["The Patient Burglar", "Doors of the World", "Tides and Timetables", "Knots for Every Day", "A Short Cut Home"],
  ],
  ["Booster", 4e6, ["Whispering Shell", "Brass Tuning Fork", "Lucky Shoelace", "Pocket Metronome", "Humming Stone"]],
  [
    "Candy",
    800,
    [
      "Bag of Pebble Mints",
      "Liquorice Ladder",
      "Toffee Anchor",
      "Sherbet Lighthouse",
      "Jelly Compass",
      "Marzipan Mouse",
    ],
  ],
  ["Car", 2.5e6, ["Sparrow 1100", "Tin Comet", "Marmalade GT", "Old Reliable", "Night Heron", "Paper Tiger"]],
  [
    "Clothing",
    12_000,
    ["Striped Jumper", "Borrowed Raincoat", "Squeaky Boots", "Opera Gloves", "Very Large Hat", "Fake Moustache"],
  ],
  [
    "Collectible",
    3e7,
    ["First Edition Tram Ticket", "Left-handed Teacup", "Chess King, White", "Founders' Badge", "Silver Thimble"],
  ],
  [
    "Defensive",
    1.8e6,
    ["Padded Vest", "Cooking Pot Helmet", "Riot Umbrella Coat", "Beekeeper's Hood", "Baker's Mitts", "Diver's Boots"],
  ],
  ["Drug", 750_000, ["Moonmint", "Owl Drops", "Blue Yonder", "Sleepless Tea", "Dizzy Daisy", "Giggle Salt"]],
  [
    "Energy Drink",
    1.9e6,
    ["Can of Tram Horn", "Can of Red Kite", "Can of Fast Snail", "Can of Dawn Chorus", "Can of Loud Bee"],
  ],
  ["Enhancer", 4.5e6, ["Spinach Crown", "Feather Shoes", "Iron Pudding", "Nimble Needle", "Thinking Cap"]],
  [
    "Flower",
    40_000,
    [
      "Desert Lantern",
      "Coral Bell",
      "Maple Star",
      "Surf Lily",
      "Moor Thistle",
      "Pampas Plume",
      "Snow Button",
      "Paper Blossom",
      "Jade Aster",
      "Dune Rose",
      "Cape Flame",
    ],
  ],
  ["Jewelry", 95_000, ["Paste Tiara", "Glass Ruby", "Pewter Ring", "Pearl Earring (single)", "Gilded Monocle"]],
  [
    "Material",
    2_000,
    ["Spool of Wire", "Sheet of Tin", "Box of Springs", "Tub of Plaster", "Bundle of Canvas", "Bag of Rivets"],
  ],
  [
    "Medical",
    14_000,
    [
      "Box of Plasters",
      "Small First Aid Kit",
      "Big First Aid Kit",
      "Herbal Wrap",
      "Hot Water Bottle",
      "Smelling Salts",
    ],
  ],
  [
    "Melee",
    65_000,
    ["Rolling Pin", "Wet Towel", "Umbrella", "Frying Pan", "Feather Duster", "Rubber Mallet", "Stale Baguette"],
  ],
  ["Other", 5_000, ["Ball of String", "Spare Key", "Torch", "Map with a Hole", "Whoopee Cushion", "Pocket Mirror"]],
  [
    "Plushie",
    60_000,
    [
      "Plush Armadillo",
      "Plush Turtle",
      "Plush Beaver",
      "Plush Seal",
      "Plush Hedgehog",
      "Plush Llama",
      "Plush Marmot",
      "Plush Crane",
      "Plush Carp",
      "Plush Camel",
      "Plush Meerkat",
    ],
  ],
  [
    "Primary",
    3.2e6,
    ["Confetti Cannon", "Garden Hose", "Tennis Ball Machine", "Foam Rifle", "Bubble Launcher", "Snowball Catapult"],
  ],
  ["Secondary", 400_000, ["Water Pistol", "Pea Shooter", "Rubber Band Gun", "Slingshot", "Cork Popper"]],
  ["Special", 2.2e7, ["Invitation to the Ball", "Harbour Master's Seal", "Box of Surprises", "Golden Tram Pass"]],
  ["Supply Pack", 850_000, ["Parcel from Home", "Crate of Odds", "Hamper", "Sailor's Trunk"]],
  ["Temporary", 45_000, ["Smoke Bomb", "Banana Peel", "Pepper Pot", "Marbles", "Flash Camera", "Itching Powder"]],
  [
    "Tool",
    30_000,
    ["Lockpicks", "Stethoscope", "Crowbar", "Glass Cutter", "Label Printer", "Cracked Laptop", "Glowworm Program"],
  ],
  ["Unused", 10, ["Bent Coin", "Yesterday's Newspaper", "Expired Voucher"]],
  // An item type that the app doesn't know, as if the game had added it later.
  ["Heirloom", 700_000, ["Grandmother's Hatbox"]],
];
/**
 * The order of the table matters: the five alcohol names become ids 1 to 5 and "Cracked Sundial"
 * id 6. A name inserted in the middle shifts the ids of those after it, and with them their seeds
 * and thus their prices. A type appended at the end leaves the first series unchanged.
 */
const itemTemplates = itemTypeTemplates.flatMap(([type, price, list]) => list.map((name) => ({ type, price, name })));

/**
 * The keys must match the type names in the templates. The item's id picks from the list by
 * remainder, so melee items with even ids are "Clubbing" and those with odd ids "Slashing". Types
 * without an entry get null.
 */
const weaponTypesByItemType: Record<string, string[]> = {
  Melee: ["Clubbing", "Slashing"],
  Primary: ["Rifle", "Heavy artillery"],
  Secondary: ["Pistol"],
};
/**
 * A part's position here goes into the seed of its coverage, so reordering the list changes the
 * values that the parts draw.
 */
const bodyParts = ["Full Body", "Heart", "Stomach", "Chest", "Arm", "Leg", "Groin", "Hand", "Foot", "Head", "Throat"];

/**
 * Creates the item catalogue, with ids from 1. If `count` exceeds the number of names, the names are used again with
 * the suffix ", series 2" and so on.
 */
export function createItems(count = itemTemplates.length): Item[] {
  // A `count` below the number of names cuts the list short; 0 gives an empty one.
  return Array.from({ length: count }, (_, n) => {
    const { type, price, name } = itemTemplates[n % itemTemplates.length]!;
    // With 153 names, n = 152 is still series 0, while n = 153 starts over at the first template
    // as id 154, "Fizzy Ginger Keg, series 2".
    const seriesIndex = Math.floor(n / itemTemplates.length);
    const id = n + 1;
    // The draw is a percentage of the typical price. For a price of 900, a draw of 80 gives a
    // value of 720, hence a buy price of 792 and a sell price of 504. The lower limit of 1 keeps
    // cheap items from rounding to 0.
    const value = Math.max(1, Math.round((price * seededInteger(60, 140, "value", id)) / 100));
    const itemEffect = barAndCooldownEffectByType[type];
    // Circulation uses the random number as an exponent, so rare and common items both occur
    // instead of nearly everything running into the millions: a draw of 0.5 gives 10 ** 3.5,
    // rounded down to 3162.
    return {
      id,
      name: seriesIndex ? `${name}, series ${seriesIndex + 1}` : name,
      description: `${name}: ${type === "Unused" ? "nobody knows what for" : "no questions asked"}.`,
      effect: itemEffect
        ? `Increases ${itemEffect.bar} by ${itemEffect.amount}. Increases ${itemEffect.cooldown} cooldown.`
        : "",
      requirement: type === "Car" ? "Driving licence" : "",
      type,
      weaponType: weaponTypesByItemType[type]?.[id % weaponTypesByItemType[type].length] ?? null,
      buyPrice: type === "Artifact" || type === "Special" ? 0 : Math.round(value * 1.1),
      sellPrice: Math.round(value * 0.7),
      marketValue: value,
      // Number of pieces in the whole game: 1 to 10,000,000, or 0 for unused items.
      circulation: type === "Unused" ? 0 : Math.floor(10 ** (getSeededRandomNumber("circulation", id) * 7)),
      coverage:
        type === "Defensive"
          ? Object.fromEntries(
              bodyParts.map((bodyPart, i) => [`${bodyPart} Coverage`, seededInteger(0, 4, id, i) * 25 * 0.97]),
            )
          : null,
      tradeable: type !== "Special",
    };
  });
}
