import { anyJsonOrNull, int, listOf, nullable, type RecordOf, type RecordType, record, text } from "../../record.ts";
import { omitNulls, recordWithFallback } from "../../with_fallback.ts";

/** Returns the same record type, except that written JSON lacks the fields that are null. */
function createRecordTypeOmittingNulls<T>(recordType: RecordType<T>): RecordType<T> {
  const toJson = (value: T) => omitNulls(recordType.toJson(value));
  return { ...recordType, toJson, writeValue: toJson };
}

const idAndNameFields = { id: nullable(int), name: nullable(text) };
const Owner = createRecordTypeOmittingNulls(record(idAndNameFields));
const PropertyInfo = createRecordTypeOmittingNulls(record(idAndNameFields));
const UsedBy = createRecordTypeOmittingNulls(record(idAndNameFields));
const RentedBy = createRecordTypeOmittingNulls(record(idAndNameFields));
const RenterAsked = createRecordTypeOmittingNulls(record(idAndNameFields));
const Upkeep = createRecordTypeOmittingNulls(record({ property: nullable(int), staff: nullable(int) }));
const StaffMember = createRecordTypeOmittingNulls(record({ type: nullable(text), amount: nullable(int) }));

/** A house or other property of the user. If it is unreadable, all fields are null. */
export const PropertyV2 = recordWithFallback(
  "PropertyV2",
  createRecordTypeOmittingNulls(
    record({
      id: nullable(int),
      owner: nullable(Owner),
      property: nullable(PropertyInfo),
      happy: nullable(int),
      upkeep: nullable(Upkeep),
      market_price: nullable(int),
      modifications: nullable(listOf(text)),
      staff: nullable(listOf(StaffMember)),
      used_by: nullable(listOf(UsedBy)),
      status: nullable(text),
      cost: nullable(int),
      cost_per_day: nullable(int),
      rental_period: nullable(int),
      rental_period_remaining: nullable(int),
      rented_by: nullable(RentedBy),
      renter_asked: nullable(RenterAsked),
    }),
  ),
);
export type PropertyV2 = RecordOf<typeof PropertyV2>;

/** The game's URLs for the previous and the next part of a long list. */
export const Links = recordWithFallback("Links", record({ prev: anyJsonOrNull, next: anyJsonOrNull }));
export const Metadata = recordWithFallback("Metadata", record({ links: nullable(Links) }));
export type Metadata = RecordOf<typeof Metadata>;
