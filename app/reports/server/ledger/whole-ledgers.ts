// General ledger, journal and the lines of one account from the first to the last, for files and papers. They come part by
// part: a year may be larger than memory.
import type { Runner } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { isDebitIncreaseType } from '../../../ledger/common/account-types.ts';
import { journalFor } from '../../../ledger/server/journal/journal-view.ts';
import { accountDetailRow, accountDetailTable, openingRow } from '../../common/activity-tables.ts';
import {
  joinTexts,
  journalEntryRows,
  journalTable,
  ledgerAccountEnd,
  ledgerAccountStart,
  ledgerLineRow,
  ledgerTable,
} from '../../common/ledger-tables.ts';
import type { LedgerLinePage } from '../../common/ledgers.ts';
import type { ReportRow, ReportTable, TableContext } from '../../common/report-table.ts';
import { type ReportCall, readPeriod } from '../engine/report-scope.ts';
import { ledgerScope, readGeneralLedger, readLinePage, readPlace } from './general-ledger.ts';
import { readJournalPage } from './journal.ts';

/**
 * These bound what is held at once: a part has the rows of one page at most, however long the
 * period is.
 */
const linesAtOnce = 5000;
const entriesAtOnce = 2000;

export interface WholeLedger {
  /** Its head; the rows are those of the parts. */
  table: ReportTable;
  /**
   * Nothing of it is read before someone iterates, and it can be gone through once. The client
   * given to `readWhole` is used until the last part, so it must stay open that long.
   */
  parts: AsyncGenerator<ReportRow[]>;
}

type ReadWhole = (client: Runner, call: ReportCall, context: TableContext) => Promise<WholeLedger>;

/** By the report's name. They take the parameters of the reports themselves. */
const ledgers = { 'general-ledger': readWholeLedger, journal: readWholeJournal, 'account-detail': readWholeAccount };

export type WholeLedgerName = keyof typeof ledgers;

/**
 * Own keys only: a name such as "constructor", which objects inherit, is no ledger.
 */
export const isWholeLedger = (name: unknown): name is WholeLedgerName =>
  typeof name === 'string' && Object.hasOwn(ledgers, name);

export const readWhole = (name: WholeLedgerName, ...request: Parameters<ReadWhole>): Promise<WholeLedger> =>
  ledgers[name](...request);

async function readWholeLedger(...[client, call, context]: Parameters<ReadWhole>): Promise<WholeLedger> {
  // The accounts with their sums are read whole and first, for the head and for the start and end
  // rows; only the lines between these come page by page.
  const ledger = await readGeneralLedger(client, ledgerScope(call), readPeriod(call));
  async function* parts() {
    for (const account of ledger.accounts) {
      yield [ledgerAccountStart(account)];
      for await (const { lines } of linePages(client, call, account.id)) yield lines.map(ledgerLineRow);
      yield [ledgerAccountEnd(account)];
    }
  }
  return { table: ledgerTable(ledger, context), parts: parts() };
}

async function readWholeJournal(...[client, call, context]: Parameters<ReadWhole>): Promise<WholeLedger> {
  const [journal, period] = [journalFor(call.userRole), readPeriod(call)];
  async function* parts() {
    // null marks the end, so the first round needs a text to start from. Each page names the place
    // where the next one begins.
    for (let after: string | null = ''; after !== null; ) {
      const page = await readJournalPage(client, call.companyId, journal, period, readPlace(after), entriesAtOnce);
      yield page.transactions.flatMap(journalEntryRows);
      after = page.next;
    }
  }
  return { table: journalTable({ dateFrom: period.from, dateTo: period.to }, context), parts: parts() };
}

async function readWholeAccount(...[client, call, context]: Parameters<ReadWhole>): Promise<WholeLedger> {
  const accountId = readId(call.query.accountId);
  // Thrown before the generator is made, so the refusal comes before any part has gone out.
  if (accountId === null) throw badRequest('accountId is required');
  const period = readPeriod(call);
  // Asks for a single line because only the account and its opening balance are wanted here.
  // `linePages` reads the lines again from the first, that one included.
  const { account, openingBalance } = await readLinePage(client, ledgerScope(call), accountId, period, null, 1);
  // Settles for every line of the account whether a debit raises or lowers its balance.
  const growsWithDebits = isDebitIncreaseType(account.accountType);
  async function* parts() {
    yield [openingRow(openingBalance)];
    for await (const { lines } of linePages(client, call, account.id))
      yield lines.map((line) => accountDetailRow(line, growsWithDebits));
  }
  const name = joinTexts(account.accountNumber, account.accountName, ' ');
  return { table: accountDetailTable({ account: name, ...period }, context), parts: parts() };
}

/**
 * Pages through the lines of one account, for both the general ledger and the single account. The
 * next page is read only when the consumer asks for it, after the rows of the last were handed on.
 */
async function* linePages(client: Runner, call: ReportCall, accountId: number): AsyncGenerator<LedgerLinePage> {
  const [scope, period] = [ledgerScope(call), readPeriod(call)];
  for (let after: string | null = ''; after !== null; ) {
    const page = await readLinePage(client, scope, accountId, period, readPlace(after), linesAtOnce);
    yield page;
    after = page.next;
  }
}
