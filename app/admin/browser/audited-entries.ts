// What a change in the audit log did to the journal: the entries before and after it, opened from its sentence.
import { html, nothing, type TemplateResult } from '../../frame/browser/draw.ts';
import { formatCurrency } from '../../frame/browser/format.ts';
import { formatDateDisplay } from '../../frame/browser/local-dates.ts';
import type { AuditedEntry } from '../common/audited-entry.ts';

interface PostingChanges {
  before?: readonly AuditedEntry[];
  after?: readonly AuditedEntry[];
}

/** The sentence alone where the journal was not touched. */
export function withEntries(sentence: string, changes: unknown): TemplateResult | string {
  const { before, after } = (changes ?? {}) as PostingChanges;
  // A corrected punch, for one, keeps its own fields there.
  const [old, now] = [before, after].map((side) => (Array.isArray(side) ? side : []));
  if (old!.length + now!.length === 0) return sentence;
  return html`<details><summary>${sentence}</summary>
    <div class="audited-entries">${sideTemplate('Before', old!)}${sideTemplate('After', now!)}</div></details>`;
}

function sideTemplate(name: string, entries: readonly AuditedEntry[]): TemplateResult | typeof nothing {
  if (entries.length === 0) return nothing;
  return html`<section><strong>${name}</strong>${entries.map(entryTemplate)}</section>`;
}

function entryTemplate({ date, reference, description, total, voided, lines }: AuditedEntry): TemplateResult {
  const heading = [formatDateDisplay(date), reference, description, formatCurrency(total), voided && 'voided'];
  const amount = (value: number) => (value === 0 ? nothing : formatCurrency(value));
  return html`<div>${heading.filter(Boolean).join(' · ')}</div>
    <table><tbody>${(lines ?? []).map(
      ({ account, debit, credit, memo }) => html`<tr>
        <td>${account}${memo ? html` <span class="text-muted">${memo}</span>` : nothing}</td>
        <td class="amount">${amount(debit)}</td><td class="amount">${amount(credit)}</td></tr>`,
    )}</tbody></table>`;
}
