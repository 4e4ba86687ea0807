// Reports promises that a `try` block returns without `await`. The block then ends before the promise does: `catch`
// misses its error, and `finally` runs too early. Part of `npm run check`.
import { readFileSync } from "node:fs";
import { join, relative } from "node:path";
import { SyntaxKind as Kind } from "typescript/ast";
import { isFunctionLike } from "typescript/ast/is";
import { API } from "typescript/sync";
import { projectRoot } from "./set_up.mjs";

const typeScriptApi = new API({ cwd: projectRoot });
const { fileNames, options } = typeScriptApi.parseConfigFile(join(projectRoot, "tsconfig.json"));
const program = typeScriptApi.createProgram(fileNames, options);
const { checker } = program.getProject();

const returnedExpressions = [];
/**
 * Collects into `returnedExpressions`. The flag is passed down the tree, so a `catch` or `finally`
 * block counts only if an outer `try` block encloses it.
 */
function findReturnedExpressions(node, isInTryBlock = false) {
  if (node.kind === Kind.ReturnStatement && node.expression && isInTryBlock) returnedExpressions.push(node.expression);
  // A nested function resets the flag, because its `return` doesn't leave the `try` block around
  // it.
  node.forEachChild((child) =>
    findReturnedExpressions(
      child,
      !isFunctionLike(child) && (isInTryBlock || (node.kind === Kind.TryStatement && child === node.tryBlock)),
    ),
  );
}
for (const name of fileNames)
  if (/\btry \{/.test(readFileSync(name, "utf8"))) findReturnedExpressions(program.getSourceFile(name));

/**
 * One promise among the union's types is enough, as in `Promise<void> | undefined`. After `return
 * await`, the type is the awaited one, without `then`.
 */
const isPromise = (type) =>
  type.isUnionType() ? type.getTypes().some(isPromise) : type.getProperty("then") !== undefined;
// Asks for all types in one call; `index` leads from each type back to its expression.
for (const [index, type] of checker.getTypeAtLocation(returnedExpressions).entries()) {
  if (!isPromise(type)) continue;
  const expression = returnedExpressions[index];
  const file = expression.getSourceFile();
  const line = file.text.slice(0, expression.getStart()).split("\n").length;
  process.stderr.write(
    `${relative(projectRoot, file.fileName)}:${line}: write "return await", because the try block otherwise ends before the promise does\n`,
  );
  // Doesn't end the process, so later findings are still printed.
  process.exitCode = 1;
}
typeScriptApi.close();
