import { observer } from "mobx-react-lite";
import { ApiError } from "../../providers/api/api_error.ts";
import { useRetries } from "../common/use_retries.ts";
import type { PageModule, ToolPage } from "../webviews/page/page_module.ts";
import { ProfileCheck } from "./profile_check.ts";
import { ProfileCheckCard } from "./profile_check_card.tsx";

const gamePages = ["profile", "attack"] as const;

/** Returns the id of the player whose profile is shown, from the link around their picture. */
function readPlayerId(): number | undefined {
  const link = document.querySelector<HTMLAnchorElement>('a.profile-image-wrapper[href*="XID="]');
  return Number(/XID=(\d+)/.exec(link?.href ?? "")?.[1]) || undefined;
}

export function profileCheckModule(page: ToolPage): PageModule {
  const playerIdQuery = page.query({
    gamePages: ["profile"],
    read: readPlayerId,
    isEnabled: () => page.game?.id === null,
  });
  const check = new ProfileCheck(page, () => playerIdQuery.value);
  return {
    gamePages,
    panel: {
      at: "top",
      View: observer(() => {
        const { profileOrError } = check;
        useRetries(page.isSeen && profileOrError instanceof ApiError && !profileOrError.isAccessDenied, check.refresh);
        return <ProfileCheckCard check={check} />;
      }),
    },
    onLoadStart: check.refresh,
    dispose: check.dispose,
  };
}
