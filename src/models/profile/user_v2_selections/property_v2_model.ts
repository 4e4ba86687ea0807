import { guarded, withoutNulls } from "../../guarded.ts";
import { asIs, int, listOf, maybe, type RecordKind, type RecordOf, record, text } from "../../record.ts";

/** Writes only what is there. */
function sparse<T>(kind: RecordKind<T>): RecordKind<T> {
  const toJson = (value: T) => withoutNulls(kind.toJson(value));
  return { ...kind, toJson, write: toJson };
}

const named = { id: maybe(int), name: maybe(text) };
const Owner = sparse(record(named));
const PropertyInfo = sparse(record(named));
const UsedBy = sparse(record(named));
const RentedBy = sparse(record(named));
const RenterAsked = sparse(record(named));
const Upkeep = sparse(record({ property: maybe(int), staff: maybe(int) }));
const StaffMember = sparse(record({ type: maybe(text), amount: maybe(int) }));

/** One of the player's properties. One that can't be read has every field null. */
export const PropertyV2 = guarded(
  "PropertyV2",
  sparse(
    record({
      id: maybe(int),
      owner: maybe(Owner),
      property: maybe(PropertyInfo),
      happy: maybe(int),
      upkeep: maybe(Upkeep),
      market_price: maybe(int),
      modifications: maybe(listOf(text)),
      staff: maybe(listOf(StaffMember)),
      used_by: maybe(listOf(UsedBy)),
      status: maybe(text),
      cost: maybe(int),
      cost_per_day: maybe(int),
      rental_period: maybe(int),
      rental_period_remaining: maybe(int),
      rented_by: maybe(RentedBy),
      renter_asked: maybe(RenterAsked),
    }),
  ),
);
export type PropertyV2 = RecordOf<typeof PropertyV2>;

export const Links = guarded("Links", record({ prev: asIs, next: asIs }));
export const Metadata = guarded("Metadata", record({ links: maybe(Links) }));
export type Metadata = RecordOf<typeof Metadata>;
