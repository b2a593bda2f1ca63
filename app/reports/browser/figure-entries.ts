// The entries that a figure was added up from, in a panel beside the report.
import { draw, html, nothing, type TemplateResult } from '../../frame/browser/draw.ts';
import { icon } from '../../frame/browser/icons.ts';
import { latest } from '../../frame/browser/latest.ts';
import { formatDateDisplay } from '../../frame/browser/local-dates.ts';
import { showFailure } from '../../frame/browser/notice.ts';
import { request } from '../../frame/browser/request.ts';
import { formatMoney, toCents } from '../../frame/common/money.ts';
import { countOf } from '../../frame/common/words.ts';
import { openAccountRegister } from '../../ledger/browser/register/register.ts';
import { editTransaction } from '../../ledger/browser/transactions/transaction-editing.ts';
import { isDebitIncreaseType } from '../../ledger/common/account-types.ts';
import type { CountedLines, LedgerLine, LedgerLinePage } from '../common/ledgers.ts';
import type { FigureSpan } from './kinds/report-kind.ts';

export interface Figure {
  name: string;
  cents: number;
  /** The account of the row, and those that it sums up. */
  accountIds: number[];
  span: FigureSpan;
  /** The filters of the report. */
  query: URLSearchParams;
  /** Whether debits or credits count up; otherwise whatever the account grows with. */
  countsUp?: 'debit' | 'credit';
  isCash: boolean;
  /** For figures that are no account's alone. */
  readLines?(): Promise<CountedLines>;
}

interface Entries {
  lines: (Omit<LedgerLine, 'balance'> & { cents: number })[];
  /** What stood on the accounts before the first line, for balances. */
  openingCents: number | null;
  /** What the balance sheet has added to the account: income that no closing has brought there yet. */
  unclosedCents: number;
  isWhole: boolean;
}

/** More would take long to draw, and nobody reads them here. */
const mostLines = 500;
const ledgerFilters = ['classId', 'locationId', 'sales_rep_ids', 'tracking_filters'];

/** Resolves once the entries stand in the panel. */
export async function showEntries(panel: HTMLElement, figure: Figure, close: () => unknown): Promise<void> {
  panel.ariaLabel = `Entries of ${figure.name}`;
  panel.classList.remove('hidden');
  draw(panel, html`${headTemplate(figure, close)}<p class="text-muted" role="status">Reading the entries…</p>`);
  try {
    const entries = await latest(panel, readEntries(figure));
    if (entries) draw(panel, html`${headTemplate(figure, close)}${entriesTemplate(figure, entries)}`);
  } catch (error) {
    close();
    showFailure(error);
  }
}

async function readEntries(figure: Figure): Promise<Entries> {
  const { accountIds, span, query, readLines } = figure;
  // Balances go back to the first entry: what happened this year is listed, and the rest is one sum.
  const from = span.from ?? `${span.to.slice(0, 4)}-01-01`;
  const filters = ledgerFilters.flatMap((name) => (query.has(name) ? [[name, query.get(name)!]] : []));
  const parameters = { dateFrom: from, dateTo: span.to, limit: String(mostLines), ...span.only };
  const parts: (CountedLines & { openingBalance: number })[] = [];
  for (const accountId of accountIds) {
    const all = new URLSearchParams([...filters, ...Object.entries(parameters), ['accountId', String(accountId)]]);
    if (readLines) parts.push({ ...(await readLines()), openingBalance: 0 });
    else parts.push(isPartlyCounted(figure) ? await readCounted(all) : await readPosted(all));
  }
  const lines = parts.flatMap(({ account, lines }) => {
    const sign = signOf(figure, account.accountType);
    // Closings only carry the result of a year into equity, which no statement of a period counts.
    const counted = lines.filter(({ type }) => span.from === null || span.hasClosings || type !== 'Year-End Close');
    return counted.map((line) => ({ ...line, cents: sign * (toCents(line.debit)! - toCents(line.credit)!) }));
  });
  const opening = parts.reduce((sum, { account, openingBalance }) => {
    const normal = isDebitIncreaseType(account.accountType) ? 1 : -1;
    return sum + normal * signOf(figure, account.accountType) * toCents(openingBalance)!;
  }, 0);
  const isWhole = parts.every((part) => !part.isCut);
  const isEquity = span.from === null && parts.every(({ account }) => account.accountType === 'Equity');
  return {
    lines: lines.sort((one, other) => other.date.localeCompare(one.date) || other.id - one.id),
    openingCents: span.from === null ? opening : null,
    unclosedCents: isWhole && isEquity ? figure.cents - lines.reduce((sum, line) => sum + line.cents, opening) : 0,
    isWhole,
  };
}

async function readPosted(query: URLSearchParams) {
  const page = await request<LedgerLinePage>('GET', `/api/reports/general-ledger/lines?${query}`);
  return { ...page, isCut: page.next !== null };
}

async function readCounted(query: URLSearchParams) {
  const counted = await request<CountedLines>('GET', `/api/reports/general-ledger/cash-lines?${query}`);
  return { ...counted, openingBalance: 0 };
}

/** On the cash basis balances are as posted; income and expenses aren't. */
const isPartlyCounted = ({ isCash, span }: Figure): boolean => isCash && span.from !== null;

function signOf({ countsUp }: Figure, accountType: string): 1 | -1 {
  return (countsUp ?? (isDebitIncreaseType(accountType) ? 'debit' : 'credit')) === 'debit' ? 1 : -1;
}

function headTemplate({ name, span }: Figure, close: () => unknown): TemplateResult {
  const period =
    span.from === null
      ? `As of ${formatDateDisplay(span.to)}`
      : `${formatDateDisplay(span.from)} to ${formatDateDisplay(span.to)}`;
  return html`<header><div><h2>${name}</h2><p class="text-muted">${period}</p></div>
    <button type="button" class="row-button" aria-label="Close" title="Close" @click=${close}>${icon('close')}</button></header>`;
}

function entriesTemplate(figure: Figure, entries: Entries): TemplateResult {
  const { lines, openingCents, unclosedCents, isWhole } = entries;
  const total = lines.reduce((sum, line) => sum + line.cents, unclosedCents + (openingCents ?? 0));
  const openRegister = () => {
    const place = { dateFrom: figure.span.from ?? '', dateTo: figure.span.to };
    return openAccountRegister(figure.accountIds[0]!, '', { place, directOnly: figure.accountIds.length === 1 });
  };
  const count = countOf(lines.length, 'entry');
  return html`<ul class="plain-list">${lines.map(lineTemplate)}</ul>
    ${openingCents ? sumTemplate(`Before ${figure.span.to.slice(0, 4)}`, openingCents) : nothing}
    ${unclosedCents ? sumTemplate('Income of years that are not closed', unclosedCents) : nothing}
    <footer>${
      isWhole
        ? html`<strong>${count}</strong><strong class="amount">${formatMoney(total)}</strong>`
        : html`<span>These are the first ${mostLines} entries of an account. Its register has all of them.</span>`
    }</footer>
    ${isPartlyCounted(figure) ? html`<p class="text-muted">On the cash basis, invoices and bills count as far as they were paid in these days.</p>` : nothing}
    <button type="button" class="btn btn-quiet" @click=${openRegister}>${icon('accounts')}Open the register</button>`;
}

const sumTemplate = (label: string, cents: number): TemplateResult =>
  html`<p class="figure-opening"><span class="text-muted">${label}</span><span class="amount">${formatMoney(cents, '')}</span></p>`;

function lineTemplate(line: Entries['lines'][number]): TemplateResult {
  const { transactionId, name, memo, type, date, number, cents } = line;
  const open = (event: Event) => {
    event.preventDefault();
    return editTransaction(transactionId);
  };
  const details = [formatDateDisplay(date), number || type].filter(Boolean).join(' · ');
  return html`<li><a href="#" @click=${open}><span>${name || memo || type || 'Entry'}<small>${details}</small></span>
    <span class="amount">${formatMoney(cents, '')}</span></a></li>`;
}
