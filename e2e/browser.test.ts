import { readdirSync, readFileSync } from "node:fs";
import { expect, inject, onTestFinished, test } from "vitest";
import { Player } from "./player.ts";

const soon = { timeout: 10_000 };

type Options = Omit<Parameters<typeof Player.start>[0], "browser">;

async function play(options: Options = {}) {
  const player = await Player.start({ browser: inject("browser"), ...options });
  onTestFinished(() => player.end());
  return player;
}

/** The process of the Chromium that draws this app's pages. */
function engineOf(folder: string): number | undefined {
  for (const id of readdirSync("/proc").filter((name) => /^\d+$/.test(name))) {
    try {
      const line = readFileSync(`/proc/${id}/cmdline`, "utf8");
      if (line.includes(`--user-data-dir=${folder}`) && !line.includes("--type=")) return Number(id);
    } catch {
      // It just ended.
    }
  }
  return undefined;
}

test("tabs, their names, locks and ways back and the login outlive page, Chromium and host", async () => {
  const player = await play();
  const { app, page } = player;
  const tabs = page.getByRole("tab");
  for (const title of ["City", "Gym", "Crimes", "Messages"]) {
    await player.button("New tab").click();
    await player.sees("Home");
    if (title === "Messages") await player.button("Close").click();
    await player.goTo(title);
  }
  await tabs.nth(1).dblclick();
  await page.getByRole("menuitem", { name: "Name" }).click();
  await page.getByRole("textbox", { name: "Tab name" }).fill("Muscles");
  await player.button("Save").click();
  await tabs.nth(2).dblclick();
  await page.getByRole("menuitem", { name: "Lock" }).click();
  await player.button("Close").click();
  await player.tapIn("textarea", "messages.php");
  await page.keyboard.type("half a letter");

  const areThere = async () => {
    await player.sees("Messages");
    const names = () => tabs.evaluateAll((all) => all.map((tab) => tab.ariaLabel));
    await expect.poll(names, soon).toEqual(["Crimes", "City", "Muscles", "Messages"]);
    expect(await tabs.nth(0).locator(".k-lock").count()).toBe(1);
  };
  await areThere();

  // What the player's browser loads anew finds the pages as they were, with what was typed into them.
  await page.reload();
  await player.button("Browser").click();
  await areThere();
  await player.tapIn("textarea");
  await expect.poll(() => player.typed, soon).toBe("half a letter");

  const engine = engineOf(app.folder);
  process.kill(engine!, "SIGKILL");
  await expect.poll(() => ![engine, undefined].includes(engineOf(app.folder)), soon).toBe(true);
  await areThere();
  await player.goTo("Events");
  await player.swipeBar(200);
  await areThere();

  await app.kill();
  await app.start();
  await player.button("Browser").click();
  await areThere();
  await player.swipeBar(200);
  await player.sees("Home");
  await player.swipeBar(-200);
  await areThere();
}, 60_000);
