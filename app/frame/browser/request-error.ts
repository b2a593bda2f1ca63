/** The server's refusal of a request: its own sentence, its status and its whole answer. */
export class RequestError extends Error {
  readonly status: number;
  readonly body: any;
  /** The page has gone back to the sign-in screen over this refusal, or out of a client's books, and has said why. */
  endedSession = false;

  constructor(status: number, message: string, body: unknown) {
    super(message);
    this.name = 'RequestError';
    this.status = status;
    this.body = body;
  }
}
