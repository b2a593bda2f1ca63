// What lists do with a template at once, without a form.
import { askAndSend, deleteRecord } from '../../../frame/browser/asked-changes.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { toBooks } from '../../../ledger/browser/journal/to-books.ts';
import type { CreatedNow, ListedTemplate } from '../../common/templates.ts';
import { templatesChanged } from '../changes.ts';
import { askAboutMissed } from './missed-documents.ts';

const path = '/api/memorized-transactions';

/** Pauses a template that is active, and lets another one go on: it may have missed something meanwhile. */
export async function toggleRecurringTransaction(id: number, isActive: boolean): Promise<void> {
  const template = await request<ListedTemplate>('GET', `${path}/${id}`);
  const body = { ...template, status: isActive ? 'ended' : 'active' };
  const changed = await request<ListedTemplate>('PUT', `${path}/${id}`, body);
  showNotice(isActive ? 'Recurring transaction paused' : 'Recurring transaction resumed', 'success');
  templatesChanged();
  await askAboutMissed(changed);
}

/** Has the server create the next document. With the date that its user saw, it is never another one than they meant. */
export async function createRecurringNow(id: number, expected_date?: string): Promise<void> {
  const isDone = await askAndSend({
    title: 'Create now',
    message: 'Create a transaction from this template now?',
    confirmText: 'Create',
    method: 'POST',
    path: `${path}/${id}/create-now`,
    body: { expected_date },
    send: toBooks('create'),
    done: ({ transaction_type: type }: CreatedNow) =>
      `${type === 'invoice' ? 'Invoice' : 'Bill'} created successfully!`,
  });
  if (isDone) templatesChanged();
}

export async function deleteRecurringTransaction(id: number, name: string): Promise<void> {
  const isGone = await deleteRecord(
    `${path}/${id}`,
    'template',
    `Delete recurring transaction "${name}"? This cannot be undone.`,
    { done: 'Recurring transaction deleted' },
  );
  if (isGone) templatesChanged();
}
