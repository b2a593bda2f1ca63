// What the list of transactions shows of each.
import { html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import type { Column } from '../../../frame/browser/record-list.ts';
import { workOnce } from '../../../frame/browser/records/table-rows.ts';
import { typeIcon } from '../../../frame/browser/type-icon.ts';
import { reconciliationMarks } from '../reconciliation/reconciliation-marks.ts';

/** An entry as the list of transactions answers it. */
export interface ListedTransaction {
  id: number;
  transaction_date: string;
  transaction_type: string | null;
  reference_number: string | null;
  description: string | null;
  entity_name: string | null;
  total_amount: string;
  is_voided: boolean;
  /** 'pending' until somebody has reviewed it. */
  review_status: string;
  reconciliation_status: number;
}

const reviews: Record<string, TemplateResult> = {
  reviewed: html`<span class="status status-paid">Reviewed</span>`,
  flagged: html`<span class="status status-soon">Flagged</span>`,
};

/** What an entry was for. Those of documents have no description, but a customer or vendor. */
export const purposeOf = ({ description, entity_name: name }: ListedTransaction): string => description || name || '';

export const nameOf = (entry: ListedTransaction) => `${formatDateDisplay(entry.transaction_date)} ${purposeOf(entry)}`;

type AdvanceMark = (transactionId: number, status: number) => Promise<void>;

/** A click on the mark of an entry's bank lines advances it. */
export const transactionColumns = (advance: AdvanceMark): Column<ListedTransaction>[] => [
  { title: 'Date', className: 'col-date', show: (entry) => entry.transaction_date },
  {
    title: 'Type',
    className: 'col-type cell-type roomy',
    show: ({ transaction_type: type }) =>
      html`<span class="with-icon" title=${type}>${typeIcon(type)}<span class="type-name">${type}</span></span>`,
  },
  { title: 'Reference', className: 'col-number roomy', show: (entry) => entry.reference_number },
  // Most entries have only one of them, and a column for each would cut the other.
  {
    title: 'Description',
    show: ({ entity_name: name, description }) => [name, description].filter(Boolean).join(' · '),
  },
  { title: 'Amount', className: 'col-amount', show: (entry) => entry.total_amount },
  { title: 'Review', className: 'col-review roomy', show: (entry) => reviews[entry.review_status] },
  { title: 'Reconciled', className: 'col-mark roomy', show: (entry) => markButton(entry, advance) },
];

function markButton({ id, reconciliation_status: status }: ListedTransaction, advance: AdvanceMark): TemplateResult {
  const mark = reconciliationMarks[status] ?? reconciliationMarks[0];
  const press = ({ currentTarget }: Event) => workOnce(currentTarget as HTMLElement, () => advance(id, status));
  return html`<button type="button" tabindex="-1" class="row-button status-${status}" title=${mark.title}
    aria-label=${mark.title} @click=${press}>${mark.sign}</button>`;
}
