import { expect, onTestFinished, test } from "vitest";
import { createTestApp, registerMock } from "../../../testing.ts";
import { recordToasts } from "../../../utils/testing.ts";
import { LoginRecovery } from "./login_recovery.ts";
import type { TabPage } from "./page_module.ts";

const loginErrors = ["Email address or password incorrect", "There were multiple failures from your IP address"];
const formHtml = '<form class="logInWrap_l1"><input type="password"></form>';

test.each([
  ["a page with nothing else", (text: string) => text, true],
  ["the login form", (text: string) => `${text}${formHtml}`, true],
  ["a chat", (text: string) => `<aside id="chatRoot"><p>${text}</p></aside>`, false],
  ["a message to a logged-in player", (text: string) => `<b id="user-money">$1</b><p>${text}</p>`, false],
])("shows the game's login error only where it comes from the game itself: %s", async (_, draw, counts) => {
  const app = await createTestApp();
  const shownToasts = recordToasts(({ text }) => text);
  onTestFinished(async () => {
    document.body.innerHTML = "";
    await app.end();
  });
  registerMock("NativeUserProvider", { hasStoredLogin: true });
  registerMock("NativeAuthProvider", { tryAutomaticLogins: false, lastAuthRedirect: 1 });
  const page: Partial<TabPage> = {
    isOnGame: true,
    isVisible: true,
    currentUrl: "https://game.test/index.php",
    runScript: async (script: string) => new Function(`return ${script}`)(),
  };
  for (const text of loginErrors) {
    document.body.innerHTML = draw(text);
    await new LoginRecovery(page as TabPage, () => undefined).recoverLogin();
  }
  expect(shownToasts).toHaveLength(counts ? 2 : 0);
});
