import type { PageScript } from "../../platform/web_views.ts";

const fullForm = /^(https?|http\*|file|\*):\/\/([^/]*)\/(.*)$/;
const hostOnly = /^(https?|http\*|file|\*):\/\/([^/]*)$/;

const escaped = (text: string) => text.replace(/[.*+?^${}()|[\]\\/-]/g, "\\$&");
const withStars = (text: string, star: string) => text.split("*").map(escaped).join(star);

/** Converts an "@match" pattern of a script header to a regular expression. Scheme and path may be missing. */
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
  // "*.zendra.com" also matches "zendra.com".
  const hostText = host.startsWith("*.") ? `(?:[^/]+\\.)?${escaped(host.slice(2))}` : withStars(host, "[^/]*");
  // Ignores the part after "#", which belongs to the same web page.
  return new RegExp(`^${schemeText}:\\/\\/${hostText}\\/${withStars(path, ".*")}(?:#.*)?$`);
}

/**
 * Regular expressions by pattern, cached because every loaded web page is checked against all patterns. Null if the
 * pattern is invalid.
 */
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

/** Adds "/" to a URL that has only a host, because the patterns expect a path. */
function withPath(url: string): string {
  return /^[a-z][a-z0-9+.-]*:\/\/[^/?#]+$/i.test(url) ? `${url}/` : url;
}

export function matchPattern(pattern: string, url: string): boolean {
  if (pattern === "*") return true;
  const expression = expressionOf(pattern);
  return expression ? expression.test(withPath(url)) : withPath(url).includes(withoutStars(pattern));
}

/**
 * Converts a pattern of "@include" or "@exclude": a regular expression between slashes, or a URL in which "*" matches
 * any text.
 */
function addressOf(pattern: string): RegExp {
  const written = /^\/(.+)\/$/.exec(pattern)?.[1];
  if (written !== undefined) {
    try {
      return new RegExp(written, "i");
    } catch {
      // An invalid regular expression is treated as a URL.
    }
  }
  return new RegExp(`^${withStars(pattern, ".*")}(?:#.*)?$`, "i");
}

/**
 * Returns the expressions for "@exclude" patterns. Each pattern is also tried in the syntax of "@match", because script
 * authors mix the two.
 */
const exclusionsOf = (patterns: readonly string[]): RegExp[] =>
  patterns.flatMap((pattern) => [addressOf(pattern), expressionOf(pattern) ?? []].flat());

/** Matches patterns that contain a host and a path. */
const hostAndPath = /^(?:[^/]*:\/\/)?[^/]+\/(?!\/)/;

/**
 * Returns the expressions for "@include" patterns. A pattern with a host matches only that host, because a foreign URL
 * could contain the host's name elsewhere.
 */
const inclusionsOf = (patterns: readonly string[]): RegExp[] =>
  patterns.flatMap((pattern) => {
    const expression = hostAndPath.test(pattern) ? expressionOf(pattern) : null;
    // Ignores case, because URLs have their host in lower case.
    return expression ? [new RegExp(expression, "i")] : exclusionsOf([pattern]);
  });

const isAmong = (expressions: readonly RegExp[], url: string): boolean =>
  expressions.some((expression) => expression.test(withPath(url)));

/** The URL patterns that decide on which web pages a script runs. */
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

/** Returns a JavaScript condition that is true on web pages where the script should run. */
export function runsHere({ matches = ["*"], includes = [], excludes = [] }: Reach): string {
  const belongs = `${matchesAsSource(matches)} || ${asSource(inclusionsOf(includes))}`;
  return `(${belongs}) && !(${asSource(exclusionsOf(excludes))})`;
}
