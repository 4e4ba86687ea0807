import type { HitResult } from "../../../platform/web_views.ts";
import { getGameUrl } from "../../../services/open_link.ts";

/** The link and the image under a long press; at least one of them is set. */
interface PressedItem {
  link: string | null;
  image: string | null;
}

const [imageHitType, linkHitType, linkedImageHitType] = [5, 7, 8];

/**
 * Returns the link or image under the finger for which the app has a menu. Profiles and honours are left out, as the
 * game has its own menus for them.
 */
export function getPressedItemWithMenu({ type, extra, url }: HitResult, currentUrl: string): PressedItem | null {
  if (extra === null) return null;
  const isHonorImage = extra.includes("images/honors");
  const isOtherPage = extra.replaceAll("#", "") !== currentUrl;
  const link = type === linkHitType ? extra : url;
  const image = type === imageHitType || type === linkedImageHitType ? extra : null;
  const hasLinkMenu =
    isOtherPage &&
    ((type === linkHitType && !extra.includes(getGameUrl("profiles.php?XID="))) ||
      (type === linkedImageHitType && !isHonorImage && !extra.includes("awardimages")));
  const hasImageMenu = image !== null && !isHonorImage;
  return (hasLinkMenu && link !== null) || hasImageMenu ? { link, image } : null;
}
