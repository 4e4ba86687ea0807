import { expect, test } from "vitest";
import { Navigation } from "./navigation.ts";

test("opens a dialog only once when the player taps twice", async () => {
  const navigation = new Navigation();
  const ask = (playerId: string) => navigation.openDialog("PlayerNotesDialog", { playerId, playerName: "Mara" });
  void ask("7");
  expect(await ask("7")).toBeUndefined();
  void ask("8");
  expect(navigation.dialogs.map(({ props }) => props)).toMatchObject([{ playerId: "7" }, { playerId: "8" }]);
  navigation.closeDialog(navigation.dialogs[0]!.id);
  void ask("7");
  expect(navigation.dialogs).toHaveLength(2);
});
