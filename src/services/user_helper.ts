import { the } from "../config/registry.ts";
import type { OwnProfileBasic } from "../models/profile/own_profile_basic.ts";

const getUserController = () => the("UserController");

/** Short access to the data of `UserController`. */
export const UserHelper = {
  get apiKey() {
    return getUserController().apiKey;
  },
  get playerId() {
    return getUserController().playerId;
  },
  get factionId() {
    return getUserController().factionId;
  },
  get companyId() {
    return getUserController().companyId;
  },
  get playerName() {
    return getUserController().playerName;
  },
  get isApiKeyValid() {
    return getUserController().isApiKeyValid;
  },
  get basic() {
    return getUserController().basic;
  },
  get awards() {
    return getUserController().basic?.awards ?? 0;
  },
  get totalStats() {
    return getUserController().basic?.total ?? 0;
  },
  get strength() {
    return getUserController().basic?.strength ?? 0;
  },
  get defense() {
    return getUserController().basic?.defense ?? 0;
  },
  get speed() {
    return getUserController().basic?.speed ?? 0;
  },
  get dexterity() {
    return getUserController().basic?.dexterity ?? 0;
  },
  get spouseId() {
    return getUserController().basic?.married?.spouseId ?? 0;
  },
  get spouseName() {
    return getUserController().basic?.married?.spouseName ?? "";
  },
  setUserDetails(basic: OwnProfileBasic) {
    getUserController().setUserDetails(basic);
  },
  removeUser() {
    getUserController().removeUser();
  },
};
