/*
 * Stores which property a player owns and which one they rent, and lists both for the API. A
 * rental is saved only with the tenant, so the landlord's side is found by searching all players.
 * Nothing removes a rental here when it ends; instead, its end is compared with the current time
 * wherever it is read. The home is the rented property while the rental runs, and the owned one
 * otherwise.
 */
import type { ApiCall } from "../api_call.ts";
import { getNamedPlayersAndRivals } from "../population.ts";
import type { Player } from "../state.ts";
import { type ApiResponse, createInitialValueGetterByOwnerName, type Subject } from "../subject.ts";
import { daySeconds } from "../times.ts";
import type { World } from "../world.ts";

declare module "../state.ts" {
  interface Player {
    /** Kind of the property that the player owns. */
    ownedPropertyKind: number;
    /**
     * The property that the player rents: its kind, the owner's player id, and the end in epoch seconds; null for none.
     */
    rentedProperty: { kind: number; from: number; until: number } | null;
  }
}

/** Name, happiness, price and daily upkeep of each kind of property. */
export const propertyKinds: Record<number, readonly [string, number, number, number]> = {
  1: ["Garden Shed", 100, 0, 0],
  2: ["Houseboat", 250, 750_000, 1_000],
  3: ["Clock Tower", 900, 12_500_000, 15_000],
  4: ["Old Lighthouse", 2_500, 150_000_000, 60_000],
  5: ["Private Island", 4_225, 500_000_000, 100_000],
};

/** Returns the kind of property in which the player lives. */
export const getHomePropertyKind = (world: World, { rentedProperty, ownedPropertyKind }: Player) =>
  rentedProperty && rentedProperty.until > world.nowSeconds() ? rentedProperty.kind : ownedPropertyKind;

/** Returns the properties that a player owns or rents, with their tenants. */
function listOwnedAndRentedProperties({ world, caller }: ApiCall) {
  const getIdAndName = (player: Player | undefined) => player && { id: player.id, name: player.name };
  // The extra fields are spread last, so they win over a default of the same name. The kind has to
  // be a key of the table above.
  const createProperty = (kind: number, owner: Player, extraFields: ApiResponse) => {
    const [name, happy, cost, upkeep] = propertyKinds[kind]!;
    return {
      id: 300_000 + owner.id + kind,
      owner: getIdAndName(owner),
      property: { id: kind, name },
      happy,
      upkeep: { property: upkeep, staff: kind > 3 ? 12_500 : 0 },
      market_price: cost,
      modifications: kind > 2 ? ["Hot water", "Secret door"] : [],
      staff: kind > 3 ? [{ type: "Gardener", amount: 2 }] : [],
      ...extraFields,
    };
  };
  const isHome = getHomePropertyKind(world, caller) === caller.ownedPropertyKind;
  // The owned property comes first and is listed even while the player lives elsewhere; "used_by"
  // is then empty.
  const properties: ApiResponse[] = [
    createProperty(caller.ownedPropertyKind, caller, {
      used_by: isHome ? [getIdAndName(caller)] : [],
      status: isHome ? "in_use" : "none",
    }),
  ];
  for (const tenant of world.state.players) {
    const { rentedProperty } = tenant;
    // Keeps running rentals in which the caller is the tenant or the landlord. The end itself
    // counts as over, just as in the choice of the home.
    if (
      !rentedProperty ||
      rentedProperty.until <= world.nowSeconds() ||
      (tenant !== caller && rentedProperty.from !== caller.id)
    )
      continue;
    // A started day counts as a whole one: 5 days and 1 hour give 6.
    const remainingDays = Math.ceil((rentedProperty.until - world.nowSeconds()) / daySeconds);
    const rentalTerms = {
      cost: 700_000,
      cost_per_day: 50_000,
      rental_period: 14,
      rental_period_remaining: remainingDays,
    };
    // For a tenant this is the landlord, and for a landlord the caller, so both see the same
    // owner.
    const owner = world.getPlayer(rentedProperty.from)!;
    properties.push(
      createProperty(rentedProperty.kind, owner, {
        used_by: [getIdAndName(tenant)],
        status: "rented",
        ...rentalTerms,
        rented_by: getIdAndName(tenant),
      }),
    );
  }
  return properties;
}

export const housingSubject: Subject = {
  initialPlayerValueGetters: {
    ownedPropertyKind: createInitialValueGetterByOwnerName(
      () => ({ MaraQuill: 3, TobiasFenn: 4, OdetteMarsh: 2, PietNovice: 1, InesCalloway: 5 }),
      ({ level }) => Math.min(5, 1 + Math.floor(level / 20)),
    ),
    // A single player starts with a rental, which runs for 6 days from the creation of the state.
    // Its kind is 4, while the landlord's own property is of kind 5, so the two are separate
    // properties.
    rentedProperty: (player, world) => {
      const { mara, ines } = getNamedPlayersAndRivals(world);
      return player === mara ? { kind: 4, from: ines.id, until: world.nowSeconds() + 6 * daySeconds } : null;
    },
  },
  v2UserSelections: { properties: { newFormat: (call) => ({ properties: listOwnedAndRentedProperties(call) }) } },
};
