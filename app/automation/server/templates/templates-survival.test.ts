// Two servers make what is due, people press every button, and the database is killed in between. Each date of a template has
// one document afterwards. SURVIVAL_ROUNDS lets it go on for longer.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { setTimeout as delay } from 'node:timers/promises';
import { openBooks, readBalances } from '../../../../tools/testing/books.ts';
import { useOwnPostgres } from '../../../../tools/testing/own-postgres.ts';
import { randomNumbers } from '../../../../tools/testing/random-numbers.ts';
import { releaseAfterTests } from '../../../../tools/testing/release.ts';
import { type CompanySession, register } from '../../../../tools/testing/session.ts';
import { areas } from '../../../areas.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { isConnectionError, query } from '../../../frame/server/database.ts';
import { startServer } from '../../../frame/server/internal/server.ts';
import type { ListedTemplate } from '../../common/templates.ts';
import { processMemorizedTransactions } from './processing.ts';

const rounds = Number(process.env.SURVIVAL_ROUNDS ?? 1);
/**
 * Five people with 40 steps make 200 steps a round, so the database is killed after about 100.
 */
const stepsInRound = 40;
const people = 5;
const path = '/api/memorized-transactions';

/**
 * The test kills this database, so it must not be one that other tests use.
 */
const postgres = await useOwnPostgres();
const server = await startServer({ areas, port: 0, host: '127.0.0.1' });
releaseAfterTests(() => server.close());

test('each date of a template has one document, whoever makes it', async () => {
  const user = await register(server.url);
  const books = await user.createCompany();
  const { accounts } = await openBooks(books.companyId);
  // Daily from 21 days ago gives 22 dates up to today for a template, enough that runs and buttons
  // compete for the same ones.
  const start = addDays(todayLocal(), -21);
  for (const name of ['Rent', 'Phone', 'Cleaning']) {
    const entries = [
      { account_id: accounts.Rent, debit: 10, credit: 0 },
      { account_id: accounts.Checking, debit: 0, credit: 10 },
    ];
    const template = { transaction_type: 'transaction', template_name: name, frequency: 'daily', start_date: start };
    const answer = await books.post(path, {
      ...template,
      auto_create: true,
      template_data: { description: name, entries },
    });
    assert.equal(answer.status, 201);
  }
  for (let round = 0; round < rounds; round += 1) {
    let steps = 0;
    const work = Array.from({ length: people }, async (_, person) => {
      // Seeds are 1 to 5 in the first round and 101 to 105 in the second, so no two people make
      // the same choices. The choices repeat from run to run, the timing does not.
      const random = randomNumbers(100 * round + person + 1);
      for (let step = 0; step < stepsInRound; step += 1, steps += 1) await press(books, random, accounts);
    });
    // The count is shared by all five, so the crash comes while their requests are still under
    // way.
    while (steps < (people * stepsInRound) / 2) await delay(5);
    await postgres.crash();
    await postgres.start();
    // Everyone has to finish before the check, or a document still being made would be counted
    // halfway.
    await Promise.all(work);
    await check(books.companyId);
  }
});

async function press(
  books: CompanySession,
  random: (limit: number) => number,
  accounts: Record<string, number>,
): Promise<void> {
  const listed = await books.get(path);
  // Without the pause a person would use up the remaining steps while the database is down.
  if (listed.status === 503) return void (await delay(20));
  const templates: ListedTemplate[] = listed.body;
  const template = templates[random(templates.length)]!;
  const one = `${path}/${template.id}`;
  // The date as this person saw it. Someone else may have used it before the button is pressed,
  // and the answer is then 409.
  const expected_date = template.calculated_dates.invoice_date;
  const buttons = [
    () => books.post(`${path}/process-now`),
    runOfOtherServer,
    () => books.post(`${one}/create-now`, { expected_date }),
    () => books.post(`${one}/missed`, { action: 'create' }),
    () => books.put(one, { ...template, status: template.status === 'active' ? 'ended' : 'active' }),
    async () => {
      // A person fills in a form: the entry is saved first and reported to the template second, in
      // two requests that a crash can separate. It has no description, so the check does not count
      // it among those made by the template.
      const entries = [
        { accountId: accounts.Rent, debitAmount: 10 },
        { accountId: accounts.Checking, creditAmount: 10 },
      ];
      const { status, body } = await books.post('/api/transactions', { transactionDate: expected_date, entries });
      // Passes a refusal on to the assertion below; without an id there is nothing to report to
      // the template.
      if (status !== 201) return { status, body };
      const form = { transaction_date: expected_date, expected_date, document_id: body.id };
      return books.post(`${one}/advance-next-date`, form);
    },
  ];
  const { status, body } = await buttons[random(buttons.length)]!();
  // Done, overtaken by someone else, or no database: these three are expected here. Any other
  // status fails the test and shows its body.
  assert.ok([200, 409, 503].includes(status), JSON.stringify(body));
}

/** Its job does the same at the same time. */
async function runOfOtherServer() {
  // Called directly and without a company, so it runs beside the server's own requests. A lost
  // connection is expected after the crash; other errors fail the test.
  const failed = await processMemorizedTransactions().catch((error) => {
    if (!isConnectionError(error)) throw error;
  });
  return { status: 200, body: failed };
}

async function check(companyId: number): Promise<void> {
  await readBalances(companyId);
  // The LEFT JOIN keeps history whose document is missing, so that "there" falls below "made". A
  // date made twice gives, say, 23 made for 22 dates. A document saved without its history raises
  // by_template above noted. The last column compares the template's own dates with its history:
  // the next date must be the day after the last one made.
  const { rows } = await query(
    `SELECT template_name, count(*) AS made, count(DISTINCT occurrence_date) AS dates, count(entry.id) AS there,
       (SELECT count(*) FROM transactions WHERE company_id = $1 AND description = template_name) AS by_template,
       count(*) FILTER (WHERE entry.description = template_name) AS noted,
       max(occurrence_date) = last_created_date
         AND (template_data ->> 'original_invoice_date')::date = last_created_date + 1 AS is_behind
     FROM memorized_transactions template
       JOIN memorized_transaction_history ON memorized_transaction_id = template.id
       LEFT JOIN transactions entry ON entry.id = document_id
     WHERE template.company_id = $1 GROUP BY template.id`,
    [companyId],
  );
  // A template without any history drops out of the inner join, so three rows also mean that each
  // template made something.
  assert.equal(rows.length, 3);
  for (const row of rows) {
    // Counts arrive as strings and are compared as such; the sum below has to convert them.
    assert.deepEqual(
      [row.dates, row.there, row.noted, row.is_behind],
      [row.made, row.made, row.by_template, true],
      row.template_name,
    );
  }
  // One of them may have been paused most of the time.
  assert.ok(rows.reduce((sum, row) => sum + Number(row.made), 0) > 10, 'documents were made');
}
