// What is left to do before the year's figures go out, each with the way there.

import { draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { findOwner } from '../../../frame/browser/entries.ts';
import { formatDateDisplay } from '../../../frame/browser/local-dates.ts';
import { request } from '../../../frame/browser/request.ts';
import { showContent } from '../../../frame/browser/view.ts';
import { formatMoney, toCents } from '../../../frame/common/money.ts';
import { openAccountRegister } from '../../../ledger/browser/register/register.ts';
import type { ReadinessItem, ReadinessKind, TaxReadiness } from '../../common/returns/tax-year.ts';
import { shown, shownYear } from './tax-year.ts';

/**
 * Asks the server for the readiness checks of the shown year and draws them as one card under a
 * headline that counts the open ones. The server sends only a kind, a count and some items for
 * each check; the wording and the button come from the `checks` table by that kind. An item links
 * to its own record or to its account's register where the answer names one. Failures aren't
 * caught here but go to whoever opened the tab.
 */
interface Check {
  title: string;
  /** What to do about it. */
  text: string;
  /**
   * Without it the check has no button, and only its items can lead further.
   */
  way?: { text: string; open: () => unknown };
}

/**
 * The type demands an entry for every `ReadinessKind`, so a new kind doesn't compile until it has
 * its words here. The ways are functions so that `shownYear()` is read at the click and not when
 * the module loads.
 */
const checks: Record<ReadinessKind, Check> = {
  unconnected: {
    title: 'Accounts connected to a tax line',
    text: 'Amounts on other accounts are missing on the return.',
    way: { text: 'Connect accounts', open: () => showContent('tax-center', 'categories') },
  },
  uncategorized: {
    title: 'Nothing left on uncategorized accounts',
    text: 'Move these entries to the accounts where they belong.',
  },
  unreconciled: {
    title: 'Bank accounts and cards reconciled to the end of the year',
    text: 'Only a statement proves that nothing is missing.',
    way: { text: 'Reconcile', open: () => showContent('reconciliation') },
  },
  drafts: {
    title: 'No drafts dated in the year',
    text: "Drafts don't count. Finish or delete them.",
  },
  contractors: {
    title: 'Tax numbers of contractors who get a 1099',
    text: 'Ask them for a Form W-9: their form needs the number.',
    way: { text: 'Open 1099 Center', open: () => showContent('1099-center', 'vendors', shownYear()) },
  },
};

export async function showReadiness(container: HTMLElement, isWanted: () => boolean): Promise<void> {
  const readiness = await request<TaxReadiness>('GET', `/api/tax/readiness?taxYear=${shown.taxYear}`);
  // Another tab may have been opened in the same container while the answer was on its way;
  // drawing now would cover it.
  if (!isWanted()) return;
  // Counts checks, not entries: counts of 0, 3 and 12 read as 2 of 3.
  const open = readiness.checks.filter(({ count }) => count > 0).length;
  draw(
    container,
    html`<h2>${open === 0 ? `The books are ready for ${shown.taxYear}` : `${open} of ${readiness.checks.length} checks need attention`}</h2>
      <div class="card tax-card">${readiness.checks.map(checkTemplate)}</div>`,
  );
}

function checkTemplate({ kind, count, items }: TaxReadiness['checks'][number]): TemplateResult {
  const { title, text, way } = checks[kind];
  // The count may be larger than the list that came with it. With a count of 12 and 5 items, the
  // last line says "and 7 more".
  const rest = count - items.length;
  return html`<div class="setting tax-check" data-check=${kind}>
    <div><strong>${title}</strong>${count > 0 ? html`<p>${text}</p>` : nothing}
      ${items.length > 0 ? html`<ul>${items.map((item) => html`<li>${itemTemplate(item)}</li>`)}</ul>` : nothing}
      ${rest > 0 ? html`<p>and ${rest} more</p>` : nothing}</div>
    <div class="toolbar">
      <span class="status ${count === 0 ? 'status-paid' : 'status-soon'}">${count === 0 ? 'Done' : `${count} open`}</span>
      ${count > 0 && way ? html`<button type="button" class="btn btn-small" @click=${way.open}>${way.text}</button>` : nothing}
    </div>
  </div>`;
}

function itemTemplate({ name, date, amount, accountId, record }: ReadinessItem): TemplateResult {
  // A record goes before an account. If nobody owns the record's type, the click does nothing.
  // With neither a record nor an account, `open` is falsy and the name is plain text.
  const open = record
    ? () => findOwner(record.type)?.(record.id)
    : accountId && (() => openAccountRegister(accountId, name));
  // Parts that are missing leave no stray comma. A date without a record is the day up to which an
  // account is reconciled. Only a null amount is left out; 0 is shown.
  const details = [
    ...(date ? [record ? formatDateDisplay(date) : `reconciled to ${formatDateDisplay(date)}`] : []),
    ...(amount === null ? [] : [formatMoney(toCents(amount)!)]),
  ].join(', ');
  return html`${open ? html`<button type="button" class="btn-link" @click=${open}>${name}</button>` : name}
    ${details ? html`<span class="text-muted">${details}</span>` : nothing}`;
}
