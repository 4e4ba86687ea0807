/*
 * Generates a certificate for each list of names, stores it as the player's own in a temporary
 * folder, and checks which host the links use.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { makeCertificates } from "./certificate.ts";
import type { Options } from "./options.ts";
import { Place } from "./place.ts";

// Links prefer the listening address, 127.0.0.1. The first certificate lacks it, so its first name
// other than localhost is used. A wildcard yields no usable name, so the address stays.
test.each([
  [["localhost", "kuvo.example.test"], "https://kuvo.example.test:8377"],
  [["127.0.0.1", "kuvo.example.test"], "https://127.0.0.1:8377"],
  [["*.example.test"], "https://127.0.0.1:8377"],
])("with the player's own certificate for %j the app is at %s", async (names, url) => {
  const folder = mkdtempSync(join(tmpdir(), "kuvo-place-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  const { pair } = await makeCertificates({ computer: "", permitted: ["localhost"], names, authority: undefined });
  const [cert, key] = [join(folder, "cert.pem"), join(folder, "key.pem")];
  writeFileSync(cert, pair.cert);
  writeFileSync(key, pair.key);
  const place = new Place({ listen: "127.0.0.1", cert, key } as Options, folder);
  // Needed before the checks: it sets the names, and `secure`, which turns links into https.
  await place.look();
  expect(place.urlWith(8377)).toBe(url);
  // Under any other name nobody gets in.
  expect(place.names).toEqual(expect.arrayContaining(names.filter((name) => !name.includes("*"))));
});
