/*
 * Checks the response record types against JSON text, in both directions. Small helpers build the
 * replies as text, so that a case can contain what an object literal can't keep, such as a
 * repeated key or the number 1.0. The first table compares the text that is written after reading;
 * the second expects an error that names the broken field.
 */
import { expect, test } from "vitest";
import { readJsonObject, writeJson } from "../../utils/exact_json.ts";
import type { RecordType } from "../record.ts";
import { MarketItemMarketResponse, UserItemMarketResponse } from "./market_responses.ts";
import {
  UserCalendarResponse,
  UserListResponse,
  UserOrganizedCrimeResponse,
  UserVirus,
  UserVirusResponse,
  ZendraCalendarResponse,
} from "./user_responses.ts";

/**
 * The result is compared as text, so a changed key order, a missing null or 1 in place of 1.0
 * makes a test fail.
 */
const readAndWrite = <T>(kind: RecordType<T>, text: string) =>
  writeJson(kind.toJson(kind.fromJson(readJsonObject(text))));

const metadataJson = '"_metadata":{"links":{"next":null,"prev":null}}';
/**
 * `extraFields` starts with a comma and comes last, so a key repeated there overrides the earlier
 * one: `,"price":"1000"` wins over 1000. The uid is 2^53 + 1, which a JavaScript number would
 * round to 9007199254740992, and an ordinary object would put the stats key "3" before "20".
 */
const createListingJson = (extraFields = "") =>
  `{"id":1,"price":1000,"average_price":1234,"amount":2,"is_anonymous":false,"available":2,
  "item":{"id":5,"name":"Teacup","type":"Other","rarity":null,"uid":9007199254740993,"stats":{"20":1.0,"3":2},
  "bonuses":[{"id":1,"title":"A","description":"B","value":3}]}${extraFields}}`.replace(/\s*\n\s*/g, "");
const createActivityJson = (extraFields = "") => `{"title":"A","description":"","start":10,"end":20${extraFields}}`;
/**
 * `faction` is inserted as raw JSON, so one entry can carry null, the number 20 or the text "20".
 */
const createListEntryJson = (faction: string) =>
  `{"id":7,"name":"Ann","level":3,"faction_id":${faction},"last_action":{"status":"Idle","timestamp":1,"relative":"now"},` +
  '"status":{"description":"Okay","details":null,"state":"Okay","until":null}}';
const createMarketJson = (listings: string) =>
  '{"itemmarket":{"item":{"id":5,"name":"Teacup","type":"Other","average_price":10},' +
  `"listings":${listings},"cache_timestamp":3},${metadataJson}}`;

// The fourth element is omitted if the reply already has the written form. Otherwise it shows what
// reading changes: missing lists become [], a start of 10.9 becomes 10, and an unknown key such as
// "organized_crime" is dropped.
test.each<[string, RecordType<unknown>, string, string?]>([
  ["own listings", UserItemMarketResponse, `{"itemmarket":[${createListingJson()}],${metadataJson}}`],
  ["no own listings", UserItemMarketResponse, '{"_metadata":{"links":{}}}', `{"itemmarket":[],${metadataJson}}`],
  ["an item's market", MarketItemMarketResponse, createMarketJson('[{"price":5,"amount":1,"x":[null,1.0]},"sold"]')],
  ["the game's calendar", ZendraCalendarResponse, '{"calendar":{}}', '{"calendar":{"competitions":[],"events":[]}}'],
  [
    "an activity without a fixed start",
    ZendraCalendarResponse,
    `{"calendar":{"competitions":null,"events":[${createActivityJson(',"start":10.9')},${createActivityJson(',"fixed_start_time":true')}]}}`,
    `{"calendar":{"competitions":[],"events":[${createActivityJson(',"fixed_start_time":null')},${createActivityJson(',"fixed_start_time":true')}]}}`,
  ],
  ["no virus", UserVirusResponse, "{}", '{"virus":null}'],
  ["a list", UserListResponse, `{"list":[${["null", "20", '"20"'].map(createListEntryJson)}],${metadataJson}}`],
  ["a crime by its exact key", UserOrganizedCrimeResponse, '{"organized_crime":{}}', '{"organizedCrime":null}'],
])("writes %s with every key, and the same again after reading", (_, kind, reply, written = reply) => {
  expect(readAndWrite(kind, reply)).toBe(written);
  // Written text must survive another round unchanged, because stored data is read again later.
  expect(readAndWrite(kind, written)).toBe(written);
});

// The colon and space end each path, so "itemmarket: " can't match an error at
// "itemmarket[0].price: ". A null element is reported at its list, without an index.
test.each<[string, RecordType<unknown>, string]>([
  ["_metadata: ", UserItemMarketResponse, '{"itemmarket":[]}'],
  ["_metadata.links: ", UserItemMarketResponse, '{"_metadata":{}}'],
  [
    "itemmarket[0].price: ",
    UserItemMarketResponse,
    `{"itemmarket":[${createListingJson(',"price":"1000"')}],${metadataJson}}`,
  ],
  [
    "itemmarket[0].is_anonymous: ",
    UserItemMarketResponse,
    `{"itemmarket":[${createListingJson(',"is_anonymous":null')}]}`,
  ],
  ["itemmarket: ", UserItemMarketResponse, `{"itemmarket":[null],${metadataJson}}`],
  ["itemmarket.listings: ", MarketItemMarketResponse, createMarketJson("[null]")],
  ["calendar: ", UserCalendarResponse, "{}"],
  [
    "fixed_start_time: ",
    ZendraCalendarResponse,
    `{"calendar":{"events":[${createActivityJson(',"fixed_start_time":"true"')}]}}`,
  ],
  ["list[0].last_action: ", UserListResponse, `{"list":[{"id":7,"name":"Ann","level":3}],${metadataJson}}`],
  ["item: ", UserVirus, '{"until":5}'],
])("refuses a response with an invalid value at %s", (errorPath, kind, reply) => {
  expect(() => kind.fromJson(readJsonObject(reply))).toThrow(errorPath);
});
