// Renders the app's icons as PNG from images/icon.svg, as home screens need PNG files. CHROMIUM is the path of a
// browser: node scripts/icons.mjs CHROMIUM
import { readFileSync, writeFileSync } from "node:fs";
import { chromium } from "playwright-core";

const imagesFolder = new URL("../public/images/", import.meta.url);
const iconSvg = readFileSync(new URL("icon.svg", imagesFolder), "utf8");
const browser = await chromium.launch({ executablePath: process.argv[2] });
for (const size of [180, 192, 512]) {
  const page = await browser.newPage({ viewport: { width: size, height: size } });
  await page.setContent(`<style>body{margin:0}svg{display:block}</style>${iconSvg}`);
  writeFileSync(new URL(`icon-${size}.png`, imagesFolder), await page.screenshot({ omitBackground: true }));
}
await browser.close();
