import { observable, runInAction } from "mobx";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createTestPlatform, type TestPlatform } from "../../../../../host/testing.ts";
import { registerAndInitInstance, the } from "../../../../config/registry.ts";
import { UserController } from "../../../../providers/user_controller.ts";
import { VaultProvider } from "../../../../providers/vault/vault_provider.ts";
import type { VaultTransactionTexts } from "../../../../providers/vault/vault_status.ts";
import { VaultTracker } from "./vault_tracker.ts";

let platform: TestPlatform;
beforeEach(async () => {
  platform = await createTestPlatform();
  registerAndInitInstance("UserController", new UserController()).playerId = 7;
  registerAndInitInstance("VaultProvider", new VaultProvider());
  await vi.waitFor(() => expect(the("VaultProvider").isLoaded).toBe(true));
});
afterEach(() => platform.end());

const createRow = (day: number, who: number, amount: number, balance: number): VaultTransactionTexts => ({
  date: `${day}/12/26`,
  time: "09:00:00",
  playerNameAndId: `Somebody [${who}]`,
  type: "Deposit",
  amount: `+$${amount}`,
  vaultBalance: `$${balance}`,
});
/** Simulates a tab whose web page lists these transactions. */
function openVaultTab(...first: VaultTransactionTexts[]) {
  const page = observable({ rows: first }, {}, { deep: false });
  const vault = new VaultTracker(() => page.rows);
  const getShownShares = () =>
    vault.sharesOrProblem.is === "known"
      ? [vault.sharesOrProblem.shares.player, vault.sharesOrProblem.shares.spouse]
      : vault.sharesOrProblem.is;
  return {
    shown: getShownShares,
    list: (...rows: VaultTransactionTexts[]) => runInAction(() => Object.assign(page, { rows })),
  };
}
const signIn = (playerId: number) => runInAction(() => Object.assign(the("UserController"), { playerId }));

test("keeps the shares of each user apart, and doesn't update them while nobody is signed in", async () => {
  const rows = [createRow(24, 7, 5, 1000)];
  const tab = openVaultTab(...rows);
  expect(tab.shown()).toBe("unset");
  the("VaultProvider").setShares({ player: 600, spouse: 400, total: 1000, timestamp: Date.UTC(2026, 11, 24, 9) });
  signIn(0);
  tab.list(createRow(25, 7, 100, 1100), ...rows);
  expect(tab.shown()).toBe("loading");
  signIn(8);
  expect(tab.shown()).toBe("unset");
  signIn(7);
  expect(tab.shown()).toEqual([700, 400]);

  // Checks that a tab with older transactions shows the current shares, but not a tab with another vault.
  expect([openVaultTab(...rows).shown(), openVaultTab(createRow(23, 7, 5, 50)).shown()]).toEqual([[700, 400], "lost"]);

  await vi.waitFor(async () => expect(await platform.settings.get("kuvo_vaultSharePlayer")).toBe(7));
  const reloadedProvider = registerAndInitInstance("VaultProvider", new VaultProvider());
  await vi.waitFor(() => expect(reloadedProvider.shares).toMatchObject({ player: 700, spouse: 400, total: 1100 }));
});
