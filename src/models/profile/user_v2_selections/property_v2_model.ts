import { guarded, withoutNulls } from "../../guarded.ts";
import { asIs, int, listOf, maybe, type RecordKind, type RecordOf, record, text } from "../../record.ts";

/** Writes only what is there. */
function sparse<T>(kind: RecordKind<T>): RecordKind<T> {
  const toJson = (value: T) => withoutNulls(kind.toJson(value));
  return { ...kind, toJson, write: toJson };
}

/** A player or a kind of property. */
const Named = sparse(record({ id: maybe(int), name: maybe(text) }));

/** One of the player's properties. One that can't be read has every field null. */
export const PropertyV2 = guarded(
  "PropertyV2",
  sparse(
    record({
      id: maybe(int),
      owner: maybe(Named),
      property: maybe(Named),
      happy: maybe(int),
      upkeep: maybe(sparse(record({ property: maybe(int), staff: maybe(int) }))),
      market_price: maybe(int),
      modifications: maybe(listOf(text)),
      staff: maybe(listOf(sparse(record({ type: maybe(text), amount: maybe(int) })))),
      used_by: maybe(listOf(Named)),
      status: maybe(text),
      cost: maybe(int),
      cost_per_day: maybe(int),
      rental_period: maybe(int),
      rental_period_remaining: maybe(int),
      rented_by: maybe(Named),
      renter_asked: maybe(Named),
    }),
  ),
);
export type PropertyV2 = RecordOf<typeof PropertyV2>;

export const Links = guarded("Links", record({ prev: asIs, next: asIs }));
export const Metadata = guarded("Metadata", record({ links: maybe(Links) }));
export type Metadata = RecordOf<typeof Metadata>;
