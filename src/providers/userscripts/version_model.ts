/** The regular expression for a script's version, e.g. "1.2.3-beta": numbers, then an optional pre-release label. */
export const ScriptHeaderModel: Readonly<Record<"VERSION", RegExp>> = { VERSION: /^(\d+(?:\.\d+)*)(?:-([\S]+))?$/ };

/** A script's version of exactly three numbers, optionally with a pre-release label, e.g. "1.2.3-beta". */
export class VersionModel {
  readonly major: number;
  readonly minor: number;
  readonly patch: number;
  readonly preRelease: string | null;

  constructor(major: number, minor: number, patch: number, preRelease: string | null = null) {
    this.major = major;
    this.minor = minor;
    this.patch = patch;
    this.preRelease = preRelease;
  }

  static parse(text: string): VersionModel {
    const match = ScriptHeaderModel.VERSION.exec(text);
    if (!match) throw new Error(`Could not parse version number from ${text}`);
    const [major, minor, patch, ...more] = match[1]!.split(".").map(Number);
    if (patch === undefined || more.length > 0) throw new Error(`Invalid version number: ${text}`);
    return new VersionModel(major!, minor!, patch, match[2] ?? null);
  }

  /** Returns a negative number if this version is older than the other, 0 if both are equal, else a positive one. */
  compareTo(other: VersionModel): number {
    const difference = this.major - other.major || this.minor - other.minor || this.patch - other.patch;
    if (difference !== 0) return difference;
    if (this.preRelease === null || other.preRelease === null) {
      return Number(this.preRelease === null) - Number(other.preRelease === null);
    }
    return comparePreReleaseParts(this.preRelease.split("."), other.preRelease.split("."));
  }
}

function comparePreReleaseParts(parts: string[], otherParts: string[]): number {
  for (const [n, part] of parts.entries()) {
    const otherPart = otherParts[n];
    if (otherPart === undefined) break;
    if (part === otherPart) continue;
    if (isNumber(part) && isNumber(otherPart)) return Number(part) - Number(otherPart);
    return part < otherPart ? -1 : 1;
  }
  return parts.length - otherParts.length;
}

const isNumber = (text: string) => /^\d+$/.test(text);

const tryParseVersion = (text: string) => {
  try {
    return VersionModel.parse(text);
  } catch {
    return undefined;
  }
};

/**
 * Returns whether the remote version is newer. Supports any number of parts. If a text is no valid version, any
 * difference counts as newer.
 */
export function isNewerVersion(remote: string, local: string): boolean {
  const [newer, older] = [tryParseVersion(remote), tryParseVersion(local)];
  if (newer && older) return newer.compareTo(older) > 0;
  const dottedVersionRegex = /^(?:\d+\.)+\d+$/;
  if (!dottedVersionRegex.test(remote) || !dottedVersionRegex.test(local)) return remote !== local;
  const [localParts, remoteParts] = [local.split(".").map(Number), remote.split(".").map(Number)];
  for (const [n, part] of remoteParts.entries()) {
    if (n >= localParts.length) return true;
    if (part !== localParts[n]) return part > localParts[n]!;
  }
  return false;
}
