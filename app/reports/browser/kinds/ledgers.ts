// Accounts and their entries.
import { html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { openAccountRegister } from '../../../ledger/browser/register/register.ts';
import { accountDetailTable, openingRow } from '../../common/activity-tables.ts';
import {
  joinTexts,
  journalEntryRows,
  journalTable,
  ledgerSummaryTable,
  trialBalanceTable,
} from '../../common/ledger-tables.ts';
import type { GeneralLedger, JournalPage, TrialBalance } from '../../common/ledgers.ts';
import { chartTable } from '../../common/list-tables.ts';
import type { ReportRow } from '../../common/report-table.ts';
import { diagnosisOffer } from '../balance-diagnosis.ts';
import { customReportSetup, readCustomReport } from '../custom-report.ts';
import {
  readAccountPart,
  readLedgerPart,
  readWholeAccount,
  readWholeJournal,
  readWholeLedger,
} from '../long-reports.ts';
import {
  type DrawContext,
  drawnToday,
  listReport,
  type ReportKind,
  type ReportPart,
  readReport,
} from './report-kind.ts';

/**
 * The readers written out here ask the server once and hand back a draw that closes over the
 * answer, so drawing again with another context sends no request.
 */
export const reports: Record<string, ReportKind> = {
  'trial-balance': {
    dates: 'day',
    hidesZeros: true,
    isFiltered: true,
    async read(query) {
      const data = await readReport<TrialBalance>('trial-balance', query);
      // The spans go by the table's figure columns, and both columns cover the same days, so one
      // object stands twice.
      const span = { from: null, to: data.asOfDate };
      const draw = (context: DrawContext) => trialBalanceTable(data, context);
      const { difference } = data.totals;
      // Exactly 0 offers nothing. A difference of either sign, say 12.5 or -12.5, puts the offer
      // below the table, for the day that the answer names rather than the one in the query.
      const below = difference === 0 ? undefined : diagnosisOffer(difference, data.asOfDate);
      return { data, spans: [span, span], sign: 'by column', draw, below };
    },
  },
  'general-ledger': {
    dates: 'period',
    isFiltered: true,
    async read(query) {
      const data = await readReport<GeneralLedger>('general-ledger', query);
      return {
        data,
        draw: (context) => ledgerSummaryTable(data, context),
        // Called without `after`, so an opened account begins with its first lines. The part
        // returned carries its own way to the later ones.
        readLines: (accountId) => readLedgerPart(query, accountId),
        // Hands over `data`, so the whole ledger goes through the accounts already read and
        // fetches just their lines.
        readWhole: (context) => readWholeLedger(query, data, context),
        isLedger: true,
      };
    },
  },
  journal: {
    dates: 'period',
    words: {
      refused: 'Error generating Journal Report: ',
      noAnswer: 'Failed to generate Journal Report. Please try again.',
    },
    async read(query) {
      const data = await readReport<JournalPage>('journal', query);
      // Makes the continuation of a page: null ends the list, otherwise a function that fetches
      // the following page and wraps that page's own continuation. If the pages answer with `next`
      // 'a', 'b' and null, the reader can go on twice.
      const next = (page: JournalPage): ReportPart['next'] => {
        if (!page.next) return null;
        return async () => {
          // `after` goes into a copy. `query` must stay as it was, because readWhole starts from
          // it again and each later part adds its own marker to it.
          const more = await readReport<JournalPage>('journal', new URLSearchParams([...query, ['after', page.next!]]));
          return { rows: more.transactions.flatMap(journalEntryRows), next: next(more) };
        };
      };
      return {
        data,
        // Rows come from journalEntryRows here and in `next`, so the first part and those added
        // below it look the same. They take the place of any rows in journalTable's result.
        draw: (context) => ({ ...journalTable(data, context), rows: data.transactions.flatMap(journalEntryRows) }),
        next: next(data),
        readWhole: (context) => readWholeJournal(query, context),
        isLedger: true,
      };
    },
  },
  'account-detail': {
    dates: 'period',
    isFiltered: true,
    subject: 'account',
    async read(query) {
      const data = await readAccountPart(query);
      // The dates are taken from the query, not from the answer. The `!` relies on the caller
      // having set both, as a report with `dates: 'period'` needs.
      const [from, to] = [query.get('dateFrom')!, query.get('dateTo')!];
      const { accountNumber, accountName } = data.account;
      const about = { account: joinTexts(accountNumber, accountName, ' '), from, to };
      const next = (after: string | null): ReportPart['next'] => {
        if (after === null) return null;
        return async () => {
          const part = await readAccountPart(query, after);
          // Later parts bring lines alone; the opening balance stands once, above the first part.
          return { rows: part.rows, next: next(part.next) };
        };
      };
      // Shared by screen and paper: the screen's draw puts the first rows into this table, while
      // readWholeAccount takes it as the head and fills in all rows itself.
      const draw = (context: DrawContext) => accountDetailTable(about, context);
      return {
        data,
        draw: (context) => ({ ...draw(context), rows: [openingRow(data.openingBalance), ...data.rows] }),
        next: next(data.next),
        readWhole: (context) => readWholeAccount(query, draw(context)),
        isLedger: true,
      };
    },
  },
  'chart-of-accounts': {
    dates: 'none',
    read: async (query) => {
      const report = await listReport('chart-of-accounts', drawnToday(chartTable))(query);
      // The spread keeps `data` and `draw` of the plain list and adds what lets sections close and
      // rows carry buttons.
      return { ...report, hasFolds: true, buttonsOf: accountButtons };
    },
  },
  'custom-report': {
    dates: 'none',
    setup: customReportSetup,
    read: readCustomReport,
  },
};

/**
 * For rows that stand for an account: both handlers take accountId as given.
 */
function accountButtons({ accountId, label }: ReportRow): TemplateResult {
  // The module for editing is loaded at the first click, whereas the register's comes along with
  // the imports above.
  const edit = async () => (await import('../../../ledger/browser/accounts/account-edit.ts')).editAccount(accountId!);
  const openRegister = () => openAccountRegister(accountId!, label);
  return html`<button type="button" class="btn-link" title="View Register" aria-label="Register of ${label}" @click=${openRegister}>Register</button>
    <button type="button" class="btn-link writes" title="Edit Account" aria-label="Edit ${label}" @click=${edit}>Edit</button>`;
}
