// A client's answer, as the accountant's page gets it: as if the page had called the client's server itself, except for what it
// would take as said about its own session.
import type { FastifyReply } from 'fastify';
import { fieldsOf } from '../../../../frame/common/field-rules.ts';
import type { Call } from '../../../../frame/server/routes.ts';
import { type CarriedAnswer, jsonType, readJson } from '../relay/envelope.ts';

export function passOn({ reply }: Pick<Call, 'reply'>, answer: CarriedAnswer): FastifyReply {
  const { status, type, disposition, content } = answer;
  if (status === 401 || status === 403) return reply.status(403).send(refusalOfClient(content));
  // Whatever stands in an answer of another installation runs no scripts here.
  reply.header('Content-Security-Policy', "sandbox; default-src 'none'; style-src 'unsafe-inline'; img-src data:");
  reply.header('X-Content-Type-Options', 'nosniff');
  if (disposition) reply.header('Content-Disposition', disposition);
  // An empty answer stays what its status says, and a redirection leads nowhere from here.
  const isUsual = (status >= 200 && status < 300) || (status >= 400 && status < 600);
  const shown = !isUsual ? 502 : status === 204 ? 200 : status;
  if (content.length === 0) return reply.status(shown).type(jsonType).send('{}');
  return reply
    .status(shown)
    .type(type || 'application/octet-stream')
    .send(content);
}

/** Bare, it would end the accountant's session or ask for another company of their own. */
function refusalOfClient(content: Buffer): object {
  const { code, ...refusal } = fieldsOf(readJson(content));
  const isGone = code === 'COMPANY_UNAVAILABLE';
  return { ...refusal, permissionDenied: true, ...(isGone && { accessEnded: true }) };
}
