import { the } from "../config/registry.ts";
import type { OwnProfileBasic } from "../models/profile/own_profile_basic.ts";

const user = () => the("UserController");

/** Shortcuts to the player's own data. */
export const UserHelper = {
  get apiKey() {
    return user().apiKey;
  },
  get playerId() {
    return user().playerId;
  },
  get factionId() {
    return user().factionId;
  },
  get companyId() {
    return user().companyId;
  },
  get playerName() {
    return user().playerName;
  },
  get isApiKeyValid() {
    return user().isApiKeyValid;
  },
  get basic() {
    return user().basic;
  },
  get awards() {
    return user().basic?.awards ?? 0;
  },
  get totalStats() {
    return user().basic?.total ?? 0;
  },
  get strength() {
    return user().basic?.strength ?? 0;
  },
  get defense() {
    return user().basic?.defense ?? 0;
  },
  get speed() {
    return user().basic?.speed ?? 0;
  },
  get dexterity() {
    return user().basic?.dexterity ?? 0;
  },
  get spouseId() {
    return user().basic?.married?.spouseId ?? 0;
  },
  get spouseName() {
    return user().basic?.married?.spouseName ?? "";
  },
  setUserDetails(basic: OwnProfileBasic) {
    user().setUserDetails(basic);
  },
  removeUser() {
    user().removeUser();
  },
};
