/*
 * Reads the game's list of company employees into typed records keyed by id.
 * `CompanyEmployees.fromJson` checks the response first, then passes it to `employeesRecord`,
 * which reads the employees through `CompanyEmployee`. Working stats have their own lenient field,
 * so a malformed stat doesn't stop the reading.
 */
import type { JsonObject } from "../../utils/exact_json.ts";
import { LastAction, StatusThrowingIfInvalid } from "../profile/shared_blocks.ts";
import {
  anyAsText,
  type Field,
  int,
  mapTypeAcceptingEmptyList,
  nullable,
  type RecordOf,
  record,
  required,
  text,
} from "../record.ts";

/** An employee's working stat, such as intelligence. The game sends a number or text; anything else counts as 0. */
const workingStatField: Field<number> = {
  readField(json, key) {
    const value = json.get(key);
    if (typeof value === "number") return value;
    // Accepts whole numbers with an optional sign and outer spaces: " +120 " gives 120, but "12.5"
    // and "1,200" give 0. Without the pattern, "abc" would become NaN.
    return typeof value === "string" && /^\s*[+-]?\d+\s*$/.test(value) ? Number(value) : 0;
  },
  convertFieldToJson: (value) => value,
  createValueForEmptyRecord: () => 0,
};

const Effectiveness = record({
  working_stats: nullable(int),
  settled_in: nullable(int),
  director_education: nullable(int),
  total: nullable(int),
  addiction: nullable(int),
  merits: nullable(int),
  inactivity: nullable(int),
});

export const CompanyEmployee = record({
  name: nullable(anyAsText),
  position: nullable(text),
  days_in_company: nullable(int),
  manual_labor: workingStatField,
  intelligence: workingStatField,
  endurance: workingStatField,
  effectiveness: required(Effectiveness),
  last_action: required(LastAction),
  status: required(StatusThrowingIfInvalid),
  wage: nullable(int),
});
export type CompanyEmployee = RecordOf<typeof CompanyEmployee>;

const employeesRecord = record({ company_employees: required(mapTypeAcceptingEmptyList(CompanyEmployee)) });

/** The game's response with the employees of the user's company by player id. */
export type CompanyEmployees = RecordOf<typeof employeesRecord>;

export const CompanyEmployees = {
  ...employeesRecord,
  // Must follow the spread to replace the record's own `fromJson`; placed before it, this check
  // would be lost.
  fromJson(json: JsonObject): CompanyEmployees {
    if (!json.hasValue("company_employees")) throw new Error("Kuvo Error at company employees!");
    return employeesRecord.fromJson(json);
  },
};
