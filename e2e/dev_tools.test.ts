import { expect, inject, onTestFinished, test } from "vitest";
import { Player } from "./player.ts";

test("changes the web page from the developer tools and shows its changes there, also after a reload", async () => {
  const player = await Player.start({
    browser: inject("browser"),
    settings: { kuvo_userScriptsV2FirstTime: false },
  });
  onTestFinished(() => player.end());
  const { page } = player;
  const tools = page.getByRole("dialog", { name: "Dev Tools" });
  const code = page.getByRole("textbox", { name: "JavaScript" });
  const openTool = (name: string) => page.getByRole("tab", { name }).click();
  const field = (name: string) => page.getByRole("textbox", { name, exact: true });
  const run = async (text: string) => {
    await code.fill(text);
    await player.button("Execute").click();
  };

  await player.titleBar.click();
  await page.getByRole("switch", { name: "Quick terminal" }).click();
  await player.button("Open Dev Tools").click();
  await run("document.cookie = 'taste=sweet'; localStorage.note = “old”; nothing.there");
  await tools.getByText("ReferenceError: nothing is not defined").waitFor();

  await openTool("Storage");
  await player.button("Cookies").click();
  await page.getByText("sweet", { exact: true }).click();
  await player.button("Edit").click();
  await field("Value").fill("sour");
  await player.button("Save").click();
  await field("Cookie Name").fill("fresh");
  await field("Cookie Value").fill("yes");
  await player.button("Add Cookie").click();
  await player.button("Delete fresh").waitFor();
  await player.button(/^Local Storage/).click();
  await page.getByText("old", { exact: true }).click();
  await player.button("Edit").click();
  await field("Value").fill("new");
  await player.button("Save").click();
  await page.getByText("new", { exact: true }).waitFor();

  await openTool("Scripts");
  await page.getByText("1 running").waitFor();
  await player.button("Manage Scripts").click();
  await page.getByRole("switch", { name: "Company Activity" }).click();
  await player.button("Back").click();
  await page.getByText("1 script(s) disabled/removed.").waitFor();
  await player.button("Close").click();
  await page.getByText("No active scripts for this page").waitFor();

  await openTool("Terminal");
  await run(
    "console.log(localStorage.note, document.cookie.includes('taste=sour'), document.cookie.includes('fresh=yes'))",
  );
  await tools.getByText("new true true", { exact: true }).waitFor();
  await openTool("Network");
  await page.getByText("style.css").waitFor();
  await player.button("Interact with WebView").click();
  await page.getByText("Show browser for 5 seconds").click();
  // The panel below the web page shows the same lines.
  await tools.waitFor({ state: "detached" });
  await page.getByRole("region", { name: "Terminal" }).getByText("new true true", { exact: true }).waitFor();
  await player.titleBar.click();
  await expect.poll(() => player.button(/^Dev Tools in \d s$/).isDisabled()).toBe(true);
  await player.button("Close").click();
  await page.getByText("style.css").waitFor();
});
