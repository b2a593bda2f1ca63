// What the user is asked about before it is done, deletions above all: the question, the request and the notice afterwards.
import { type ConfirmOptions, confirmDialog } from './dialogs.ts';
import type { Content } from './draw.ts';
import { showNotice } from './notice.ts';
import { RequestError, request } from './request.ts';

/** The notice afterwards. */
export type Done<Answer> = string | ((answer: Answer) => string);

export interface AskedChange<Answer> extends ConfirmOptions {
  method: string;
  path: string;
  body?: unknown;
  done: Done<Answer>;
}

/** Asks, sends and tells. True when it was done; a refusal is thrown. */
export async function askAndSend<Answer = any>(change: AskedChange<Answer>): Promise<boolean> {
  const { method, path, body, done, ...question } = change;
  if (!(await confirmDialog(question))) return false;
  const answer = await request<Answer>(method, path, body);
  showNotice(typeof done === 'string' ? done : done(answer), 'success');
  return true;
}

export interface DeletionOptions<Answer> {
  /** Unless it is 'Schedule deleted'. */
  done?: Done<Answer>;
  /** What else helps while records name this one, which the server refuses with 400. Undefined where it is out of use already. */
  instead?: { text: string; run(): Promise<unknown> };
}

/**
 * Deletes a record after asking, and says so. `name` is what it is, as within a sentence: 'schedule'. True when it is gone;
 * a refusal is thrown.
 */
export async function deleteRecord<Answer = any>(
  path: string,
  name: string,
  question: Content,
  { done = `${name[0]!.toUpperCase()}${name.slice(1)} deleted`, instead }: DeletionOptions<Answer> = {},
): Promise<boolean> {
  const words = { title: `Delete ${name}`, message: question, confirmText: 'Delete', danger: true };
  try {
    return await askAndSend({ ...words, method: 'DELETE', path, done });
  } catch (error) {
    if (!instead || !(error instanceof RequestError) || error.status !== 400) throw error;
    if (await confirmDialog({ title: 'Still in use', message: error.message, confirmText: instead.text }))
      await instead.run();
    return false;
  }
}
