// Renders the app's icons as PNG from images/icon.svg, as home screens and notifications need PNG. CHROMIUM is the path
// of a browser: node scripts/icons.mjs CHROMIUM
import { readFileSync, writeFileSync } from "node:fs";
import { chromium } from "playwright-core";

const imagesFolder = new URL("../public/images/", import.meta.url);
const iconSvg = readFileSync(new URL("icon.svg", imagesFolder), "utf8");
const browser = await chromium.launch({ executablePath: process.argv[2] });
/**
 * The viewport sets the PNG's size, as a screenshot covers just the viewport by default.
 */
const renderIcon = async (size) => {
  const page = await browser.newPage({ viewport: { width: size, height: size } });
  // The body's default margin would shift the icon and cut it off at the edge.
  await page.setContent(`<style>body{margin:0}svg{display:block}</style>${iconSvg}`);
  // Keeps transparent areas transparent instead of white.
  return page.screenshot({ omitBackground: true });
};
for (const size of [180, 192, 512]) writeFileSync(new URL(`icon-${size}.png`, imagesFolder), await renderIcon(size));
/**
 * This size is embedded as base64 text and gets no PNG file of its own.
 */
const notificationIconUrl = `data:image/png;base64,${(await renderIcon(128)).toString("base64")}`;
// The path leads out of images/, so the script lands in public/ itself.
writeFileSync(
  new URL("../notification_icon.js", imagesFolder),
  `// The icon of all notifications, for the client and its service worker. Browsers show a notification only after its icon
// has loaded or failed to load, which takes over a minute while the host is out of reach. So the icon is a data URL.
// Created by scripts/icons.mjs.
globalThis.notificationIconUrl = "${notificationIconUrl}";
`,
);
// Also closes the pages that renderIcon left open.
await browser.close();
