import { type PageKit, withPageKit } from "./page_kit.ts";
import { createScriptModule } from "./script_module.ts";

/** Runs in players' profiles. Shows a player's age, which the game gives in days, also in years, months and days. */
export function showAgeInWords(kit: PageKit) {
  kit.runOnChanges(() => {
    const box = document.querySelector("div.age:not([data-kuvo-age])");
    const days = Number(box?.querySelector("ul.box-value")?.textContent.replace(/\D/g, ""));
    const label = box?.querySelector<HTMLElement>("div.box-name");
    if (!box || !label || !days) return;
    const ageAsDate = new Date(days * 86_400_000);
    const parts: [number, string][] = [
      [ageAsDate.getUTCFullYear() - 1970, "years"],
      [ageAsDate.getUTCMonth(), "months"],
    ];
    const words = parts.filter(([count]) => count > 0).map(([count, unit]) => `${count} ${unit}`);
    label.textContent = [...words, `${ageAsDate.getUTCDate() - 1} days`].join(", ");
    label.style.margin = "8px 0 0";
    box.setAttribute("data-kuvo-age", "");
    box.append(label);
  });
}

export const ageInWordsModule = createScriptModule({
  name: "ageInWords",
  gamePages: ["profile"],
  getArguments: () => [],
  run: withPageKit(showAgeInWords),
});
