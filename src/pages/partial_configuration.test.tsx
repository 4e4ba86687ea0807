import { act, cleanup, render, screen } from "@testing-library/react";
import { onTestFinished, test } from "vitest";
import { the } from "../config/registry.ts";
import type { DrawerSection } from "../models/drawer_section.ts";
import { FirebaseUserModel } from "../models/profile/firebase_user_model.ts";
import type { PublicConfig } from "../platform/device.ts";
import { createTestApp, registerMock } from "../testing.ts";
import AlertsSettings from "./alerts/alerts_settings.tsx";
import AwardsPage from "./awards/awards_page.tsx";
import LootPage from "./loot/loot_page.tsx";

test.each<[DrawerSection, () => React.ReactNode, string, Partial<PublicConfig>]>([
  ["awards", () => <AwardsPage />, "awards", { hasAwardsLogin: false }],
  ["loot", () => <LootPage />, "databaseUrl", { hasCloudDatabase: false }],
  ["alerts", () => <AlertsSettings />, "appId", { usesLocalCloud: false, cloudPush: null }],
])("names the setting that the section %s lacks in the configuration", async (section, View, setting, config) => {
  const app = await createTestApp();
  onTestFinished(async () => {
    cleanup();
    await app.end();
  });
  Object.assign(app.config, config);
  app.push.getUserPushToken = async () => null;
  registerMock("FirestoreHelper", {
    user: FirebaseUserModel.createEmptyRecord(),
    isCloudUnreachable: false,
    loadDocument: async () => undefined,
  });
  act(() => the("DrawerPageState").openSection(section));
  render(<View />);
  await screen.findByText(new RegExp(`configuration .*"${setting}"`));
});
