// How fast bank lines are matched and accepted, in a company with 1,000,000 journal lines and 5,000 lines that wait.
import type { BankLine } from '../../app/banking/common/bank-lines.ts';
import { stageBankLines } from '../../app/banking/server/staging/stage-lines.ts';
import { addDays } from '../../app/frame/common/dates.ts';
import { closeDatabase, query, transaction } from '../../app/frame/server/database.ts';
import { register } from '../testing/session.ts';
import { fillBooks } from './books.ts';
import { filledCompany } from './filled-company.ts';
import { startProcess } from './processes.ts';
import { medianMs, report } from './report.ts';

/**
 * Times the life of waiting bank lines through the API: listing them, looking for them in the
 * books, running rules over them and accepting them. The steps build on each other, as the rules
 * must exist before the run, and only lines that the run has matched are accepted. The generated
 * lines also serve the measurement in the browser, which imports them from here.
 */
export const lineCount = 5000;
const acceptedCount = 1000;
const today = new Date().toISOString().slice(0, 10);

export async function run(): Promise<void> {
  const { addresses, stop } = await startProcess<{ url: string }>('tools/bench/server.ts');
  const { company, books } = await filledCompany(await register(addresses.url), fillBooks);
  const { companyId } = company;
  const { bankAccountId: ledgerAccountId, clearingAccountId: account_id } = books;
  await transaction((client) =>
    stageBankLines(client, companyId, { type: 'csv', ledgerAccountId }, Array.from({ length: lineCount }, makeLine)),
  );
  await query('ANALYZE pending_transactions');
  const send = async (path: string, body: object = {}) => {
    const answer = await company.post(`/api/${path}`, body);
    if (answer.status >= 400) throw new Error(`${path}: ${JSON.stringify(answer.body)}`);
    return answer.body;
  };
  const matching = (path: string, body?: object) => send(`transaction-matching/${path}`, body);

  const list = () => company.get('/api/transaction-matching/pending');
  report({ what: '5,000 waiting lines', value: await medianMs(5, list), unit: 'ms', atMost: 300 });
  // Called once outside the measurement, to print how many lines it finds.
  const first = await matching('detect-existing');
  console.log(`  ${first.matchesFound} of ${first.checked} lines are in the books already`);
  const detect = () => matching('detect-existing');
  report({ what: 'Detection over them', value: await medianMs(5, detect), unit: 'ms', atMost: 200 });

  for (let number = 0; number < 200; number += 1) {
    // Every fourth rule is a regular expression, which makes 50 of them beside 150 plain texts.
    // The \b and the closing space keep the rule for shop 4 from taking shop 40. The lines name
    // 250 shops with 20 lines each, so the 1,000 lines of shops 200 to 249 have no rule of their
    // own.
    const conditions =
      number % 4 === 0
        ? { description_matches: `shop ${number}\\b.*harbour` }
        : { description_contains: `SHOP ${number} ` };
    await send('matching-rules', { name: `Rule ${number}`, conditions, account_id });
  }
  const startedAt = performance.now();
  const { stats } = await matching('run-matching');
  report({ what: 'A run with 200 rules', value: performance.now() - startedAt, unit: 'ms', atMost: 2000 });
  console.log(`  ${JSON.stringify(stats)}`);

  // Asks for 1,020 lines: 20 to spend on accepting single ones, and 1,000 for the batch.
  const { rows } = await query<{ id: number }>(
    `SELECT id FROM pending_transactions WHERE company_id = $1 AND match_stage = 'rule_matched' ORDER BY id LIMIT $2`,
    [companyId, acceptedCount + 20],
  );
  const ids = rows.map((line) => line.id);
  // splice takes the ids out of the list, so no line is sent for acceptance twice.
  const accept = (count: number) =>
    matching('confirm', { action: 'accept', pending_transaction_ids: ids.splice(0, count) });
  report({ what: 'One line accepted', value: await medianMs(9, () => accept(1)), unit: 'ms', atMost: 50 });
  const begunAt = performance.now();
  const { confirmed } = await accept(acceptedCount);
  // The label shows the number that the server confirmed, not the number asked for.
  report({ what: `${confirmed} lines accepted at once`, value: performance.now() - begunAt, unit: 'ms', atMost: 5000 });
  await closeDatabase();
  await stop();
}

/** Half a year of a busy company. One line in ten has an amount that the books are full of, none of them on the last day. */
export function makeLine(_: unknown, index: number): BankLine {
  // Indexes ending in 5 get one of nine round amounts: 5 gives -1,500 cents and 85 gives -9,500.
  // All others get an amount of their own, -10,001 for index 0 and -10,008 for index 1, always
  // beyond the round ones.
  const cents = index % 10 === 5 ? -1000 - (index % 90) * 100 : -10_001 - index * 7;
  return { date: addDays(today, -(index % 180)), cents, description: `POS DEBIT SHOP ${index % 250} HARBOUR ${index}` };
}
