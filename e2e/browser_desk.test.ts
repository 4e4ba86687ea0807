import { expect, inject, onTestFinished, test } from "vitest";
import { desktopSize } from "./app.ts";
import { Player } from "./player.ts";

test("handles the shortcuts, mouse buttons and clicks that all browsers have", async () => {
  const player = await Player.start({ browserOrWebSocketUrl: inject("sharedBrowserAddress"), size: desktopSize });
  onTestFinished(() => player.end());
  const { page } = player;
  const { keyboard } = page;
  const tabs = page.locator(".k-strip .k-tile[aria-label]:not([aria-label='New tab'])");
  const searchField = page.getByRole("textbox", { name: "Find in page" });
  const session = await player.app.context.newCDPSession(page);
  const pressSideButton = async (button: "back" | "forward") => {
    const mouseEvent = { x: 600, y: 400, button, clickCount: 1 } as const;
    await session.send("Input.dispatchMouseEvent", { ...mouseEvent, type: "mousePressed" });
    await session.send("Input.dispatchMouseEvent", { ...mouseEvent, type: "mouseReleased" });
  };

  await player.clickWebPageElement("nav a:text-is('City')");
  await player.waitForTitle("City");
  await player.clickWebPageElement("nav a:text-is('Messages')");
  await player.waitForTitle("Messages");
  for (const [goBackOrForward, title] of [
    [() => pressSideButton("back"), "City"],
    [() => pressSideButton("back"), "Home"],
    [() => pressSideButton("forward"), "City"],
    [() => keyboard.press("Alt+ArrowLeft"), "Home"],
    [() => keyboard.press("Alt+ArrowRight"), "City"],
    [() => keyboard.press("Alt+ArrowRight"), "Messages"],
  ] as const) {
    await goBackOrForward();
    await player.waitForTitle(title);
  }

  // Expects that neither a click on the browser's bars nor Escape takes the keyboard or the text from the web page.
  await player.clickWebPageElement("input[name=to]", { path: "messages.php" });
  await keyboard.type("Mara");
  await player.browserTitleBar.click();
  await page.getByRole("dialog").waitFor();
  await keyboard.press("Escape");
  await page.getByRole("dialog").waitFor({ state: "detached" });
  await keyboard.press("Escape");
  await player.getButton("New tab").click();
  await player.waitForTitle("Home");
  await tabs.first().click();
  await player.waitForTitle("Messages");
  await keyboard.type("Quill");
  await expect.poll(() => player.focusedWebFieldText).toBe("MaraQuill");
  await player.clickWebPageElement("nav a:text-is('City')");
  await player.waitForTitle("City");
  await keyboard.press("Alt+ArrowLeft");
  await player.waitForTitle("Messages");
  await player.clickWebPageElement("input[name=to]");
  await expect.poll(() => player.focusedWebFieldText).toBe("MaraQuill");
  await tabs.last().click();
  await player.waitForTitle("Home");
  for (let time = 0; time < 3; time++) await keyboard.press("Space");

  await keyboard.press("Control+f");
  await keyboard.type("Gym");
  await keyboard.press("Enter");
  await player.getButton("Next match").click();
  await keyboard.press("Control+f");
  await keyboard.type("City");
  expect(await searchField.inputValue()).toBe("City");
  // Selects text that a middle click could paste.
  await searchField.dblclick();
  await keyboard.press("Escape");
  await player.waitForTitle("Home");

  // The user's browser handles all keys that the app doesn't prevent, and would reload the app.
  const keysForUserBrowser = await page.evaluateHandle(() => {
    const keys: string[] = [];
    const recordUnlessPrevented = (event: KeyboardEvent) => event.defaultPrevented || keys.push(event.key);
    window.addEventListener("keydown", (event) => setTimeout(recordUnlessPrevented, 0, event), { capture: true });
    return keys;
  });
  for (const shortcut of ["F5", "Control+r"]) {
    await Promise.all([page.getByText("Reloading...").waitFor(), keyboard.press(shortcut)]);
    await page.getByText("Reloading...").waitFor({ state: "detached" });
  }
  expect(await keysForUserBrowser.jsonValue()).toEqual([]);

  expect(await tabs.count()).toBe(2);
  await keyboard.down("Shift");
  await player.clickWebPageElement("nav a:text-is('City')", { path: "" });
  await keyboard.up("Shift");
  await page.getByRole("tab", { name: "City", selected: true }).waitFor();
  await player.clickWebPageElement("nav a:text-is('Gym')", { path: "city.php", button: "middle" });
  await page.getByRole("tab", { name: "Gym", selected: false }).waitFor();
  expect(await tabs.count()).toBe(4);
  await player.clickWebPageElement("nav a:text-is('Messages')", { path: "city.php" });
  await player.waitForTitle("Messages");
  await player.clickWebPageElement("input[name=to]", { path: "messages.php" });
  await keyboard.type("Mara");
  await tabs.last().click({ button: "middle" });
  await expect.poll(() => tabs.count()).toBe(3);
  await keyboard.type("Quill");
  await expect.poll(() => player.focusedWebFieldText).toBe("MaraQuill");
});
