// Finds files, exports and members of classes, interfaces and objects that only tests use, or nothing at all. Part of
// `npm run check`. Declarations are recognised by the formatter's layout. TypeScript distinguishes members with the
// same name.
import { readdirSync, readFileSync } from "node:fs";
import { dirname, join, posix } from "node:path";
import { SyntaxKind as Kind } from "typescript/ast";
import { API } from "typescript/sync";
import { projectRoot } from "./set_up.mjs";

/** Names that are kept although no use is found, by file. */
const keptNames = {
  // Methods that only tests call. They stay because the interface of the app's services is fixed.
  "src/providers/api/api_calls_v1.ts": "getTravel",
  "src/providers/cloud/firebase_functions.ts": "registerLiveActivityActivityToken",
  "src/providers/cloud/firestore_helper.ts": "getUserProfile",
  "src/providers/ffscouter/ffscouter_cache_controller.ts": "ffsColor",
  "src/providers/navigation.ts": "currentRouteName",
  "src/providers/own_status/own_status_controller.ts": "statusColorIsShown",
  "src/providers/settings_provider.ts": "changeHighRefreshRateEnabled",
  "src/providers/targets/targets_provider.ts": "updateAllTargets",
  "src/providers/userscripts/user_script_model.ts": "parseHeader tryGetUrl tryGetVersion",
  "src/providers/userscripts/user_scripts_provider.ts": "getUserScriptsAsJsonString",
  "src/providers/web_view/web_view_provider.ts": "splitScreenAndBrowserLeft",
  "src/services/exact_alarms.ts": "cancelAlarm",
  "src/services/prefs.ts":
    "getAndroidLiveActivityTravelLastArrivalId getLiveActivityCurrentTripBackup setBugsAnnouncementDialogVersion setLiveActivityCurrentTripBackup setNativeLoginKeychainMigrated",
  "src/services/prefs_database.ts": "restoreAll",
  "src/services/time_formatter.ts": "formatTimeAgo",
  "src/services/user_helper.ts": "basic isApiKeyValid removeUser setUserDetails",
  // Used by tests to reset or inspect the app's state.
  "host/services/notifications.ts": "getChannels",
  "src/platform/notifications.ts": "getChannels",
  "src/config/registry.ts": "getCreatedInstances",
  "src/providers/web_view/web_view_controller.ts": "resetControllersForTest",
  "src/utils/clock.ts": "stopAt",
  // Accessed by a name that is put together at run time, or by an object's key.
  "sandbox/control.ts": "nonsense",
  "src/config/features.ts": "onCompanyChanged onFactionChanged",
  "src/pages/chaining/register.ts": "onFactionChanged",
  "src/providers/chat/register.ts": "onCompanyChanged onFactionChanged",
  "src/providers/war/war_filters.ts": "defenseRange dexterityRange speedRange strengthRange",
  // Called by the built client, see `vite.config.ts`.
  "src/utils/load_app_files.ts": "importOnceHostConnected",
  // Called by React or by the game's web pages.
  "src/widgets/common/error_boundary.tsx": "getDerivedStateFromError",
  "src/widgets/webviews/tools/crimes/commit_crime.ts": "oncomplete onerror",
};
/** Whether a file is used although no other file imports it: programs, and scripts that are loaded by file name. */
const isEntryFile = (file) => /^(host|sandbox)\/main\.ts$|^host\/commands\/|\/in_page\//.test(file);

const files = ["src", "host", "sandbox"]
  .flatMap((folder) => readdirSync(join(projectRoot, folder), { recursive: true }).map((name) => join(folder, name)))
  .map((name) => name.replaceAll("\\", "/"))
  .filter((name) => /\.tsx?$/.test(name) && !/\.test\.tsx?$/.test(name));
const blankOut = (comment) => comment.replace(/[^\n]/g, " ");
const readCodeWithoutComments = (file) =>
  readFileSync(join(projectRoot, file), "utf8").replace(/\/\*[\s\S]*?\*\/|^\s*\/\/.*$/gm, blankOut);
const codeByFile = new Map(files.map((file) => [file, readCodeWithoutComments(file)]));
/** Files whose unused names are reported: all except the tests' helpers. */
const checkedFiles = files.filter((file) => !/(^|\/)testing(_\w+)?\.ts$/.test(file));
const unusedNames = [];

// Files and exports

/** HTML pages and package.json, which refer to source files too. */
const htmlAndPackageFiles = readdirSync(projectRoot).filter((name) => /\.html$|^package\.json$/.test(name));
const importersByFile = new Map();
for (const file of [...files, ...htmlAndPackageFiles]) {
  for (const [, name] of (codeByFile.get(file) ?? readCodeWithoutComments(file)).matchAll(
    /["'`]([\w./-]+\.tsx?)["'`]/g,
  )) {
    const used = posix.join(dirname(file), name).replace(/^\//, "");
    if (used !== file) importersByFile.set(used, [...(importersByFile.get(used) ?? []), file]);
  }
}
const identifiersByFile = new Map(
  files.map((file) => [file, Map.groupBy(codeByFile.get(file).match(/[\w$]+/g) ?? [], (name) => name)]),
);
const exportPattern = /^export (?:abstract |async )?(?:const|let|function\*?|class|interface|type) (\w+)/gm;
for (const file of checkedFiles.filter((file) => !isEntryFile(file))) {
  const users = importersByFile.get(file) ?? [];
  if (users.length === 0) unusedNames.push({ file, name: "the whole file" });
  if (users.length === 0 || users.some((user) => htmlAndPackageFiles.includes(user))) continue;
  for (const [, name] of codeByFile.get(file).matchAll(exportPattern)) {
    const isUsed =
      identifiersByFile.get(file).get(name).length > 1 || users.some((user) => identifiersByFile.get(user).has(name));
    if (!isUsed) unusedNames.push({ file, name });
  }
}

// Members

/** Classes, interfaces and object constants, whose members are checked. */
const declarationWithMembersPattern =
  /^(?:export )?(?:default )?(?:abstract )?(?:(class|interface) .*|const \w+(?:: .+)? = )\{\n[\s\S]*?^\}/gm;
const memberPatterns = {
  class: /^ {2}(?:(?:private|static|readonly|async|get|set|declare) )*\*?(#?\w+)[?!]?(?:[(:=;<]| =)/gm,
  interface: /^ {2}(\w+)\??[(<]/gm,
  object: /^ {2}(?:(?:async|get|set) )?(\w+)(?:[(<]|: (?:async )?(?:\(|\w+ =>))/gm,
};
/** Properties of an object constant: all of them, while `memberPatterns.object` only finds functions. */
const propertyPattern = /^ {2}(?:(?:async|get|set) )?(\w+)(?:[(<:,]|$)/gm;
const members = checkedFiles.flatMap((file) =>
  [...codeByFile.get(file).matchAll(declarationWithMembersPattern)].flatMap(
    ({ 0: body, 1: kind = "object", index: start }) => {
      const required = new Set(kind === "object" ? Array.from(body.matchAll(propertyPattern), ([, name]) => name) : []);
      // Whether some members come from a parent class or another object.
      const isDerived = / extends /.test(body.split("\n", 1)[0]) || /^ {2}\.\.\./m.test(body);
      const owner = { kind, isDerived, required };
      return Array.from(body.matchAll(memberPatterns[kind]), ({ 0: line, 1: name, index }) => {
        if (!line.includes("?")) owner.required.add(name);
        return { file, owner, name, at: start + index + line.indexOf(name), isUsed: name === "constructor" };
      });
    },
  ),
);
const membersByName = Map.groupBy(members, ({ name }) => name);

/** Positions where each member name is used, without the declarations. */
const usesByName = new Map([...membersByName.keys()].map((name) => [name, []]));
const declarationPositions = new Set(members.map(({ file, at }) => `${file} ${at}`));
for (const [file, text] of codeByFile) {
  for (const { 0: name, index: at } of text.matchAll(/#?[\w$]+/g)) {
    if (!usesByName.has(name) || declarationPositions.has(`${file} ${at}`)) continue;
    const [before, after] = [text[at - 1], text[at + name.length]];
    if (!/["'`]/.test(before) || before !== after)
      usesByName.get(name).push({ file, name, at, isMember: before === "." });
    // A name in quotes may be the key of any object, so it counts as a use of all members with this name.
    else for (const member of membersByName.get(name)) member.isUsed = true;
  }
}

const typeScriptApi = new API({ cwd: projectRoot });
const { options } = typeScriptApi.parseConfigFile(join(projectRoot, "tsconfig.json"));
const program = typeScriptApi.createProgram(
  files.map((file) => join(projectRoot, file)),
  options,
);
const { checker } = program.getProject();
/** Sets `declarations` of each place to the declarations of the name that stands there. */
function resolveNamesToDeclarations(places) {
  for (const [file, placesInFile] of Map.groupBy(places, (place) => place.file)) {
    const positions = placesInFile.map(({ at }) => at);
    const symbols = checker.getSymbolAtPosition(join(projectRoot, file), positions);
    for (const [n, place] of placesInFile.entries()) place.declarations = symbols[n]?.declarations ?? [];
  }
}
/** Returns the declarations of the member behind a destructured variable, as in `const { name } = object`. */
function getDestructuredMemberDeclarations(variable) {
  const { parent, propertyName, name } = variable.resolve();
  return checker.getTypeAtLocation(parent).getProperty((propertyName ?? name).text)?.declarations ?? [];
}
const getDeclarationId = ({ path, index }) => `${path} ${index}`;
resolveNamesToDeclarations(members);
/** Members by declaration id. One id can have several members: a function's overloads, or a getter and its setter. */
const membersByDeclarationId = Map.groupBy(
  members.flatMap((member) => member.declarations.map((one) => ({ id: getDeclarationId(one), member }))),
  ({ id }) => id,
);

function markReferencedMembers({ name, declarations, isMember }) {
  const destructured = declarations.filter(({ kind }) => kind === Kind.BindingElement);
  for (const declaration of destructured.length > 0
    ? destructured.flatMap(getDestructuredMemberDeclarations)
    : declarations) {
    const all = membersByDeclarationId.get(getDeclarationId(declaration)) ?? [];
    for (const { member } of all) member.isUsed = true;
    const declaredMember = all[0]?.member;
    // Whether the member is declared in a place that this script doesn't record, such as a type literal. Any object's
    // member with this name may then be meant.
    const isUnrecorded =
      !declaredMember && (isMember || destructured.length > 0) && !declaration.path.includes("/node_modules/");
    for (const member of membersByName.get(name)) {
      const { kind, isDerived, required } = member.owner;
      // Whether the member's class or object may be used through the interface that declares the used member.
      const mayImplementInterface =
        declaredMember?.owner.kind === "interface" && (isDerived || declaredMember.owner.required.isSubsetOf(required));
      if (kind !== "interface" && !/^[_#]/.test(name) && (isUnrecorded || mayImplementInterface)) member.isUsed = true;
    }
  }
}
// Looks up a few uses of each name at first and more each time, because most members soon turn out to be used.
for (let count = 2, next = []; ; count *= 4) {
  const open = [...usesByName].filter(([name]) => membersByName.get(name).some(({ isUsed }) => !isUsed));
  next = open.flatMap(([, all]) => all.splice(0, count));
  if (next.length === 0) break;
  resolveNamesToDeclarations(next);
  for (const place of next)
    if (membersByName.get(place.name).some(({ isUsed }) => !isUsed)) markReferencedMembers(place);
}
typeScriptApi.close();
unusedNames.push(...members.filter(({ isUsed }) => !isUsed));

const isKept = ({ file, name }) => keptNames[file]?.split(" ").includes(name);
const unusedNameReportLines = new Set(
  unusedNames.filter((one) => !isKept(one)).map(({ file, name }) => `${file}: ${name}`),
);
for (const line of unusedNameReportLines) process.stderr.write(`${line} is unused, or only used by tests: delete it\n`);
process.exitCode = unusedNameReportLines.size > 0 ? 1 : 0;
