import { reaction } from "mobx";
import { observer } from "mobx-react-lite";
import { ApiError } from "../../providers/api/api_error.ts";
import { useRetryEvery30Seconds } from "../common/use_retries.ts";
import type { PageModule, TabPage } from "../webviews/page/page_module.ts";
import { ProfileCheckCard } from "./profile_check_card.tsx";
import { ProfileCheckState } from "./profile_check_state.ts";

const gamePages = ["profile", "attack"] as const;

/** Page script: returns the id of the player whose profile is shown, from the link around their picture. */
function readPlayerIdFromWebPage(): number | undefined {
  const profileLink = document.querySelector<HTMLAnchorElement>('a.profile-image-wrapper[href*="XID="]');
  return Number(/XID=(\d+)/.exec(profileLink?.href ?? "")?.[1]) || undefined;
}

export function profileCheckModule(page: TabPage): PageModule {
  const playerIdQuery = page.watchPageValueAsObservable({
    gamePages: ["profile"],
    readValue: readPlayerIdFromWebPage,
    isEnabled: () => page.currentGamePage?.idInUrl === null,
  });
  const profileCheck = new ProfileCheckState(page, () => playerIdQuery.value);
  // Refreshes the data when the user returns to the tab, maybe after hours: the bounty and the last action are outdated.
  const stopVisibilityReaction = reaction(
    () => page.isVisible,
    (isVisible) => isVisible && profileCheck.refreshProfileUnlessRecent(),
  );
  return {
    gamePagesWithPanelAndButton: gamePages,
    panel: {
      position: "top",
      View: observer(() => {
        const { profileOrError } = profileCheck;
        useRetryEvery30Seconds(
          page.isVisible && profileOrError instanceof ApiError && !profileOrError.isAccessDenied,
          profileCheck.refreshProfileUnlessRecent,
        );
        return <ProfileCheckCard check={profileCheck} />;
      }),
    },
    onLoadStart: profileCheck.refreshProfileUnlessRecent,
    dispose() {
      stopVisibilityReaction();
      profileCheck.dispose();
    },
  };
}
