import { expect, inject, onTestFinished, test } from "vitest";
import { Player } from "./player.ts";

test("changes the web page from the developer tools and shows its changes there, also after a reload", async () => {
  const player = await Player.start({
    browserOrWebSocketUrl: inject("sharedBrowserAddress"),
    settings: { kuvo_userScriptsV2FirstTime: false },
  });
  onTestFinished(() => player.end());
  const { page } = player;
  const tools = page.getByRole("dialog", { name: "Dev Tools" });
  const codeField = page.getByRole("textbox", { name: "JavaScript" });
  const openTool = (name: string) => page.getByRole("tab", { name }).click();
  const getField = (name: string) => page.getByRole("textbox", { name, exact: true });
  const runCode = async (text: string) => {
    await codeField.fill(text);
    await player.getButton("Execute").click();
  };

  await player.browserTitleBar.click();
  await page.getByRole("switch", { name: "Quick terminal" }).click();
  await player.getButton("Open Dev Tools").click();
  await runCode("document.cookie = 'taste=sweet'; localStorage.note = “old”; nothing.there");
  await tools.getByText("ReferenceError: nothing is not defined").waitFor();

  await openTool("Storage");
  await player.getButton("Cookies").click();
  await page.getByText("sweet", { exact: true }).click();
  await player.getButton("Edit").click();
  await getField("Value").fill("sour");
  await player.getButton("Save").click();
  await getField("Cookie Name").fill("fresh");
  await getField("Cookie Value").fill("yes");
  await player.getButton("Add Cookie").click();
  await player.getButton("Delete fresh").waitFor();
  await player.getButton(/^Local Storage/).click();
  await page.getByText("old", { exact: true }).click();
  await player.getButton("Edit").click();
  await getField("Value").fill("new");
  await player.getButton("Save").click();
  await page.getByText("new", { exact: true }).waitFor();

  await openTool("Scripts");
  await page.getByText("1 running").waitFor();
  await player.getButton("Manage Scripts").click();
  await page.getByRole("switch", { name: "Company Activity" }).click();
  await player.getButton("Back").click();
  await page.getByText("1 script(s) disabled/removed.").waitFor();
  await player.getButton("Close").click();
  await page.getByText("No active scripts for this page").waitFor();

  await openTool("Terminal");
  await runCode(
    "console.log(localStorage.note, document.cookie.includes('taste=sour'), document.cookie.includes('fresh=yes'))",
  );
  await tools.getByText("new true true", { exact: true }).waitFor();
  await openTool("Network");
  await page.getByText("style.css").waitFor();
  await player.getButton("Interact with WebView").click();
  await page.getByText("Show browser for 5 seconds").click();
  // Expects the terminal's output also in the quick terminal, a panel below the web page.
  await tools.waitFor({ state: "detached" });
  await page.getByRole("region", { name: "Terminal" }).getByText("new true true", { exact: true }).waitFor();
  await player.browserTitleBar.click();
  await expect.poll(() => player.getButton(/^Dev Tools in \d s$/).isDisabled()).toBe(true);
  await player.getButton("Close").click();
  await page.getByText("style.css").waitFor();
});
