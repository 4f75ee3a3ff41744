/** An error with a code that tells the host why the work failed. */
export class WorkFailure extends Error {
  readonly code: string;

  constructor(code: string) {
    super(code);
    this.code = code;
  }
}
