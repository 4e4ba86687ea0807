import type { PageScript } from "../../platform/web_views.ts";

const fullForm = /^(https?|http\*|file|\*):\/\/([^/]*)\/(.*)$/;
const hostOnly = /^(https?|http\*|file|\*):\/\/([^/]*)$/;

const escaped = (text: string) => text.replace(/[.*+?^${}()|[\]\\/-]/g, "\\$&");
const withStars = (text: string, star: string) => text.split("*").map(escaped).join(star);

/** The expression for a header's "@match" pattern. Scheme and path may be missing. */
function patternToRegex(given: string): RegExp {
  let pattern = hostOnly.test(given) ? `${given}/*` : given;
  let parts = fullForm.exec(pattern);
  if (!parts) {
    pattern = `*://${pattern}`;
    parts = fullForm.exec(pattern);
  }
  if (!parts) {
    pattern += "/*";
    parts = fullForm.exec(pattern);
  }
  if (!parts) throw new Error(`Invalid @match pattern: ${pattern}`);
  const [, scheme, host, path] = parts as unknown as [string, string, string, string];
  const schemeText = scheme.endsWith("*") ? "https?" : escaped(scheme);
  // "*.zendra.com" is the bare domain too.
  const hostText = host.startsWith("*.") ? `(?:[^/]+\\.)?${escaped(host.slice(2))}` : withStars(host, "[^/]*");
  // Behind "#" stands a place in the page: it is the same page.
  return new RegExp(`^${schemeText}:\\/\\/${hostText}\\/${withStars(path, ".*")}(?:#.*)?$`);
}

/** Every page asks for every pattern of every script, so each is built once. Null: it can't be. */
const built = new Map<string, RegExp | null>();

function expressionOf(pattern: string): RegExp | null {
  let expression = built.get(pattern);
  if (expression === undefined) {
    try {
      expression = patternToRegex(pattern);
    } catch {
      expression = null;
    }
    built.set(pattern, expression);
  }
  return expression;
}

const withoutStars = (pattern: string) => pattern.replaceAll("*", "");

/** Without "/" in it a bare host would match no pattern. */
function withPath(url: string): string {
  return /^[a-z][a-z0-9+.-]*:\/\/[^/?#]+$/i.test(url) ? `${url}/` : url;
}

export function matchPattern(pattern: string, url: string): boolean {
  if (pattern === "*") return true;
  const expression = expressionOf(pattern);
  return expression ? expression.test(withPath(url)) : withPath(url).includes(withoutStars(pattern));
}

/** Of "@include" and "@exclude": an expression between slashes, or an address in which "*" stands for anything. */
function addressOf(pattern: string): RegExp {
  const written = /^\/(.+)\/$/.exec(pattern)?.[1];
  if (written !== undefined) {
    try {
      return new RegExp(written, "i");
    } catch {
      // Then it is taken for an address.
    }
  }
  return new RegExp(`^${withStars(pattern, ".*")}(?:#.*)?$`, "i");
}

/** Scripts also write there what "@match" would take. */
const exclusionsOf = (patterns: readonly string[]): RegExp[] =>
  patterns.flatMap((pattern) => [addressOf(pattern), expressionOf(pattern) ?? []].flat());

/** Not the two slashes behind a scheme. */
const hostAndPath = /^(?:[^/]*:\/\/)?[^/]+\/(?!\/)/;

/** A stranger's address may mention any host: a script that names one gets only pages from there. */
const inclusionsOf = (patterns: readonly string[]): RegExp[] =>
  patterns.flatMap((pattern) => {
    const expression = hostAndPath.test(pattern) ? expressionOf(pattern) : null;
    // Small and capital letters are alike here, and a page's address has its host in small ones.
    return expression ? [new RegExp(expression, "i")] : exclusionsOf([pattern]);
  });

const isAmong = (expressions: readonly RegExp[], url: string): boolean =>
  expressions.some((expression) => expression.test(withPath(url)));

/** What a script says of the addresses where it belongs. */
type Reach = Pick<PageScript, "matches" | "includes" | "excludes">;

export function runsAt({ matches = ["*"], includes = [], excludes = [] }: Reach, url: string): boolean {
  const belongs = matches.some((pattern) => matchPattern(pattern, url)) || isAmong(inclusionsOf(includes), url);
  return belongs && !isAmong(exclusionsOf(excludes), url);
}

const asSource = (expressions: readonly RegExp[]): string =>
  expressions.map((expression) => `${expression}.test(location.href)`).join(" || ") || "false";

function matchesAsSource(patterns: readonly string[]): string {
  if (patterns.includes("*")) return "true";
  const tests = patterns.map((pattern) => {
    const expression = expressionOf(pattern);
    return expression
      ? `${expression}.test(location.href)`
      : `location.href.includes(${JSON.stringify(withoutStars(pattern))})`;
  });
  return tests.join(" || ") || "false";
}

/** JavaScript that tells a page whether the script belongs at its own address. */
export function runsHere({ matches = ["*"], includes = [], excludes = [] }: Reach): string {
  const belongs = `${matchesAsSource(matches)} || ${asSource(inclusionsOf(includes))}`;
  return `(${belongs}) && !(${asSource(exclusionsOf(excludes))})`;
}
