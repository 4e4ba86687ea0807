// Checks the rules for imports that docs/architecture.md describes. Part of `npm run check`.
import { readdirSync, readFileSync } from "node:fs";
import { dirname, join, relative } from "node:path";
import { projectRoot } from "./set_up.mjs";

/** The layers from bottom to top. Each may import from itself and from the layers before it. */
const layers = [
  "utils",
  "platform",
  "models",
  "config",
  "services",
  "zendra-kuvo-native",
  "providers",
  "widgets",
  "pages",
].map((name) => `src/${name}/`);
/** Folders whose files may import each other's types in a circle, and why. */
const typeCycleReasonsByFolder = {
  "sandbox/": "each subject changes the world, whose type consists of the subjects' data",
};
/** The user interface and its libraries, which only run in the client. */
const clientOnlyPattern = /^(react|react-dom|mobx|mobx-react-lite|@mui\/.*|@emotion\/.*|src\/(widgets|pages)\/.*)$/;
/** Code that the host uses too, so that it must load in Node.js. */
const mustLoadInNodePattern = /^(host|sandbox|src\/(utils|platform|models|config|services|providers\/api))\//;
/** Whether a file is exempt from the rules: tests, and scripts that run in the game's web pages. */
const isExemptFile = (file) => /\.test\.tsx?$|(^|\/)testing\.ts$|^host\/web_view\/in_page\/|\.user\.js$/.test(file);

const files = ["src", "host", "sandbox"].flatMap((folder) =>
  readdirSync(join(projectRoot, folder), { recursive: true })
    .map((name) => join(folder, name).replaceAll("\\", "/"))
    .filter((name) => /\.tsx?$/.test(name) && !isExemptFile(name)),
);

/** Returns a file's imports: other files by their path from the root, packages by their name. */
function getImports(file) {
  const text = readFileSync(join(projectRoot, file), "utf8").replace(/\/\*[\s\S]*?\*\/|^\s*\/\/.*$/gm, "");
  const matches = text.matchAll(
    /^(?:import|export)\b(\s+type\b)?[^"'`;]*?["']([^"']+)["'];|\bimport\(\s*["']([^"']+)["']/gm,
  );
  return Array.from(matches, ([, type, fixed, lazy]) => {
    const name = fixed ?? lazy;
    const to = name.startsWith(".")
      ? relative(projectRoot, join(projectRoot, dirname(file), name)).replaceAll("\\", "/")
      : name;
    return { to, isType: type !== undefined, isLazy: lazy !== undefined };
  });
}

const importsByFile = new Map(files.map((file) => [file, getImports(file)]));
const importErrors = [];

for (const folder of new Set(files.flatMap((file) => /^src\/[^/]+\//.exec(file) ?? []))) {
  if (!layers.includes(folder))
    importErrors.push(`${folder} has no layer: give it one in scripts/imports.mjs and docs/architecture.md`);
}

for (const [file, fileImports] of importsByFile) {
  const layerIndex = layers.findIndex((folder) => file.startsWith(folder));
  const feature = /^src\/pages\/[^/]+\//.exec(file)?.[0];
  for (const { to, isType, isLazy } of fileImports) {
    const addFault = (why) => importErrors.push(`${file} imports ${to}: ${why}`);
    const importedLayerIndex = layers.findIndex((folder) => to.startsWith(folder));
    if (layerIndex >= 0 && importedLayerIndex > layerIndex && !isLazy)
      addFault("a layer must not import from a higher one");
    if (file.startsWith("src/") && /^(host|sandbox)\//.test(to))
      addFault("client code must not import from the host or the local game");
    if (mustLoadInNodePattern.test(file) && clientOnlyPattern.test(to) && !isType && !isLazy)
      addFault("this file also runs in the host");
    const importedFeature = /^src\/pages\/[^/]+\//.exec(to)?.[0];
    if (feature && importedFeature && feature !== importedFeature && !isLazy)
      addFault("features must not import each other; move shared code to a lower layer");
  }
}

const nodeByFile = new Map();
const fileStack = [];
/**
 * Reports circular imports among this file and everything that it imports, also those of types (Tarjan's algorithm). No
 * file of a circle can be understood without the others.
 */
function reportImportCycles(file) {
  const node = { index: nodeByFile.size, low: nodeByFile.size, isOpen: true };
  nodeByFile.set(file, node);
  fileStack.push(file);
  const isCycleAllowed = Object.keys(typeCycleReasonsByFolder).some((folder) => file.startsWith(folder));
  for (const { to, isType, isLazy } of importsByFile.get(file)) {
    if (isLazy || !importsByFile.has(to) || (isType && isCycleAllowed)) continue;
    const next = nodeByFile.get(to) ?? reportImportCycles(to);
    if (next.isOpen) node.low = Math.min(node.low, next.low);
  }
  if (node.low === node.index) {
    const circle = fileStack.splice(fileStack.indexOf(file));
    for (const one of circle) nodeByFile.get(one).isOpen = false;
    if (circle.length > 1) importErrors.push(`These files import each other in a circle: ${circle.join(", ")}`);
  }
  return node;
}
for (const file of files) if (!nodeByFile.has(file)) reportImportCycles(file);

for (const fault of importErrors) process.stderr.write(`${fault}\n`);
process.exitCode = importErrors.length > 0 ? 1 : 0;
