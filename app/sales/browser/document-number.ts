// The number in the form of an invoice or an estimate.
import { field } from '../../frame/browser/form.ts';
import { request } from '../../frame/browser/request.ts';

/** A proposed number is only shown: the server gives the next one when the document is saved. */
export async function fillDocumentNumber(kind: 'invoice' | 'estimate', stored?: string): Promise<void> {
  const number = field(`${kind}Number`);
  number.value = stored ?? '';
  number.placeholder = '';
  if (stored) return;
  const answer = await request('GET', `/api/${kind}s/next-number`).catch(() => null);
  number.placeholder = answer?.[`${kind}_number`] ?? '';
}
