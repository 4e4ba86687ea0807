import { expect, test } from "vitest";
import { registerPage } from "../config/pages.ts";
import { Navigation } from "./navigation.ts";

test("a dialog that the player asks for again while its file is on its way opens once", async () => {
  let bring = () => {};
  const file = new Promise<{ default: () => null }>((done) => {
    bring = () => done({ default: () => null });
  });
  registerPage("PlayerNotesDialog", () => file);
  const navigation = new Navigation();
  const ask = (playerId: string) => navigation.ask("PlayerNotesDialog", { playerId, playerName: "Mara" });
  void ask("7");
  expect(await ask("7")).toBeUndefined();
  void ask("8");
  expect(navigation.dialogs.map(({ props }) => props)).toMatchObject([{ playerId: "7" }, { playerId: "8" }]);
  bring();
  await file;
  // From then on it covers what the player could tap: whoever asks is another one.
  await Promise.resolve();
  void ask("7");
  expect(navigation.dialogs).toHaveLength(3);
});
