/** An error response in the cloud's format. */
export class CloudError extends Error {
  override readonly name = "CloudRefusal";
  readonly code: number;
  readonly status: string;
  constructor(code: number, status: string, message: string = status) {
    super(message);
    this.code = code;
    this.status = status;
  }
}
