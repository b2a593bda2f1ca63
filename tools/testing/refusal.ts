import assert from 'node:assert/strict';
import type { Answer } from './session.ts';

/** Fails unless the call was refused with this status and sentence. */
export async function expectRefusal(
  call: Promise<Pick<Answer, 'status' | 'body'>>,
  status: number,
  error: string | RegExp,
): Promise<void> {
  const answer = await call;
  assert.equal(answer.status, status, JSON.stringify(answer.body));
  if (typeof error === 'string') assert.equal(answer.body.error, error);
  else assert.match(answer.body.error, error);
}
