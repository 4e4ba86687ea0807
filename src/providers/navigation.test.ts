import { expect, test } from "vitest";
import { Navigation } from "./navigation.ts";

test("opens a dialog only once when the player taps twice", async () => {
  const navigation = new Navigation();
  const openNotesDialog = (playerId: string) =>
    navigation.openDialog("PlayerNotesDialog", { playerId, playerName: "Mara" });
  void openNotesDialog("7");
  expect(await openNotesDialog("7")).toBeUndefined();
  void openNotesDialog("8");
  expect(navigation.dialogs.map(({ props }) => props)).toMatchObject([{ playerId: "7" }, { playerId: "8" }]);
  navigation.closeDialogById(navigation.dialogs[0]!.id);
  void openNotesDialog("7");
  expect(navigation.dialogs).toHaveLength(2);
});
