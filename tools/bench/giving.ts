// How fast a large church sees its giving and what is left of its restrictions, and posts a full offering.
import { closeDatabase, query } from '../../app/frame/server/database.ts';
import { openChurch } from '../testing/church.ts';
import { type CompanySession, register } from '../testing/session.ts';
import { startProcess } from './processes.ts';
import { median, medianMs, report } from './report.ts';
import { settleBooks } from './settle.ts';

/**
 * Each entry has two lines, a debit and a credit, which makes 1,000,000 lines.
 */
const entryCount = 500_000;
const taggedCount = 20_000;
const memberCount = 5000;
/**
 * One gift a week for 260 weeks is about five years. For 5,000 members that makes 1,300,000 gifts.
 */
const giftsOfEach = 260;
const envelopes = 500;
/**
 * Last year is over and lies wholly within the five years that are filled, so its statements cover
 * a full year of gifts whatever the day of the run.
 */
const year = new Date().getFullYear() - 1;

export async function run(): Promise<void> {
  const { addresses, stop } = await startProcess<{ url: string }>('tools/bench/server.ts');
  const owner = await register(addresses.url);
  const books = await owner.createCompany();
  const { bank, general, missions } = await openChurch(books);
  // The report below speaks of 20 restrictions. That holds only as long as openChurch brings three
  // of its own.
  for (let number = 1; number <= 17; number += 1)
    await books.post('/api/donor-restrictions', { name: `Purpose ${number}`, restriction_type: 'purpose' });
  // The restrictions have to exist by now, because fillBooks spreads its tags over those it finds.
  // Settling comes after both fills, so that it covers all the rows.
  await fillBooks(books.companyId, bank);
  await fillGiving(books.companyId, general);
  await settleBooks();

  // Each path is asked nine times, and the median is reported. An answer that is an error throws,
  // so a quick refusal cannot pass for a quick report.
  const measure = async (what: string, path: string, atMost: number) =>
    report({ what, value: await medianMs(9, () => expectSuccess(books.get(path))), unit: 'ms', atMost });
  await measure('What is left of 20 restrictions', '/api/donor-restrictions', 120);
  await measure(`${memberCount} members with their giving`, `/api/church/members?year=${year}`, 250);
  await measure("Preview of a year's statements", `/api/contribution-statements/preview?year=${year}`, 250);
  await measureOffering(books, bank, [general, missions]);
  await closeDatabase();
  await stop();
}

/**
 * Takes the promise of an answer and returns its body. A status of 300 or more becomes an error
 * with the start of the body, which stops the whole part.
 */
async function expectSuccess(answer: ReturnType<CompanySession['get']>): Promise<any> {
  const { status, body } = await answer;
  if (status >= 300) throw new Error(`${status}: ${JSON.stringify(body).slice(0, 300)}`);
  return body;
}

/**
 * The batch is made once, outside the measured time. After that only the posting is timed, nine
 * times over on the same batch.
 */
async function measureOffering(books: CompanySession, bank: number, funds: readonly number[]): Promise<void> {
  const { rows } = await query<{ id: number }>('SELECT id FROM donors WHERE company_id = $1 ORDER BY id LIMIT $2', [
    books.companyId,
    envelopes,
  ]);
  // The funds take turns by place: even places go to the general fund, odd ones to missions. 500
  // gifts of 20 make an offering of 10,000, half of it for each fund.
  const gifts = rows.map(({ id }, place) => ({ donor_id: id, fund_id: funds[place % funds.length], amount: 20 }));
  const { id } = await expectSuccess(
    books.post('/api/church/batches', { batch_date: `${year}-06-01`, deposit_account_id: bank, gifts }),
  );
  const times: number[] = [];
  for (let run = 0; run < 9; run += 1) {
    const startedAt = performance.now();
    await expectSuccess(books.post(`/api/church/batches/${id}/post`));
    times.push(performance.now() - startedAt);
    // Taking the posting back lets the next run post the same batch again. It happens after the
    // time is taken, so it is not part of the result.
    await expectSuccess(books.post(`/api/church/batches/${id}/unpost`));
  }
  report({ what: `Posting ${envelopes} envelopes`, value: median(times), unit: 'ms', atMost: 500 });
}

/** Past the posting core: a journal of 1,000,000 lines, of which each restriction has its share. */
async function fillBooks(companyId: number, bank: number): Promise<void> {
  // The dates go back up to 1,824 days from today, and the amounts run from 10 to 99. Each entry
  // debits the bank and credits one income or expense account with the same amount, so the books
  // balance. Arrays begin at 1 in PostgreSQL, hence the 1 before the remainder: with 8 accounts,
  // entry 17 gets the second.
  await query(
    `WITH income AS (
       SELECT array_agg(id) AS ids FROM accounts WHERE company_id = $1 AND account_type IN ('Income', 'Expense')
     ), entry AS (
       INSERT INTO transactions (company_id, transaction_date, total_amount)
       SELECT $1, current_date - (number % 1825)::integer, 10 + number % 90 FROM generate_series(1, $3::integer) number
       RETURNING id, transaction_date, total_amount
     )
     INSERT INTO transaction_entries (company_id, transaction_id, transaction_date, account_id, debit, credit)
     SELECT $1, entry.id, transaction_date, line.* FROM entry, income, LATERAL (VALUES
       ($2::integer, total_amount, 0), (ids[1 + entry.id % cardinality(ids)], 0, total_amount)
     ) line (account_id, debit, credit)`,
    [companyId, bank, entryCount],
  );
  // The 20,000 entries with the lowest ids get one restriction each, chosen by the remainder of
  // the id. With 20 restrictions that is about 1,000 for each. One dimension is used for all the
  // tags, so the restrictions have to share it.
  await query(
    `WITH restriction AS (
       SELECT array_agg(id) AS ids, min(dimension_id) AS dimension FROM tracking_dimension_values
       WHERE company_id = $1 AND legacy_kind = 'donor_restriction'
     ), entry AS (SELECT id FROM transactions WHERE company_id = $1 ORDER BY id LIMIT $2)
     INSERT INTO tracking_assignments (company_id, entity_type, entity_id, dimension_id, value_id)
     SELECT $1, 'transaction', entry.id, dimension, ids[1 + entry.id % cardinality(ids)] FROM entry, restriction`,
    [companyId, taggedCount],
  );
}

async function fillGiving(companyId: number, fundId: number): Promise<void> {
  // The members come first, because the gifts below are made from the rows of this table.
  await query(
    `INSERT INTO donors (company_id, donor_name) SELECT $1, 'Household ' || number FROM generate_series(1, $2::integer) number`,
    [companyId, memberCount],
  );
  // Each member is joined with each number from 0 to 259. The number sets the week and the
  // remainder of the donor's id the day within it: for donor 10 and number 2 the gift is 14 + 3 =
  // 17 days old and amounts to 12.
  await query(
    `INSERT INTO contribution_details (company_id, donor_id, contribution_date, amount, church_fund_id)
     SELECT $1, donor.id, current_date - (7 * number + donor.id % 7)::integer, 10 + number % 90, $2
     FROM generate_series(0, $3::integer - 1) number, donors donor WHERE company_id = $1`,
    [companyId, fundId, giftsOfEach],
  );
}
