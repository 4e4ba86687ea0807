/*
 * Holds the icon, description and forum path of each revive service as plain data, looked up by
 * service id. The descriptions are templates: the dialog splits them at the names in braces and
 * puts links or the price there. Line breaks in them are kept on the screen by the dialog's
 * `pre-line` style.
 */
import { mdiAmbulance, mdiHospitalBox, mdiMedicalBag, mdiPaw, mdiShieldCross, mdiWeatherNight } from "@mdi/js";
import type { ReviveServiceId } from "../../services/external/revive_services.ts";

interface ReviveServiceIconAndTexts {
  icon: string;
  /** Description of the service. "{forum}", "{chat}" and "{price}" are replaced with links and the price. */
  description: string;
  /** Path of the service's forum thread on the game's website. */
  forumPath?: string;
}

/**
 * "{price}" has no dollar sign, so it stays as written when this text is inserted into the
 * template literals below. It is replaced when the dialog renders.
 */
const unpaidReviveBlacklistWarning =
  "Revives cost {price}, unless on contract. Refusal to pay will result in getting blacklisted.";

/**
 * The `Record` type makes the compiler demand an entry for each service id. A description may
 * leave out a placeholder: "wolverines" has no "{forum}" and therefore no `forumPath`, and
 * "combat_ready" has no "{chat}". If you add "{forum}" to a text, add the path too, because the
 * link would otherwise open with an empty one.
 */
export const reviveServiceIconsAndTexts: Record<ReviveServiceId, ReviveServiceIconAndTexts> = {
  nuke: {
    icon: mdiHospitalBox,
    description:
      "Nuke is a premium Zendra reviving service consisting in more than 300 revivers. You can find more information in the {forum} or in the Central Hospital {chat}\n\nEach revive must be paid directly to the reviver (unless under a contract with Nuke) and costs {price}.\n\nPlease keep in mind if you don't pay for the requested revive, you risk getting blocked from Nuke!",
    forumPath: "forums.php#/p=threads&f=14&t=16160853&b=0&a=0",
  },
  uhc: {
    icon: mdiMedicalBag,
    description:
      "Universal Health Care (UHC for short) is a revive alliance consisting of several factions. You can find more information in the {forum} or in the UHC {chat}\n\nEach revive must be paid directly to the reviver and costs {price}. There are special prices for faction contracts (more information in the forums).\n\nPlease keep in mind if you don't pay for the requested revive, you risk getting blocked from UHC!",
    forumPath: "forums.php#/p=threads&f=67&t=16192913&b=0&a=0",
  },
  wtf: {
    icon: mdiAmbulance,
    description: `WTF are a collection of factions looking to bolster their ranks with new and veteran players alike. They provide Reviving and Attacking services.\n\nCheck out their {forum} and {chat} for more information.\n\n${unpaidReviveBlacklistWarning}`,
    forumPath: "forums.php#/p=threads&f=24&t=16012007&b=0&a=0",
  },
  midnight: {
    icon: mdiWeatherNight,
    description: `Midnight X is a member of the NITE Family of factions. The majority of their members are at premium skill levels and stay highly active.\n\nCheck out their {forum} and {chat}\n\n${unpaidReviveBlacklistWarning}`,
    forumPath: "forums.php#/p=threads&f=10&t=16291239&b=0&a=0",
  },
  wolverines: {
    icon: mdiPaw,
    description: `The Wolverines is an independent revive faction that believes that revives should be more accessible.\n\nCheck out their {chat}\n\n${unpaidReviveBlacklistWarning}`,
  },
  combat_ready: {
    icon: mdiShieldCross,
    description:
      "Combat Ready is a faction providing revive services.\n\nCheck out their {forum} for more information.\n\nRevives cost {price}, unless on a contract. Refusal to pay will result in being Blacklisted.",
    forumPath: "forums.php#/p=threads&f=10&t=16541147",
  },
};
