import type { HitResult } from "../../../platform/web_views.ts";
import { gameUrl } from "../../../services/open_link.ts";

/** What the card of a long press is about; at least one of them. */
interface HeldThing {
  link: string | null;
  image: string | null;
}

const [imageType, linkType, linkedImageType] = [5, 7, 8];

/** What the player can do something with under their finger. Profiles and honours have menus of the game's own. */
export function heldThing({ type, extra, url }: HitResult, currentUrl: string): HeldThing | null {
  if (extra === null) return null;
  const isHonor = extra.includes("images/honors");
  const isElsewhere = extra.replaceAll("#", "") !== currentUrl;
  const link = type === linkType ? extra : url;
  const image = type === imageType || type === linkedImageType ? extra : null;
  const offersLink =
    isElsewhere &&
    ((type === linkType && !extra.includes(gameUrl("profiles.php?XID="))) ||
      (type === linkedImageType && !isHonor && !extra.includes("awardimages")));
  const offersImage = image !== null && !isHonor;
  return (offersLink && link !== null) || offersImage ? { link, image } : null;
}
