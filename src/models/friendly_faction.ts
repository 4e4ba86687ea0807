import type { JsonObject } from "../utils/exact_json.ts";

/** A faction that the player marked as friendly. */
export class FriendlyFaction {
  name: string | null;
  id: number | null;

  constructor(name: string | null, id: number | null) {
    this.name = name;
    this.id = id;
  }

  static fromJson(json: JsonObject) {
    return new FriendlyFaction(json.text("name", null), json.int("id", null));
  }

  toJson() {
    return { name: this.name, id: this.id };
  }
}
