import type { JsonObject } from "../../utils/exact_json.ts";
import { LastAction, StrictStatus } from "../profile/shared_blocks.ts";
import { asText, type Field, int, mapOrNone, maybe, needed, type RecordOf, record, text } from "../record.ts";

/** The game sends working stats as numbers or as texts; what is neither counts as 0. */
const workingStat: Field<number> = {
  read(json, key) {
    const value = json.get(key);
    if (typeof value === "number") return value;
    return typeof value === "string" && /^\s*[+-]?\d+\s*$/.test(value) ? Number(value) : 0;
  },
  write: (value) => value,
  empty: () => 0,
};

const Effectiveness = record({
  working_stats: maybe(int),
  settled_in: maybe(int),
  director_education: maybe(int),
  total: maybe(int),
  addiction: maybe(int),
  merits: maybe(int),
  inactivity: maybe(int),
});

export const CompanyEmployee = record({
  name: maybe(asText),
  position: maybe(text),
  days_in_company: maybe(int),
  manual_labor: workingStat,
  intelligence: workingStat,
  endurance: workingStat,
  effectiveness: needed(Effectiveness),
  last_action: needed(LastAction),
  status: needed(StrictStatus),
  wage: maybe(int),
});
export type CompanyEmployee = RecordOf<typeof CompanyEmployee>;

const fields = record({ company_employees: needed(mapOrNone(CompanyEmployee)) });

/** The company's employees by player id. */
export type CompanyEmployees = RecordOf<typeof fields>;

export const CompanyEmployees = {
  ...fields,
  fromJson(json: JsonObject): CompanyEmployees {
    if (!json.has("company_employees")) throw new Error("Kuvo Error at company employees!");
    return fields.fromJson(json);
  },
};
