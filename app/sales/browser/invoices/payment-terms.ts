// By when an invoice is to be paid: the terms give the day, and a day that was typed gives the terms.
import { draw, html } from '../../../frame/browser/draw.ts';
import { SharedList } from '../../../frame/browser/lists.ts';
import { localDateStr, parseLocalDate } from '../../../frame/browser/local-dates.ts';
import { readStored, writeStored } from '../../../frame/browser/storage.ts';
import { daysOfTerms, usualTerms } from '../../common/payment-terms.ts';

/** Under this name the terms that were last written are remembered. */
const storedKey = 'invoicePaymentTerms';

/** Terms that the company has defined itself; they may also say what being late costs. */
export const namedTerms = new SharedList<{ id: number; term_name: string; net_days: number | null }>({
  path: '/api/payment-terms',
});

interface TermsFields {
  terms: HTMLSelectElement;
  invoiceDate: HTMLInputElement;
  dueDate: HTMLInputElement;
}

/** Keeps the three fields in step. */
export function followTerms(fields: TermsFields): void {
  const { terms, invoiceDate, dueDate } = fields;
  const showDay = () => {
    const day = dueDay(invoiceDate.value, terms.value);
    if (day) dueDate.value = day;
  };
  terms.addEventListener('change', showDay);
  invoiceDate.addEventListener('change', showDay);
  dueDate.addEventListener('change', () => {
    const isTerms = (text: string) => dueDay(invoiceDate.value, text) === dueDate.value;
    if (!isTerms(terms.value)) terms.value = usualTerms.find(isTerms) ?? '';
  });
}

/** Offers the usual terms and those of the record. A new invoice begins with the terms that were written last. */
export function fillTerms({ terms, invoiceDate, dueDate }: TermsFields, stored?: string | null): void {
  const chosen = stored === undefined ? lastTerms() : (stored ?? '');
  const offered = chosen === '' || usualTerms.includes(chosen) ? usualTerms : [chosen, ...usualTerms];
  draw(terms, [
    html`<option value="">None</option>`,
    ...offered.map((text) => html`<option value=${text}>${text}</option>`),
  ]);
  terms.value = chosen;
  offerNamedTerms(terms);
  if (stored === undefined) dueDate.value = dueDay(invoiceDate.value, chosen) ?? '';
  // The form can be typed in while they are on their way.
  void namedTerms.load().then(() => offerNamedTerms(terms), console.error);
}

function offerNamedTerms(terms: HTMLSelectElement): void {
  const offered = new Set([...terms.options].map(({ value }) => value));
  for (const { term_name: name } of namedTerms.current()) if (!offered.has(name)) terms.add(new Option(name));
}

/** For invoices that are written without the form, as it would suggest them. */
export async function termsOfNewInvoice(
  invoiceDate: string,
): Promise<{ payment_terms: string; due_date: string | null }> {
  await namedTerms.load().catch(console.error);
  const terms = lastTerms();
  return { payment_terms: terms, due_date: dueDay(invoiceDate, terms) };
}

const lastTerms = () => readStored(storedKey) ?? 'Net 30';

export function rememberTerms(terms: string): void {
  if (terms) writeStored(storedKey, terms);
}

/** Null for terms that name no number of days. */
function dueDay(invoiceDate: string, terms: string): string | null {
  const date = parseLocalDate(invoiceDate);
  const days = daysOfTerms(terms, namedTerms.current());
  if (!date || days === null) return null;
  date.setDate(date.getDate() + days);
  return localDateStr(date);
}
