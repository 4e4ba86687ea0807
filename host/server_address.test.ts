/*
 * Checks how listen options, given now or stored in a folder by an earlier start, become a listen
 * address, host names, links and a certificate. Each test has its own temporary folder and builds
 * ServerAddressAndCertificate directly, so ports are only numbers in URLs. The constructor settles
 * the options, but addresses, links and reachability count only after
 * updateHostNamesAndCertificate has been awaited.
 */
import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test } from "vitest";
import { createCertificateAndMissingAuthority } from "./certificate.ts";
import { type ListenOptions, storeListenOptions } from "./listen_options.ts";
import { ServerAddressAndCertificate } from "./server_address.ts";

/** Creates a certificate for these names and writes it to files, as a user would provide it. */
async function writeCertificateFiles(folder: string, names: string[]) {
  const { hostCertificate: pair } = await createCertificateAndMissingAuthority({
    computerName: "",
    newAuthorityPermittedNames: ["localhost"],
    hostNamesAndAddresses: names,
    authority: undefined,
  });
  // The names are fixed, so a second call for the same folder overwrites the first pair. The
  // renewal test relies on this.
  const files = { cert: join(folder, "cert.pem"), key: join(folder, "key.pem") };
  writeFileSync(files.cert, pair.cert);
  writeFileSync(files.key, pair.key);
  return { files, pair };
}

/**
 * Must be called while a test runs, as onTestFinished ties the removal to the current test.
 */
function makeFolder() {
  const folder = mkdtempSync(join(tmpdir(), "kuvo-place-"));
  onTestFinished(() => rmSync(folder, { recursive: true }));
  return folder;
}

// Links start from the listen address 127.0.0.1. The first certificate has only DNS names, so
// checkIP fails and the link takes the first name that isn't local, skipping localhost. The second
// certificate names the address, so the link keeps it.
test.each([
  [["localhost", "kuvo.example.test"], "https://kuvo.example.test:8377"],
  [["127.0.0.1", "kuvo.example.test"], "https://127.0.0.1:8377"],
])("links to a name from the user's certificate for %j: %s", async (names, url) => {
  const folder = makeFolder();
  const { files } = await writeCertificateFiles(folder, names);
  const serverAddress = new ServerAddressAndCertificate({ listen: "127.0.0.1", ...files }, folder);
  await serverAddress.updateHostNamesAndCertificate();
  expect(serverAddress.getSharedBaseUrl(8377)).toBe(url);
  // All names in the certificate are accepted as host names.
  expect(serverAddress.hostNames).toEqual(expect.arrayContaining(names));
});

// The missing files don't make the constructor throw, as their paths come from the folder and not
// from its arguments. The update then records the read error, which contains the path.
test.each([
  [{ listen: "127.0.0.1" }, undefined],
  [{ listen: "198.51.100.1" }, expect.stringContaining("This computer isn't at 198.51.100.1 now.")],
  [{ listen: "127.0.0.1", cert: "/nowhere.pem", key: "/nowhere.pem" }, expect.stringContaining("/nowhere.pem")],
])("starts without the options of an earlier start, %j, and reports what they lack now", async (options, reason) => {
  const folder = makeFolder();
  await storeListenOptions(options, folder);
  const serverAddress = new ServerAddressAndCertificate({}, folder);
  await serverAddress.updateHostNamesAndCertificate();
  expect(serverAddress).toMatchObject({
    acceptsOtherDevices: true,
    isReachableByOtherDevices: reason === undefined,
    unreachableReason: reason,
    listenAddress: "127.0.0.1",
  });
  await storeListenOptions(new ServerAddressAndCertificate({ listen: "off" }, folder).listenOptions, folder);
  expect(new ServerAddressAndCertificate({}, folder).acceptsOtherDevices).toBe(false);
});

test("tells which phones need another address or port", async () => {
  const folder = makeFolder();
  // The long form of ::1 shows that origins are compared after URL has shortened the address.
  const serverAddress = new ServerAddressAndCertificate({ listen: "0:0:0:0:0:0:0:1", port: 9000 }, folder);
  await serverAddress.updateHostNamesAndCertificate();
  // In order: the current origin, another port, another address, and plain http, which never
  // counts as a former origin.
  expect(
    ["https://[::1]:9000", "https://[::1]:8377", "https://192.168.1.5:9000", "http://localhost:8377"].map((origin) =>
      serverAddress.isFormerOrigin(origin, 9000),
    ),
  ).toEqual([false, true, true, false]);
});

test("keeps each option of an earlier start until another value is given or --listen is off", async () => {
  const folder = makeFolder();
  const { files } = await writeCertificateFiles(folder, ["localhost"]);
  const options = { listen: "0.0.0.0", port: 9000, ...files };
  await storeListenOptions(options, folder);
  // Needs no update, as the constructor already merges given and stored options.
  const getOptionsOfStart = (given: ListenOptions) => new ServerAddressAndCertificate(given, folder).listenOptions;
  expect(getOptionsOfStart({ listen: "0.0.0.0" })).toEqual(options);
  expect(getOptionsOfStart({ port: 8377 })).toEqual({ ...options, port: 8377 });
  expect(getOptionsOfStart({ listen: "off" })).toEqual({});
});

test("uses a renewed certificate once both of its files are written", async () => {
  const folder = makeFolder();
  const { files, pair: oldCertificate } = await writeCertificateFiles(folder, ["localhost"]);
  const serverAddress = new ServerAddressAndCertificate({ listen: "127.0.0.1", ...files }, folder);
  const { pair: renewedCertificate } = await writeCertificateFiles(folder, ["localhost"]);
  // The new certificate beside the old key is like a half-written renewal. They don't match, so
  // createSecureContext throws and the former pair stays in use.
  writeFileSync(files.key, oldCertificate.key);
  await serverAddress.updateHostNamesAndCertificate();
  expect(serverAddress.getCertificate("127.0.0.1")).toEqual(oldCertificate);
  writeFileSync(files.key, renewedCertificate.key);
  await serverAddress.updateHostNamesAndCertificate();
  expect(serverAddress.getCertificate("127.0.0.1")).toEqual(renewedCertificate);
});
