import type { FirebaseUserModel } from "../../models/profile/firebase_user_model.ts";
import type { FirestoreHelper } from "../../providers/cloud/firestore_helper.ts";

/** Alerts with a single switch, and the method that turns each on or off. */
export const switchMethodNameByAlert = {
  energyNotification: "subscribeToEnergyNotification",
  nerveNotification: "subscribeToNerveNotification",
  lifeNotification: "subscribeToLifeNotification",
  hospitalNotification: "subscribeToHospitalNotification",
  drugsNotification: "subscribeToDrugsNotification",
  medicalNotification: "subscribeToMedicalNotification",
  boosterNotification: "subscribeToBoosterNotification",
  factionAssistMessage: "toggleFactionAssistMessage",
  forumsSubscriptionsNotification: "subscribeToForumsSubcriptionsNotification",
  travelNotification: "subscribeToTravelNotification",
  foreignRestockNotification: "subscribeToForeignRestockNotification",
  abroadStayNotification: "subscribeToAbroadStayNotification",
  lootRangersNotification: "subscribeToLootRangersNotification",
  racingNotification: "subscribeToRacingNotification",
  messagesNotification: "subscribeToMessagesNotification",
  eventsNotification: "subscribeToEventsNotification",
  refillsNotification: "subscribeToRefillsNotification",
} as const satisfies Partial<Record<keyof FirebaseUserModel, keyof FirestoreHelper>>;
