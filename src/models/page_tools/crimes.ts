import type { JsonObject, JsonWritable } from "../../utils/exact_json.ts";

/** A crime that the user can commit on the game's older crimes page. */
export interface Crime {
  /** Nerve that the crime costs, which also identifies its category. */
  nerve: number;
  fullName: string;
  shortName: string;
  /** The value that stands for this crime when the game's HTML form is sent. */
  action: string;
}

/** Names of the crime categories by the nerve that each crime in them costs. */
export const crimesCategories: Readonly<Record<number, string>> = {
  2: "Search for cash",
  3: "Sell copied media",
  4: "Shoplift",
  5: "Pickpocket someone",
  6: "Larceny",
  7: "Armed Robberies",
  8: "Transport drugs",
  9: "Plant a computer virus",
  10: "Assassination",
  11: "Arson",
  12: "Grand Theft Auto",
  13: "Pawn Shop",
  14: "Counterfeiting",
  15: "Kidnapping",
  16: "Arms Trafficking",
  17: "Bombings",
  18: "Hacking",
};

const crimeTable: [nerve: number, fullName: string, shortName: string, action: string][] = [
  [2, "Search the train station", "Search Station", "searchtrainstation"],
  [2, "Search under the old bridge", "Search Bridge", "searchbridge"],
  [2, "Search the bins", "Search Bins", "searchbins"],
  [2, "Search the water fountain", "Search Fountain", "searchfountain"],
  [2, "Search the dumpsters", "Search Dumpsters", "searchdumpster"],
  [2, "Search the movie theater", "Search Theater", "searchmovie"],
  [3, "Rock CDs", "Rock CD", "cdrock"],
  [3, "Heavy metal CDs", "Heavy CD", "cdheavymetal"],
  [3, "Pop CDs", "Pop CD", "cdpop"],
  [3, "Rap CDs", "Rap CD", "cdrap"],
  [3, "Reggae CDs", "Reggae CD", "cdreggae"],
  [3, "Horror DVDs", "Horror DVD", "dvdhorror"],
  [3, "Action DVDs", "Action DVD", "dvdaction"],
  [3, "Romance DVDs", "Romance DVD", "dvdromance"],
  [3, "SciFi DVDs", "SciFi DVD", "dvdsci"],
  [3, "Thriller DVDs", "Thriller DVD", "dvdthriller"],
  [4, "Sweet shop: chocolate bars", "Chocolate", "chocolatebars"],
  [4, "Sweet shop: bonbons", "Bonbons", "bonbons"],
  [4, "Sweet shop: mints", "Mints", "extrastrongmints"],
  [4, "Market stall: music", "Music", "musicstall"],
  [4, "Market stall: electronics", "Electronics", "electronicsstall"],
  [4, "Market stall: computer", "Computer", "computerstall"],
  [4, "Clothes shop: tank top", "Tank Top", "tanktop"],
  [4, "Clothes shop: trainers", "Trainers", "trainers"],
  [4, "Clothes shop: jackets", "Jacket", "jacket"],
  [4, "Jewelry shop: watch", "Watch", "watch"],
  [4, "Jewelry shop: necklace", "Necklace", "necklace"],
  [4, "Jewelry shop: ring", "Ring", "ring"],
  [5, "hobo", "hobo", "hobo"],
  [5, "kid", "kid", "kid"],
  [5, "Old woman", "Woman", "oldwoman"],
  [5, "businessman", "businessman", "businessman"],
  [5, "lawyer", "lawyer", "lawyer"],
  [6, "apartment", "apartment", "apartment"],
  [6, "Detached house", "House", "house"],
  [6, "mansion", "mansion", "mansion"],
  [6, "Cars", "Cars", "cartheft"],
  [6, "office", "office", "office"],
  [7, "Swift robbery", "Swt Robbery", "swiftrobbery"],
  [7, "Thorough robbery", "Tgh Robbery", "thoroughrobbery"],
  [7, "Swift convenience", "Swt Convenience", "swiftconvenient"],
  [7, "Thorough convenience", "Tgh Convenience", "thoroughconvenient"],
  [7, "Swift bank", "Swt Bank", "swiftbank"],
  [7, "Thorough bank", "Tgh Bank", "thoroughbank"],
  [7, "Swift armored car", "Swt Car", "swiftcar"],
  [7, "Thorough armored car", "Tgh Car", "thoroughcar"],
  [8, "Transport cannabis", "Cannabis", "cannabis"],
  [8, "Transport amphetamines", "Amphetamines", "amphetamines"],
  [8, "Transport cocaine", "Cocaine", "cocaine"],
  [8, "Sell cannabis", "Cannabis", "drugscanabis"],
  [8, "Sell pills", "Pills", "drugspills"],
  [8, "Sell cocaine", "Cocaine", "drugscocaine"],
  [9, "Simple virus", "Spl. Virus", "simplevirus"],
  [9, "Polymorphic virus", "Pol. Virus", "polymorphicvirus"],
  [9, "Tunneling virus", "Tun. Virus", "tunnelingvirus"],
  [9, "Armored Virus", "Arm. Virus", "armoredvirus"],
  [9, "Stealth virus", "Sth. Virus", "stealthvirus"],
  [10, "Assassinate a target", "Assassinate", "assasination"],
  [10, "Drive by shooting", "Shooting", "driveby"],
  [10, "Car bomb", "Car Bomb", "carbomb"],
  [10, "Mob boss", "Mob Boss", "murdermobboss"],
  [11, "home", "home", "home"],
  [11, "Car lot", "Car Lot", "Carlot"],
  [11, "Office building", "Office", "OfficeBuilding"],
  [11, "Apartment building", "Apartment", "aptbuilding"],
  [11, "warehouse", "warehouse", "warehouse"],
  [11, "motel", "motel", "motel"],
  [11, "Government building", "Government", "govbuilding"],
  [12, "Steal a parked car", "Steal Parked", "parkedcar"],
  [12, "Hijack a car", "Hijack Car", "movingcar"],
  [12, "Steal car from showroom", "Steal Showroom", "carshop"],
  [13, "Side door", "Side Door", "pawnshop"],
  [13, "Rear door", "Rear Door", "pawnshopcash"],
  [14, "money", "money", "makemoney2"],
  [14, "Casino tokens", "Casino", "maketokens2"],
  [14, "Credit card", "Credit Card", "makecard"],
  [15, "Kidnap kid", "Knp Kid", "napkid"],
  [15, "Kidnap woman", "Knp Woman", "napwomen"],
  [15, "Kidnap undercover cop", "Knp Cop", "napcop"],
  [15, "Kidnap mayor", "Knp Mayor", "napmayor"],
  [16, "explosives", "explosives", "trafficbomb"],
  [16, "Firearms", "Firearms", "trafficarms"],
  [17, "Bomb a factory", "Bomb Factory", "bombfactory"],
  [17, "Bomb a government building", "Bomb Gov.", "bombbuilding"],
  [18, "Hack into a bank mainframe", "Hack Bank", "hackbank"],
  [18, "Hack the F.B.I. mainframe", "Hack FBI", "hackfbi"],
];

export const allCrimes: readonly Crime[] = crimeTable.map(([nerve, fullName, shortName, action]) => ({
  nerve,
  fullName,
  shortName,
  action,
}));

/** Returns a crime's button text. The full name is used if another selected crime has the same short name. */
export const getShortCrimeNameUnlessAmbiguous = (
  selectedCrimes: readonly Crime[],
  { shortName, fullName }: Crime,
): string => (selectedCrimes.filter((one) => one.shortName === shortName).length > 1 ? fullName : shortName);

/**
 * Reads and writes a crime that the user has selected for a button. Only the name is read from storage. Everything sent
 * to the game comes from `crimeTable`, so that changed settings can't alter it.
 */
export const QuickCrimeConverter = {
  fromJson: (json: JsonObject): Crime | undefined =>
    allCrimes.find(({ fullName }) => fullName === json.get("fullName")),
  toJson: (crime: Crime): { [key: string]: JsonWritable } => ({ ...crime, active: true }),
};
