// Saving what posts to the journal: entries, invoices, bills, payments. Every form that does goes through here.
import { sendUnlessChanged } from '../../../frame/browser/changed-meanwhile.ts';
import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { RequestError } from '../../../frame/browser/request.ts';
import { type Ask, booksChanged, changeJournal } from './closed-year.ts';
import { journalChanged } from './journal-changes.ts';

export interface BooksRecord {
  /** As `save` of the form gets it. A record that is sent again after a lost answer is not stored twice. */
  request_key: string;
  /**
   * Of a stored record, as its form read it: what somebody else has changed since is replaced only when the user says so.
   * Undefined when the page itself has changed it.
   */
  updated_at?: string | null;
  /** What else the record says. */
  [column: string]: unknown;
}

/**
 * Sends a record that posts. Null when the user would rather leave a closed year closed, or the record as somebody else
 * has changed it; a refusal throws with the server's sentence. Lists and registers follow by themselves. `ask` puts the
 * questions elsewhere than into a dialog.
 */
export async function saveToBooks<Answer extends object>(
  method: 'POST' | 'PUT' | 'PATCH',
  path: string,
  body: BooksRecord,
  ask: Ask = confirmDialog,
): Promise<Answer | null> {
  const saved = await send<Answer>(method, path, body, ask);
  if (!saved) return null;
  booksChanged(saved);
  return saved;
}

async function send<Answer>(method: string, path: string, body: BooksRecord, ask: Ask): Promise<Answer | null> {
  const change = method === 'POST' ? 'create' : 'edit';
  try {
    return await sendUnlessChanged(body, (sent) => changeJournal<Answer>(change, method, path, sent, ask), ask);
  } catch (error) {
    // The answer to an earlier attempt was lost, so no list knows of the record yet.
    if (error instanceof RequestError && error.body?.savedRecord) journalChanged();
    throw error;
  }
}
