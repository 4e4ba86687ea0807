import { type PageKit, withKit } from "./page_kit.ts";
import { whileOn } from "./while_on.ts";

/** Runs in players' profiles: their age, which the game counts in days, also in years, months and days. */
export function tellAge(kit: PageKit) {
  kit.keep(() => {
    const box = document.querySelector("div.age:not([data-kuvo-age])");
    const days = Number(box?.querySelector("ul.box-value")?.textContent.replace(/\D/g, ""));
    const label = box?.querySelector<HTMLElement>("div.box-name");
    if (!box || !label || !days) return;
    const span = new Date(days * 86_400_000);
    const parts: [number, string][] = [
      [span.getUTCFullYear() - 1970, "years"],
      [span.getUTCMonth(), "months"],
    ];
    const words = parts.filter(([count]) => count > 0).map(([count, unit]) => `${count} ${unit}`);
    label.textContent = [...words, `${span.getUTCDate() - 1} days`].join(", ");
    label.style.margin = "8px 0 0";
    box.setAttribute("data-kuvo-age", "");
    box.append(label);
  });
}

export const ageInWordsModule = whileOn({
  name: "ageInWords",
  on: ["profile"],
  given: () => [],
  run: withKit(tellAge),
});
