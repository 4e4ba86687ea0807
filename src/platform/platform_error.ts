export type PlatformErrorKind =
  | "timeout"
  | "network" // no connection, or it broke
  | "certificate"
  | "cancelled"
  | "notConfigured" // the service is off in the configuration
  | "unsupported" // this device or browser can't
  | "refused" // not allowed: a scheme, a path, a permission
  | "missing" // no such file, document or view
  | "disposed" // the web view is gone
  | "gone" // the host stopped while the call was under way
  | "other";

/**
 * An error of the platform interface. Its kind is kept on the way between host and client. Its message never contains a
 * URL.
 */
export class PlatformError extends Error {
  override readonly name = "PlatformError";
  readonly kind: PlatformErrorKind;
  /** Error code or HTTP status, if the service that failed gives one. */
  readonly code: string | number | undefined;

  constructor(kind: PlatformErrorKind, message: string, code?: string | number) {
    super(message);
    this.kind = kind;
    this.code = code;
  }
}

export const hasErrorKind = (error: unknown, kind: PlatformErrorKind): boolean =>
  error instanceof PlatformError && error.kind === kind;
