import { gameUrl } from "../../../utils/open_link.ts";

const attackPaths = [
  "loader.php?sid=attack&user2ID=",
  "page.php?sid=attack&user2ID=",
  "loader2.php?sid=getInAttack&user2ID=",
];

/** A page on which the player fights somebody: the faction can be called for help there. */
export const isAttackPage = (url: string): boolean => attackPaths.some((path) => url.includes(gameUrl(path)));
