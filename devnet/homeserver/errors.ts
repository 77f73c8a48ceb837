/** An error response of the Matrix protocol: an HTTP status, a code and a message. */
export class MatrixError extends Error {
  readonly status: number;
  readonly errcode: string;
  readonly details: object;

  constructor(status: number, errcode: string, message: string, details: object = {}) {
    super(message);
    this.status = status;
    this.errcode = errcode;
    this.details = details;
  }
}

export const forbidden = (message: string) => new MatrixError(403, "M_FORBIDDEN", message);
export const notFound = (message: string) => new MatrixError(404, "M_NOT_FOUND", message);
export const badRequest = (errcode: string, message: string) => new MatrixError(400, errcode, message);
