// How fast bank lines get into review, for a company that has years of them already.

import type { BankLine } from '../../app/banking/common/bank-lines.ts';
import { type LineSource, stageBankLines } from '../../app/banking/server/staging/stage-lines.ts';
import { closeDatabase, query, transaction } from '../../app/frame/server/database.ts';
import { register } from '../testing/session.ts';
import { startProcess } from './processes.ts';
import { median, report } from './report.ts';

const lineCount = 10_000;

export async function run(): Promise<void> {
  const { addresses, stop } = await startProcess<{ url: string }>('tools/bench/server.ts');
  const { companyId, get } = await (await register(addresses.url)).createCompany();
  const ledgerAccountId = (await get('/api/accounts')).body[0].id;
  // Each call is one transaction, as its cost belongs to the measured time. The expected count
  // makes sure that a round did the work it is named for.
  const stage = async (source: Partial<LineSource>, lines: BankLine[], expected: number) => {
    const { stagedCount } = await transaction((client) =>
      stageBankLines(client, companyId, { type: 'csv', ledgerAccountId, ...source }, lines),
    );
    if (stagedCount !== expected) throw new Error(`${stagedCount} lines were staged`);
  };
  const feed = { type: 'plaid', accountId: 'feed' } as const;
  // 30,000 lines that are there before the clock starts, from years that no round uses again.
  for (const year of [2017, 2018, 2019]) await stage(feed, makeLines(year, 'a'), lineCount);
  await query('ANALYZE');

  const years = [2020, 2021, 2022, 2023, 2024];
  // The order matters: each "same again" stages nothing only because the round before it staged
  // the same lines. The statement's lines have no ids and another source, so all of them get into
  // review although the feed brought the same dates and amounts.
  const rounds: [string, Partial<LineSource>, string | undefined, number][] = [
    ['10,000 new lines of a feed', feed, 'a', lineCount],
    ['The same again', feed, 'a', 0],
    ['10,000 lines of a statement that the feed has, too', {}, undefined, lineCount],
    ['The same again', {}, undefined, 0],
  ];
  for (const [what, source, idPrefix, expected] of rounds) {
    const times: number[] = [];
    for (const year of years) {
      // Made before the clock starts, so that only the staging is timed.
      const lines = makeLines(year, idPrefix);
      const startedAt = performance.now();
      await stage(source, lines, expected);
      times.push(performance.now() - startedAt);
    }
    report({ what, value: median(times), unit: 'ms', atMost: 1000 });
  }
  await closeDatabase();
  await stop();
}

/** A year of a busy shop. With a prefix each line has an id. */
function makeLines(year: number, idPrefix?: string): BankLine[] {
  return Array.from({ length: lineCount }, (_, index) => {
    const date = new Date(Date.UTC(year, 0, 1 + (index % 365))).toISOString().slice(0, 10);
    const cents = -100 - (index % 997) * 7;
    const lineId = idPrefix && `${idPrefix}${year}-${index}`;
    return { date, cents, description: `CARD PURCHASE ${index % 400} HARBOUR`, lineId, raw: { index, date, cents } };
  });
}
