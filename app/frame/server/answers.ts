// Turns what a handler returned or threw into the JSON that pages expect. Nothing else writes error answers.
import type { FastifyReply } from 'fastify';
import { isConnectionError } from './database.ts';
import { logError } from './health/error-log.ts';
import { Question, Refusal } from './refusal.ts';
import { Answer } from './routes.ts';

export function sendResult(reply: FastifyReply, result: unknown): FastifyReply {
  // A handler that streams its answer has sent it already.
  if (reply.sent) return reply;
  if (result instanceof Answer) return reply.status(result.status).send(result.body);
  return reply.send(result ?? {});
}

export function sendFailure(reply: FastifyReply, error: unknown, failureSentence?: string): FastifyReply {
  const refusal = refusalOf(error);
  if (refusal) return reply.status(refusal.status).send({ error: refusal.message, ...refusal.flags });
  console.error('A request failed:', error);
  logError(error, { route: reply.request.routeOptions.url, method: reply.request.method });
  return reply.status(500).send({ error: failureSentence ?? 'Something went wrong on the server. Please try again.' });
}

const unreadable: Record<number, string> = {
  413: 'This is too large to be sent at once.',
  415: 'Please send the request as JSON, with the header "Content-Type: application/json".',
};

/** What was wrong with a request, in words for people, also where the HTTP layer or the database says so. Else null. */
export function refusalOf(error: unknown): Refusal | null {
  if (error instanceof Refusal) return error;
  if (error instanceof Question) return error.refusal;
  const { code = '', statusCode } = error as { code?: string; statusCode?: number };
  if (isConnectionError(error))
    return new Refusal(503, 'The database cannot be reached at the moment. Please try again in a few seconds.');
  if (code === '53100' || code === 'ENOSPC')
    return new Refusal(503, 'The disk of the server is full, so nothing was saved. Make room there and try again.');
  // Only the HTTP layer's own refusals: what another service answered to this server says nothing about the caller.
  if (code.startsWith('FST_') && statusCode && statusCode < 500) {
    // A 401 or 403 would end the session of somebody whose request was only damaged.
    const status = statusCode === 401 || statusCode === 403 ? 400 : statusCode;
    return new Refusal(status, unreadable[status] ?? 'The request could not be read.');
  }
  // Texts too long, also for an index, numbers out of range, texts that are no number or date, bytes that no text may
  // hold, and pages before the first.
  if (isObjectWithoutText(error) || /^(54000|22(001|003|007|008|P02|P05|021|01W|01X))$/.test(code))
    return new Refusal(400, 'A value in the request is not valid.');
  // Deletions say by themselves what still uses a record. This is mostly somebody who saved while another one deleted.
  if (code === '23503')
    return new Refusal(409, 'A record that this names was deleted meanwhile, or this one is still in use.');
  return null;
}

/** Only JSON from outside has objects such as `{ "toString": 1 }`, which fail wherever a text or number was expected. */
function isObjectWithoutText(error: unknown): boolean {
  return error instanceof TypeError && error.message === 'Cannot convert object to primitive value';
}
