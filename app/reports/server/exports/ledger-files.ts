// General ledger and journal as CSV files with every line, sent while they are read.
import { Readable } from 'node:stream';
import { database } from '../../../frame/server/database.ts';
import type { CompanyCall, Route } from '../../../frame/server/routes.ts';
import { csvCells, tableToCsv, writeCsvRows } from '../../common/report-table.ts';
import { readPeriod } from '../engine/report-scope.ts';
import { readWhole, type WholeLedgerName } from '../ledger/whole-ledgers.ts';

/** They take the parameters of the reports themselves. */
export const ledgerFileRoutes: Route[] = (['general-ledger', 'journal'] as const).map((name) => {
  return { method: 'GET', path: `/api/export/${name}`, handle: (call) => answerCsv(call, name) };
});

function answerCsv(call: CompanyCall, name: WholeLedgerName): Readable {
  const { from, to } = readPeriod(call);
  const fileName = `${name.replace('-', '_')}_${from}_to_${to}.csv`;
  call.reply.type('text/csv; charset=utf-8').header('Content-Disposition', `attachment; filename="${fileName}"`);
  return Readable.from(csvParts(call, name));
}

async function* csvParts(call: CompanyCall, name: WholeLedgerName): AsyncGenerator<string> {
  const { table, parts } = await readWhole(name, database, call, { company: call.company.name });
  yield tableToCsv(table);
  for await (const rows of parts) yield writeCsvRows(rows.map((row) => csvCells(row, table.columns)));
}
