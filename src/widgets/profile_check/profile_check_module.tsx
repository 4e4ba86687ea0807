import { observer } from "mobx-react-lite";
import { ApiError } from "../../providers/api/api_error.ts";
import { useRetries } from "../common/use_retries.ts";
import type { PageModule, ToolPage } from "../webviews/page/page_module.ts";
import { CheckCard } from "./check_card.tsx";
import { ProfileCheck } from "./profile_check.ts";

const on = ["profile", "attack"] as const;

/** Returns the id of the player whose profile is shown, from the link around their picture. */
function readPlayer(): number | undefined {
  const link = document.querySelector<HTMLAnchorElement>('a.profile-image-wrapper[href*="XID="]');
  return Number(/XID=(\d+)/.exec(link?.href ?? "")?.[1]) || undefined;
}

export function profileCheckModule(page: ToolPage): PageModule {
  const named = page.query({ gamePages: ["profile"], read: readPlayer, isEnabled: () => page.game?.id === null });
  const check = new ProfileCheck(page, () => named.value);
  return {
    gamePages: on,
    panel: {
      at: "top",
      View: observer(() => {
        const { reading } = check;
        useRetries(page.isSeen && reading instanceof ApiError && !reading.isAccessDenied, check.look);
        return <CheckCard check={check} />;
      }),
    },
    onLoadStart: check.look,
    dispose: check.dispose,
  };
}
