/** Work that can't be done, with the code that tells the host why. */
export class WorkFailure extends Error {
  readonly code: string;

  constructor(code: string) {
    super(code);
    this.code = code;
  }
}
