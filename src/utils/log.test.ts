import { expect, test } from "vitest";
import { keepOutOfLogs, withoutSecrets } from "./log.ts";

const base64 = (text: string) => Buffer.from(text).toString("base64");

test("a secret stays away in whatever form it is repeated", () => {
  const secret = "pässword?>~1";
  keepOutOfLogs(secret);
  keepOutOfLogs("pässwo");
  const forms = [secret, base64(secret), Buffer.from(secret).toString("base64url"), base64(`${secret} and more`)];
  for (const form of forms.flatMap((text) => [text, encodeURIComponent(text)])) {
    expect(withoutSecrets(`Not "${form}"!`)).toMatch(/^Not "\*\*\*[\w%=]*"!$/);
  }
});

test("a password that is a word takes no word out of a sentence, only its encoded form", () => {
  for (const word of ["password", "Email", "2026", "GAME"]) keepOutOfLogs(word);
  const refusal = "Email or password incorrect on 2026-01-02 at the GAME. Basic information";
  expect(withoutSecrets(refusal)).toBe(refusal);
  expect(withoutSecrets(`Sent ${base64("password")}, Basic dXNlcjpwYXNz`)).toBe("Sent ***, Basic ***");
});
