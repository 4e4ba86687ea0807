/** An error response in the cloud's format. */
export class CloudError extends Error {
  override readonly name = "CloudError";
  readonly httpStatus: number;
  /** Such as "NOT_FOUND". */
  readonly errorName: string;
  constructor(httpStatus: number, errorName: string, message: string = errorName) {
    super(message);
    this.httpStatus = httpStatus;
    this.errorName = errorName;
  }
}
