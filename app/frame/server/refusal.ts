// The one error type for whatever a caller did wrong or may not do. Everything else that is thrown is a failure
// of the server and answers 500.

export class Refusal extends Error {
  readonly status: number;
  /** Answered beside `error`: `code`, `permissionDenied` and whatever else the page acts on. */
  readonly flags: Record<string, unknown>;

  constructor(status: number, sentence: string, flags: Record<string, unknown> = {}) {
    super(sentence);
    this.name = 'Refusal';
    this.status = status;
    this.flags = flags;
  }
}

/**
 * Asks the caller to agree to a consequence, and ends the whole request until they do. It is no `Refusal`, since whoever
 * saves many records gets over the refusal of one.
 */
export class Question extends Error {
  readonly refusal: Refusal;

  constructor(sentence: string, flags: Record<string, unknown>) {
    super(sentence);
    this.refusal = new Refusal(409, sentence, flags);
  }
}

export function badRequest(sentence: string, flags?: Record<string, unknown>): Refusal {
  return new Refusal(400, sentence, flags);
}

export function notFound(sentence: string): Refusal {
  return new Refusal(404, sentence);
}

/** Without `permissionDenied` the page would take the refusal for the end of the session and sign the user out. */
export function forbidden(sentence: string, flags?: Record<string, unknown>): Refusal {
  return new Refusal(403, sentence, { permissionDenied: true, ...flags });
}
