import type { Feature } from "../../config/features.ts";
import { findCreatedInstance, the } from "../../config/registry.ts";
import { FriendsProvider } from "../../providers/friends/friends_provider.ts";
import { showToastIfImportInterrupted } from "../../providers/kept_players/interrupted_import.ts";

declare module "../../config/registry.ts" {
  interface SharedInstances {
    FriendsProvider: FriendsProvider;
  }
}

declare module "../../config/pages.ts" {
  interface Pages {
    FriendDetailsPage: { playerId: number };
    FriendsBackupPage: object;
  }
}

/** Friends: a list of players whom the user trades and travels with. */
export const friendsFeature = {
  pages: {
    "section:friends": () => import("./friends_page.tsx"),
    FriendDetailsPage: () => import("./friend_details_page.tsx"),
    FriendsBackupPage: () => import("./friends_backup_page.tsx"),
  },
  lazyProviderFactories: { FriendsProvider: () => new FriendsProvider() },
  onAppStarted: () => showToastIfImportInterrupted("friends", () => the("FriendsProvider").friendList),
  onSignInOrOut: () => findCreatedInstance("FriendsProvider")?.stopRefreshAndImport(),
} satisfies Feature;
