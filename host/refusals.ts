import type { HostServices } from "../src/platform/platform.ts";
import { type SentError, toSent } from "../src/platform/wire.ts";
import { isMap } from "../src/utils/is_map.ts";
import { withoutSecrets } from "../src/utils/log.ts";

// An outside service may repeat in its refusal what it was sent, and the host sends secrets that no page knows.

/** They pass answers on as they come: a refusal among them is no error here. */
const passOn: readonly string[] = ["awards", "cloud", "gameLogin"] satisfies (keyof HostServices)[];

/** The error as the page hears of it. */
export function errorForPage(error: unknown): SentError {
  const [kind, message, code] = toSent(error);
  return [kind, withoutSecrets(message), typeof code === "string" ? withoutSecrets(code) : code];
}

const isRefusal = (answer: unknown) =>
  isMap(answer) && (answer.success === false || Boolean(answer.error) || "refusal" in answer);

const clean = (json: string): unknown =>
  JSON.parse(json, (_, value) => (typeof value === "string" ? withoutSecrets(value) : value));

/** The answer as the page gets it: whole, as it may rightly hold a key of the player's, unless it refuses. */
export function answerForPage(service: string, answer: unknown): unknown {
  if (!passOn.includes(service)) return answer;
  if (typeof answer !== "string") return isRefusal(answer) ? clean(JSON.stringify(answer)) : answer;
  try {
    return isRefusal(JSON.parse(answer)) ? JSON.stringify(clean(answer)) : answer;
  } catch {
    return answer;
  }
}
