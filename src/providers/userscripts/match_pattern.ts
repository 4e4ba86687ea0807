import type { PageScript } from "../../platform/web_views.ts";

const patternWithPathRegex = /^(https?|http\*|file|\*):\/\/([^/]*)\/(.*)$/;
const patternWithoutPathRegex = /^(https?|http\*|file|\*):\/\/([^/]*)$/;

const escapeRegex = (text: string) => text.replace(/[.*+?^${}()|[\]\\/-]/g, "\\$&");
const convertWildcards = (text: string, replacement: string) => text.split("*").map(escapeRegex).join(replacement);

/** Converts an "@match" pattern of a script header to a regular expression. Scheme and path may be missing. */
function matchPatternToRegex(originalPattern: string): RegExp {
  let pattern = patternWithoutPathRegex.test(originalPattern) ? `${originalPattern}/*` : originalPattern;
  let parts = patternWithPathRegex.exec(pattern);
  if (!parts) {
    pattern = `*://${pattern}`;
    parts = patternWithPathRegex.exec(pattern);
  }
  if (!parts) {
    pattern += "/*";
    parts = patternWithPathRegex.exec(pattern);
  }
  if (!parts) throw new Error(`Invalid @match pattern: ${pattern}`);
  const [, scheme, host, path] = parts as unknown as [string, string, string, string];
  const schemeText = scheme.endsWith("*") ? "https?" : escapeRegex(scheme);
  // "*.zendra.com" also matches "zendra.com".
  const hostText = host.startsWith("*.")
    ? `(?:[^/]+\\.)?${escapeRegex(host.slice(2))}`
    : convertWildcards(host, "[^/]*");
  // Ignores the part after "#", which belongs to the same web page.
  return new RegExp(`^${schemeText}:\\/\\/${hostText}\\/${convertWildcards(path, ".*")}(?:#.*)?$`);
}

/**
 * Regular expressions by pattern, cached because every loaded web page is checked against all patterns. Null if the
 * pattern is invalid.
 */
const regexCache = new Map<string, RegExp | null>();

function getMatchRegex(pattern: string): RegExp | null {
  let expression = regexCache.get(pattern);
  if (expression === undefined) {
    try {
      expression = matchPatternToRegex(pattern);
    } catch {
      expression = null;
    }
    regexCache.set(pattern, expression);
  }
  return expression;
}

const removeWildcards = (pattern: string) => pattern.replaceAll("*", "");

/** Adds "/" to a URL that has only a host, because the patterns expect a path. */
function addSlashToPathlessUrl(url: string): string {
  return /^[a-z][a-z0-9+.-]*:\/\/[^/?#]+$/i.test(url) ? `${url}/` : url;
}

/** Returns whether a URL matches a pattern of "@match". An invalid pattern matches all URLs that contain its text. */
export function matchesPattern(pattern: string, url: string): boolean {
  if (pattern === "*") return true;
  const expression = getMatchRegex(pattern);
  return expression
    ? expression.test(addSlashToPathlessUrl(url))
    : addSlashToPathlessUrl(url).includes(removeWildcards(pattern));
}

/**
 * Converts a pattern of "@include" or "@exclude": a regular expression between slashes, or a URL in which "*" matches
 * any text.
 */
function includeOrExcludeToRegex(pattern: string): RegExp {
  const regexSource = /^\/(.+)\/$/.exec(pattern)?.[1];
  if (regexSource !== undefined) {
    try {
      return new RegExp(regexSource, "i");
    } catch {
      // Continues below, which treats an invalid regular expression as a URL.
    }
  }
  return new RegExp(`^${convertWildcards(pattern, ".*")}(?:#.*)?$`, "i");
}

/**
 * Returns the expressions for "@exclude" patterns. Each pattern is also tried in the syntax of "@match", because script
 * authors mix the two.
 */
const getExcludeRegexes = (patterns: readonly string[]): RegExp[] =>
  patterns.flatMap((pattern) => [includeOrExcludeToRegex(pattern), getMatchRegex(pattern) ?? []].flat());

/** Matches URL patterns that contain a host and a path, e.g. "*.zendra.com/gym.php*". */
const hostAndPathPresenceRegex = /^(?:[^/]*:\/\/)?[^/]+\/(?!\/)/;

/**
 * Returns the expressions for "@include" patterns. A pattern with a host matches only that host, because a foreign URL
 * could contain the host's name elsewhere.
 */
const getIncludeRegexes = (patterns: readonly string[]): RegExp[] =>
  patterns.flatMap((pattern) => {
    const expression = hostAndPathPresenceRegex.test(pattern) ? getMatchRegex(pattern) : null;
    // Ignores case, because URLs have their host in lower case.
    return expression ? [new RegExp(expression, "i")] : getExcludeRegexes([pattern]);
  });

const matchesAnyRegex = (expressions: readonly RegExp[], url: string): boolean =>
  expressions.some((expression) => expression.test(addSlashToPathlessUrl(url)));

/** The URL patterns that decide on which web pages a script runs. */
type UrlPatterns = Pick<PageScript, "matches" | "includes" | "excludes">;

export function shouldRunOnUrl({ matches = ["*"], includes = [], excludes = [] }: UrlPatterns, url: string): boolean {
  const isIncluded =
    matches.some((pattern) => matchesPattern(pattern, url)) || matchesAnyRegex(getIncludeRegexes(includes), url);
  return isIncluded && !matchesAnyRegex(getExcludeRegexes(excludes), url);
}

const createRegexConditionCode = (expressions: readonly RegExp[]): string =>
  expressions.map((expression) => `${expression}.test(location.href)`).join(" || ") || "false";

function createMatchConditionCode(patterns: readonly string[]): string {
  if (patterns.includes("*")) return "true";
  const tests = patterns.map((pattern) => {
    const expression = getMatchRegex(pattern);
    return expression
      ? `${expression}.test(location.href)`
      : `location.href.includes(${JSON.stringify(removeWildcards(pattern))})`;
  });
  return tests.join(" || ") || "false";
}

/** Returns a JavaScript condition that is true on web pages where the script should run. */
export function createUrlConditionCode({ matches = ["*"], includes = [], excludes = [] }: UrlPatterns): string {
  const runCondition = `${createMatchConditionCode(matches)} || ${createRegexConditionCode(getIncludeRegexes(includes))}`;
  return `(${runCondition}) && !(${createRegexConditionCode(getExcludeRegexes(excludes))})`;
}
