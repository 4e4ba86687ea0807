/** An answer other than success, in the vendor's form. */
export class CloudRefusal extends Error {
  override readonly name = "CloudRefusal";
  readonly code: number;
  readonly status: string;
  constructor(code: number, status: string, message: string = status) {
    super(message);
    this.code = code;
    this.status = status;
  }
}
