// What becomes of the documents that a template has missed: the user says whether they are made or left out.
import { ask } from '../../../frame/browser/dialogs.ts';
import { html } from '../../../frame/browser/draw.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { booksChanged, changeJournal } from '../../../ledger/browser/journal/closed-year.ts';
import type { CaughtUp, MemorizedTransaction } from '../../common/templates.ts';
import { templatesChanged } from '../changes.ts';

/**
 * 'later' is also what closing the dialog amounts to, so dismissing it neither creates nor skips
 * anything.
 */
type Answer = 'create' | 'skip' | 'later';

/** Does nothing for a template that doesn't wait. */
export async function askAboutMissed({ id, template_name: name, missed }: MemorizedTransaction): Promise<void> {
  if (!missed) return;
  const { count, first, last } = missed;
  const [from, to] = [first, last].map((date) => formatDateDisplay(date));
  // With a single missed date the first one says it all; with more, the text gives the count and
  // both ends, as in "3 times, from … to …".
  const when = count === 1 ? `on ${from}` : `${count} times, from ${from} to ${to}`;
  const text = `"${name}" was due ${when}, and nothing was created. Create it now, each on its own date, or go on without?`;
  const action = await ask<Answer>(
    { id: 'missedDocumentsDialog', title: 'Create what was missed?', dismissed: 'later' },
    (answer) => ({
      body: html`<p class="dialog-message">${text}</p>`,
      footer: html`<button type="button" class="btn" @click=${() => answer('later')}>Decide later</button>
        <button type="button" class="btn" @click=${() => answer('skip')}>Skip</button>
        <button type="button" class="btn btn-primary" autofocus @click=${() => answer('create')}>Create ${count}</button>`,
    }),
  );
  // Deciding later sends no request and leaves the template as it is.
  if (action !== 'later') await settle(id, action);
}

/**
 * Skipping only moves the template on, so a plain request will do. Creating writes to the books
 * and therefore goes through changeJournal.
 */
async function settle(id: number, action: 'create' | 'skip'): Promise<void> {
  const path = `/api/memorized-transactions/${id}/missed`;
  try {
    if (action === 'skip') {
      // The answer carries the next date after the skipped ones, which the notice shows.
      const { next_date: next } = await request<CaughtUp>('POST', path, { action });
      showNotice(`Skipped. It goes on with ${formatDateDisplay(next)}.`, 'success');
      // The finally block runs on this way out too, so the list is refreshed after skipping as
      // well.
      return;
    }
    const answer = await changeJournal<CaughtUp>('create', 'POST', path, { action });
    // Without an answer there is nothing to report, and booksChanged isn't called.
    if (!answer) return;
    showNotice(`${answer.created} created`, 'success');
    // Only creating changes the books, so skipping doesn't announce this.
    booksChanged(answer);
  } finally {
    // What was created before a refusal stands in the books.
    templatesChanged();
  }
}
