// General ledger and journal as CSV files with every line, sent while they are read: a year may be larger than memory.
import { Readable } from 'node:stream';
import { database } from '../../../frame/server/database.ts';
import type { CompanyCall, Route } from '../../../frame/server/routes.ts';
import {
  journalEntryRows,
  journalTable,
  ledgerAccountEnd,
  ledgerAccountStart,
  ledgerLineRow,
  ledgerTable,
} from '../../common/ledger-tables.ts';
import { csvCells, type ReportRow, type ReportTable, tableToCsv, writeCsvRows } from '../../common/report-table.ts';
import { readPeriod } from '../engine/report-scope.ts';
import { ledgerScope, readGeneralLedger, readLinePage, readPlace } from '../ledger/general-ledger.ts';
import { readJournalPage } from '../ledger/journal.ts';

const linesAtOnce = 5000;
const entriesAtOnce = 2000;

/** They take the parameters of the reports themselves. */
export const ledgerFileRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/export/general-ledger',
    handle: (call) => answerCsv(call, 'general_ledger', ledgerParts(call)),
  },
  { method: 'GET', path: '/api/export/journal', handle: (call) => answerCsv(call, 'journal', journalParts(call)) },
];

function answerCsv(call: CompanyCall, name: string, parts: AsyncGenerator<string>): Readable {
  const { from, to } = readPeriod(call);
  call.reply
    .type('text/csv; charset=utf-8')
    .header('Content-Disposition', `attachment; filename="${name}_${from}_to_${to}.csv"`);
  return Readable.from(parts);
}

const rowsToCsv = (rows: readonly ReportRow[], { columns }: ReportTable) =>
  writeCsvRows(rows.map((row) => csvCells(row, columns)));

async function* ledgerParts(call: CompanyCall): AsyncGenerator<string> {
  const [period, scope] = [readPeriod(call), ledgerScope(call)];
  const ledger = await readGeneralLedger(database, scope, period);
  const table = ledgerTable(ledger, { company: call.company.name });
  yield tableToCsv(table);
  for (const account of ledger.accounts) {
    yield rowsToCsv([ledgerAccountStart(account)], table);
    for (let after: string | null = ''; after !== null; ) {
      const page = await readLinePage(database, scope, account.id, period, readPlace(after), linesAtOnce);
      yield rowsToCsv(page.lines.map(ledgerLineRow), table);
      after = page.next;
    }
    yield rowsToCsv([ledgerAccountEnd(account)], table);
  }
}

async function* journalParts(call: CompanyCall): AsyncGenerator<string> {
  const period = readPeriod(call);
  const table = journalTable({ dateFrom: period.from, dateTo: period.to }, { company: call.company.name });
  yield tableToCsv(table);
  for (let after: string | null = ''; after !== null; ) {
    const page = await readJournalPage(database, call.companyId, period, readPlace(after), entriesAtOnce);
    yield rowsToCsv(page.transactions.flatMap(journalEntryRows), table);
    after = page.next;
  }
}
