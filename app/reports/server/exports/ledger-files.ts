// General ledger and journal as CSV files with every line, sent while they are read.
import { Readable } from 'node:stream';
import { database } from '../../../frame/server/database.ts';
import type { CompanyCall, Route } from '../../../frame/server/routes.ts';
import { csvCells, tableToCsv, writeCsvRows } from '../../common/report-table.ts';
import { readPeriod } from '../engine/report-scope.ts';
import { readWhole, type WholeLedger, type WholeLedgerName } from '../ledger/whole-ledgers.ts';

/** They take the parameters of the reports themselves. */
export const ledgerFileRoutes: Route[] = (['general-ledger', 'journal'] as const).map((name) => {
  return { method: 'GET', path: `/api/export/${name}`, handle: (call) => answerCsv(call, name) };
});

async function answerCsv(call: CompanyCall, name: WholeLedgerName): Promise<Readable> {
  const { from, to } = readPeriod(call);
  // What the ledger refuses is still an answer here; once the file has begun, it would only break off.
  const ledger = await readWhole(name, database, call, { company: call.company.name });
  const fileName = `${name.replace('-', '_')}_${from}_to_${to}.csv`;
  call.reply.type('text/csv; charset=utf-8').header('Content-Disposition', `attachment; filename="${fileName}"`);
  return Readable.from(csvParts(ledger));
}

async function* csvParts({ table, parts }: WholeLedger): AsyncGenerator<string> {
  yield tableToCsv(table);
  for await (const rows of parts) yield writeCsvRows(rows.map((row) => csvCells(row, table.columns)));
}
