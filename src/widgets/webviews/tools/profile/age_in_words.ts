import { type PageScriptHelpers, wrapScriptWithHelpers } from "../../page/page_script_helpers.ts";
import { defineScriptModule } from "../../page/script_module.ts";

/** Runs in players' profiles. Shows a player's age, which the game gives in days, also in years, months and days. */
export function addPlayerAgeInYearsAndMonths(helpers: PageScriptHelpers) {
  helpers.runOnChanges(() => {
    const box = document.querySelector("div.age:not([data-kuvo-age])");
    const ageInDays = Number(box?.querySelector("ul.box-value")?.textContent.replace(/\D/g, ""));
    const ageLabel = box?.querySelector<HTMLElement>("div.box-name");
    if (!box || !ageLabel || !ageInDays) return;
    const ageAsDate = new Date(ageInDays * 86_400_000);
    const dateParts: [number, string][] = [
      [ageAsDate.getUTCFullYear() - 1970, "years"],
      [ageAsDate.getUTCMonth(), "months"],
    ];
    const ageTexts = dateParts.filter(([count]) => count > 0).map(([count, unit]) => `${count} ${unit}`);
    ageLabel.textContent = [...ageTexts, `${ageAsDate.getUTCDate() - 1} days`].join(", ");
    ageLabel.style.margin = "8px 0 0";
    box.setAttribute("data-kuvo-age", "");
    box.append(ageLabel);
  });
}

export const playerAgeInYearsAndMonthsModule = defineScriptModule({
  uniqueScriptName: "ageInWords",
  gamePages: ["profile"],
  getArgumentsIfEnabled: () => [],
  pageScript: wrapScriptWithHelpers(addPlayerAgeInYearsAndMonths),
});
