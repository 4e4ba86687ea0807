/**
 * Makes certificates. It is a program of its own, run when one is needed: its library would keep 24 MB of the host's
 * memory. What is wanted comes in as JSON, what was made goes out as JSON.
 */
import "reflect-metadata";
import { isIP } from "node:net";
import { json } from "node:stream/consumers";
import { AsnConvert } from "@peculiar/asn1-schema";
import {
  GeneralName,
  GeneralSubtree,
  GeneralSubtrees,
  id_ce_nameConstraints,
  NameConstraints,
} from "@peculiar/asn1-x509";
import {
  AuthorityKeyIdentifierExtension,
  BasicConstraintsExtension,
  ExtendedKeyUsage,
  ExtendedKeyUsageExtension,
  Extension,
  type JsonGeneralName,
  KeyUsageFlags,
  KeyUsagesExtension,
  Name,
  PemConverter,
  SubjectAlternativeNameExtension,
  SubjectKeyIdentifierExtension,
  X509Certificate,
  X509CertificateGenerator,
} from "@peculiar/x509";
import type { Authority, Made, Pair, Wanted } from "./certificate.ts";

const dayMs = 86_400_000;
const authorityDays = 3650;
/** iPhones take no server for longer than 825 days, and others may come to want 398. */
const serverDays = 390;

const kind = { name: "ECDSA", namedCurve: "P-256" };
const keyTag = PemConverter.PrivateKeyTag;
const newKeys = () => crypto.subtle.generateKey(kind, true, ["sign", "verify"]);
const keyText = async (key: CryptoKey) => PemConverter.encode(await crypto.subtle.exportKey("pkcs8", key), keyTag);
const certificateText = (certificate: X509Certificate) => `${certificate.toString("pem")}\n`;

/** The name is at most 64 letters long by the standard. */
const named = (text: string) => new Name([{ CN: [text.slice(0, 64)] }]);

interface Signer {
  subjectName: Name;
  publicKey: CryptoKey | X509Certificate["publicKey"];
  privateKey: CryptoKey;
}

const sign = async (by: Signer, subject: Name, publicKey: CryptoKey, days: number, extensions: Extension[]) =>
  X509CertificateGenerator.create({
    subject,
    issuer: by.subjectName,
    publicKey,
    signingKey: by.privateKey,
    // A phone's clock may be behind.
    notBefore: new Date(Date.now() - dayMs),
    notAfter: new Date(Date.now() + days * dayMs),
    extensions: [
      await SubjectKeyIdentifierExtension.create(publicKey),
      await AuthorityKeyIdentifierExtension.create(by.publicKey),
      ...extensions,
    ],
  });

/** On an authority it also keeps whatever that signs from being good for e-mail, programs or people. */
const onlyForServers = new ExtendedKeyUsageExtension([ExtendedKeyUsage.serverAuth]);

/** Nothing signed below is good for other names and addresses than these. */
function onlyFor(permitted: string[]): Extension {
  const bases = permitted.map((one) => new GeneralName(/\/\d+$/.test(one) ? { iPAddress: one } : { dNSName: one }));
  const permittedSubtrees = new GeneralSubtrees(bases.map((base) => new GeneralSubtree({ base })));
  return new Extension(id_ce_nameConstraints, true, AsnConvert.serialize(new NameConstraints({ permittedSubtrees })));
}

/**
 * Some phones overlook the limits written into what they were told to trust, but mind those one step below. So the
 * installed certificate signs once, for the one that signs from then on, and its own key is forgotten: whoever steals
 * the data folder can't pose as any website.
 */
async function newAuthority(computer: string, permitted: string[]): Promise<Authority> {
  const mayHave = (length?: number) => [
    new BasicConstraintsExtension(true, length, true),
    new KeyUsagesExtension(KeyUsageFlags.keyCertSign, true),
    onlyForServers,
    onlyFor(permitted),
  ];
  const rootKeys = await newKeys();
  const root = { ...rootKeys, subjectName: named(`Zendra Kuvo on ${computer}`) };
  const { publicKey, privateKey } = await newKeys();
  const signer = named(`Zendra Kuvo at home on ${computer}`);
  return {
    root: certificateText(await sign(root, root.subjectName, root.publicKey, authorityDays, mayHave(1))),
    signer: {
      cert: certificateText(await sign(root, signer, publicKey, authorityDays, mayHave(0))),
      key: await keyText(privateKey),
    },
    permitted,
  };
}

async function newPair({ signer }: Authority, names: string[]): Promise<Pair> {
  const { subjectName, publicKey } = new X509Certificate(signer.cert);
  const key = PemConverter.decodeFirst(signer.key);
  const by = { subjectName, publicKey, privateKey: await crypto.subtle.importKey("pkcs8", key, kind, false, ["sign"]) };
  const keys = await newKeys();
  const made = await sign(by, named("Zendra Kuvo"), keys.publicKey, serverDays, [
    new BasicConstraintsExtension(false, undefined, true),
    new KeyUsagesExtension(KeyUsageFlags.digitalSignature, true),
    onlyForServers,
    new SubjectAlternativeNameExtension(
      names.map((value): JsonGeneralName => ({ type: isIP(value) ? "ip" : "dns", value })),
    ),
  ]);
  return { cert: certificateText(made) + signer.cert, key: await keyText(keys.privateKey) };
}

const { computer, permitted, names, authority } = (await json(process.stdin)) as Wanted;
const by = authority ?? (await newAuthority(computer, permitted));
const made: Made = { authority: by, pair: await newPair(by, names) };
process.stdout.write(JSON.stringify(made));
