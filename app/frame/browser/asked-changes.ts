// What the user is asked about before it is done, deletions above all: the question, the request and the notice afterwards.
import { capitalizeFirst } from '../common/words.ts';
import { type ConfirmOptions, confirmDialog } from './dialogs.ts';
import type { Content } from './draw.ts';
import { showNotice } from './notice.ts';
import { RequestError, request } from './request.ts';

/** Null when the user, asked once more, would rather not. */
export type Send = (method: string, path: string, body?: unknown) => Promise<any>;

export interface SendingOptions {
  /** The notice afterwards, unless it is the server's own sentence. */
  done?: string | ((answer: any) => string);
  /** Stands before the reason when it is refused. */
  refused?: string;
  /** For what `request` doesn't suit: changes of the books take `toBooks`. */
  send?: Send;
}

export interface AskedChange extends ConfirmOptions, SendingOptions {
  method: string;
  path: string;
  body?: unknown;
}

/** Asks, sends and tells. True when it was done; a refusal is thrown. */
export async function askAndSend(change: AskedChange): Promise<boolean> {
  const { method, path, body, done = ({ message }) => message, refused = '', send = sendPlainly, ...question } = change;
  if (!(await confirmDialog(question))) return false;
  const answer = await send(method, path, body).catch((error) => {
    if (error instanceof RequestError) error.message = refused + error.message;
    throw error;
  });
  if (answer === null) return false;
  showNotice(typeof done === 'string' ? done : done(answer), 'success');
  return true;
}

const sendPlainly: Send = async (...sent) => (await request(...sent)) ?? {};

export interface DeletionOptions extends SendingOptions {
  /** What else helps while records name this one, which the server refuses with 400. Undefined where it is out of use already. */
  instead?: { text: string; run(): Promise<unknown> };
}

/**
 * Deletes a record after asking, and says so. `name` is what it is, as within a sentence: 'schedule'. True when it is gone;
 * a refusal is thrown.
 */
export async function deleteRecord(
  path: string,
  name: string,
  question: Content,
  { instead, ...options }: DeletionOptions = {},
): Promise<boolean> {
  const words = { title: `Delete ${name}`, message: question, confirmText: 'Delete', danger: true };
  const done = `${capitalizeFirst(name)} deleted`;
  try {
    return await askAndSend({ ...words, method: 'DELETE', path, done, ...options });
  } catch (error) {
    if (!instead || !(error instanceof RequestError) || error.status !== 400) throw error;
    if (await confirmDialog({ title: 'Still in use', message: error.message, confirmText: instead.text }))
      await instead.run();
    return false;
  }
}
