// Checks functions that run in web pages as text. Nothing that is declared outside such a function exists there. This
// script finds all functions that are converted to text, and reports names in them that web pages don't have. Also
// reports modules whose scripts have the same name. Part of `npm run check`.
import { globSync, readFileSync } from "node:fs";
import { join, relative } from "node:path";
import { SyntaxKind as Kind, NodeFlags } from "typescript/ast";
import { isTypeNode } from "typescript/ast/is";
import { API, SymbolFlags, TypeFlags } from "typescript/sync";
import { projectRoot } from "./set_up.mjs";

const typeScriptApi = new API({ cwd: projectRoot });
const parsedClientConfig = typeScriptApi.parseConfigFile(join(projectRoot, "tsconfig.page.json"));
/** Files that the host sends to web pages as text. Everything that they export runs in web pages. */
const hostPageScriptPaths = globSync("host/**/in_page/*.ts", { cwd: projectRoot })
  .filter((name) => !name.endsWith(".test.ts"))
  .map((name) => join(projectRoot, name));
const program = typeScriptApi.createProgram(
  [...parsedClientConfig.fileNames, ...hostPageScriptPaths],
  parsedClientConfig.options,
);
const { checker, languageService } = program.getProject();

const foundErrors = new Set();
function reportFault(node, text) {
  const file = node.getSourceFile();
  const line = file.text.slice(0, node.getStart()).split("\n").length;
  foundErrors.add(`${relative(projectRoot, file.fileName)}:${line}: ${text}`);
}

/** Calls `visit` for a node and everything in it. If `visit` returns false, the node's content is skipped. */
function visitNodes(node, visit) {
  if (visit(node) !== false) node.forEachChild((child) => visitNodes(child, visit));
}

const isBuiltIn = (declaration) => /\/lib\.[^/]*\.d\.ts$/.test(declaration.path);
function isFunctionType(type) {
  if (type.flags & TypeFlags.Primitive) return false;
  const known = type.getNonNullableType().getApparentType();
  return known.getCallSignatures().length > 0 || known.getSymbol()?.name === "Function";
}

const findUses = (name) =>
  languageService
    .getReferencedSymbolsForNode(name, name.getStart())
    .flatMap(({ references }) => references.map((one) => one.resolve()));

const scriptFunctions = new Set();
const visitedNodes = new Set();

/** Adds the functions to which an expression may refer to `scriptFunctions`. */
function addScriptsFromExpression(node) {
  if (visitedNodes.has(node)) return;
  visitedNodes.add(node);
  switch (node.kind) {
    case Kind.ArrowFunction:
    case Kind.FunctionExpression:
    case Kind.FunctionDeclaration:
      scriptFunctions.add(node);
      break;
    case Kind.ParenthesizedExpression:
    case Kind.AsExpression:
    case Kind.SatisfiesExpression:
    case Kind.NonNullExpression:
      addScriptsFromExpression(node.expression);
      break;
    case Kind.ConditionalExpression:
      addScriptsFromExpression(node.whenTrue);
      addScriptsFromExpression(node.whenFalse);
      break;
    case Kind.Identifier:
      addScriptsFromSymbol(checker.getSymbolAtLocation(node));
      break;
    case Kind.PropertyAccessExpression:
      addScriptsFromSymbol(checker.getSymbolAtLocation(node.name));
      break;
    default:
      // Reports every other expression, except objects with their own `toString`: that method's code is checked
      // instead.
      if (checker.getTypeAtLocation(node).getProperty("toString")?.declarations.every(isBuiltIn) !== false) {
        reportFault(
          node,
          "a function is converted to text here, but this check can't tell which one: refer to it by its name",
        );
      }
  }
}

function addScriptsFromSymbol(found) {
  const symbol = found && found.flags & SymbolFlags.Alias ? checker.getAliasedSymbol(found) : found;
  for (const declaration of symbol?.declarations ?? []) {
    if (!isBuiltIn(declaration)) addScriptsFromDeclaration(declaration.resolve());
  }
}

function addScriptsFromDeclaration(node) {
  if (visitedNodes.has(node)) return;
  switch (node.kind) {
    case Kind.FunctionDeclaration:
      addScriptsFromExpression(node);
      break;
    case Kind.VariableDeclaration:
      if (node.initializer) addScriptsFromExpression(node.initializer);
      break;
    case Kind.BindingElement:
      addScriptsFromSymbol(checker.getTypeAtLocation(node.parent).getProperty((node.propertyName ?? node.name).text));
      break;
    case Kind.Parameter:
      visitedNodes.add(node);
      addScriptsFromArguments(node);
      break;
    case Kind.MethodDeclaration:
      reportFault(node, "the text of a method isn't a valid function: write it as `name: function`");
      break;
    default:
      visitedNodes.add(node);
      for (const use of findUses(node.name)) addScriptsFromProperty(use.parent);
  }
}

function addScriptsFromProperty(node) {
  if (node.kind === Kind.PropertyAssignment) addScriptsFromExpression(node.initializer);
  if (node.kind === Kind.ShorthandPropertyAssignment)
    addScriptsFromSymbol(checker.getShorthandAssignmentValueSymbol(node));
  if (node.kind === Kind.MethodDeclaration) addScriptsFromDeclaration(node);
}

/** Adds the functions that callers pass as this parameter to `scriptFunctions`. */
function addScriptsFromArguments(parameter) {
  const { parent: owner } = parameter;
  const index = owner.parameters.indexOf(parameter);
  const name = owner.name ?? (owner.parent.kind === Kind.VariableDeclaration ? owner.parent.name : undefined);
  for (const use of name ? findUses(name) : [owner]) {
    const { kind, expression: called, arguments: given } = use.parent;
    if (kind !== Kind.CallExpression) continue;
    if (called === use) {
      for (const one of given.slice(index, parameter.dotDotDotToken ? undefined : index + 1)) {
        if (isFunctionType(checker.getTypeAtLocation(one))) addScriptsFromExpression(one);
      }
    } else if (called.kind === Kind.PropertyAccessExpression) {
      // In `list.map(owner)`, the items of the list are passed to the function `owner`, so they are the ones to add.
      addScriptsFromExpression(called.expression);
    }
  }
}

/**
 * Returns whether a file may convert functions to text, to skip most files quickly. Looks for templates in which a
 * value is called, passed or assigned, since other templates are sentences.
 */
const mightFileStringifyFunctions = (file) => /[(,=] ?\$\{|String\(/.test(readFileSync(file, "utf8"));
const expressionsConvertedToText = [];
for (const name of parsedClientConfig.fileNames.filter(mightFileStringifyFunctions)) {
  visitNodes(program.getSourceFile(name), (node) => {
    if (node.kind === Kind.TemplateSpan) expressionsConvertedToText.push(node.expression);
    if (node.kind !== Kind.CallExpression) return;
    const { expression: called, arguments: given } = node;
    if (called.text === "String") expressionsConvertedToText.push(...given);
    if (called.kind === Kind.PropertyAccessExpression && called.name.text === "toString") {
      expressionsConvertedToText.push(called.expression);
    }
  });
}
for (const [index, type] of checker.getTypeAtLocation(expressionsConvertedToText).entries()) {
  if (isFunctionType(type)) addScriptsFromExpression(expressionsConvertedToText[index]);
}
for (const name of hostPageScriptPaths) {
  const exported = checker.getExportsOfModule(checker.getSymbolAtLocation(program.getSourceFile(name)));
  for (const symbol of exported) if (symbol.flags & SymbolFlags.Value) addScriptsFromSymbol(symbol);
}

/** End of the error messages below. */
const lintErrorEnding = "whose text alone runs in web pages";
/** Whether the build replaces this syntax by a call of a helper function, which doesn't exist in web pages. */
const needsBuildHelper = ({ kind, flags }) =>
  (kind === Kind.VariableDeclarationList && (flags & NodeFlags.Using) === NodeFlags.Using) ||
  [Kind.JsxElement, Kind.JsxSelfClosingElement, Kind.JsxFragment].includes(kind);

/** Returns the names that a function uses, except those of types, properties and its own declarations. */
function getUsedNamesAndReportBuildHelpers(script) {
  const names = [];
  visitNodes(script, (node) => {
    if (isTypeNode(node)) return false;
    if (needsBuildHelper(node))
      reportFault(node, `the build puts a helper for this outside the function, ${lintErrorEnding}`);
    if (node.kind !== Kind.Identifier) return;
    const { parent } = node;
    const isUse =
      parent.kind === Kind.ShorthandPropertyAssignment || (parent.name !== node && parent.propertyName !== node);
    if (isUse) names.push(node);
  });
  return names;
}

for (const script of scriptFunctions) {
  const file = script.getSourceFile();
  const names = getUsedNamesAndReportBuildHelpers(script);
  const symbols = checker.getSymbolAtLocation(names);
  for (const [index, name] of names.entries()) {
    const isShort = name.parent.kind === Kind.ShorthandPropertyAssignment;
    const symbol = isShort ? checker.getShorthandAssignmentValueSymbol(name.parent) : symbols[index];
    const isThere = (declaration) => {
      if (isBuiltIn(declaration)) return true;
      const node = declaration.resolve();
      return node.getSourceFile() === file && node.pos >= script.pos && node.end <= script.end;
    };
    // Accepts names of the language itself, such as `undefined`, whose symbol has no declaration.
    if (!symbol || (symbol.declarations.length > 0 && !symbol.declarations.some(isThere))) {
      reportFault(
        name,
        `"${name.text}" stands outside the function, ${lintErrorEnding}: move it inside, or hand it over as an argument`,
      );
    }
  }
}

/** Files by the names of their modules' scripts. A script stops the running one with its name. */
const fileByScriptName = new Map();
for (const path of parsedClientConfig.fileNames) {
  const file = relative(projectRoot, path);
  for (const [, name] of readFileSync(path, "utf8").matchAll(/\buniqueScriptName: "(\w+)"/g)) {
    const otherFile = fileByScriptName.get(name);
    if (otherFile) foundErrors.add(`${file}: the uniqueScriptName "${name}" is also used in ${otherFile}`);
    fileByScriptName.set(name, file);
  }
}

for (const text of foundErrors) process.stderr.write(`${text}\n`);
process.exitCode = foundErrors.size > 0 ? 1 : 0;
typeScriptApi.close();
