// Postings a second beside the same rows written by hand, and how large books may grow before anybody notices.
import { randomUUID } from 'node:crypto';
import { rmSync } from 'node:fs';
import { closeDatabase, query, transaction } from '../../app/frame/server/database.ts';
import { postEntries } from '../../app/ledger/server/journal/journal.ts';
import type { Posting } from '../../app/ledger/server/journal/posting.ts';
import { makeTestFolder } from '../testing/folder.ts';
import { type CompanySession, register } from '../testing/session.ts';
import { fillBooks, type LargeBooks } from './books.ts';
import { measureRate } from './load.ts';
import { type CompanyRange, hasPgbench, measurePgbench } from './pgbench.ts';
import { startProcess } from './processes.ts';
import { format, median, medianMs, report } from './report.ts';

/**
 * Measures posting mostly as a ratio of two rates, taken in turns on the same machine, because a
 * bare number would say as much about the machine as about the code. A range of account ids, read
 * once for each comparison, lets the load pick accounts by arithmetic instead of queries. The
 * hundred companies are registered first and in one go, since that arithmetic needs ids without
 * gaps; the large and the empty company come after them. Bulk posting and reading registers are
 * timed last, against fixed limits.
 */
const connections = 16;
const rounds = 5;
const secondsPerRound = 3;
const companyCount = 100;
const bulkEntryCount = 20_000;

export async function run(): Promise<void> {
  const { addresses, stop } = await startProcess<{ url: string }>('tools/bench/server.ts');
  const { url } = addresses;
  const companies: CompanySession[] = [];
  for (let number = 0; number < companyCount; number++) {
    // The server lets only so many people register from one address, and here all of them do.
    await query('DELETE FROM attempt_counters');
    const owner = await register(url);
    companies.push(await owner.createCompany());
  }
  // The cast promises the compiler one element, so companyCount must be at least 1.
  const [first] = companies as [CompanySession];
  const large = await first.createCompany();
  // First of all: otherwise the server's connections keep the plans that they made for small tables.
  const books = await fillBooks(large.companyId);
  const empty = await first.createCompany();

  // Without pgbench there is nothing to divide by, and the rate is reported alone, with no lower
  // limit.
  const byHand = (await hasPgbench()) ? measurePgbench : null;
  if (!byHand) console.log('pgbench is not installed: postings are counted without the same work by hand.');
  await comparePostings('into one company', url, [first], byHand);
  await comparePostings(`over ${companyCount} companies`, url, companies, byHand);

  await compareWithKeys(url, first);
  await compareWithLargeBooks(url, empty, large);
  await measureBulk(await first.createCompany());
  await measureRegisters(large, books);
  await closeDatabase();
  await stop();
}

async function comparePostings(
  where: string,
  url: string,
  companies: CompanySession[],
  byHand: typeof measurePgbench | null,
): Promise<void> {
  const folder = makeTestFolder();
  const range = await rangeOf(companies);
  const [application, hand] = await inTurns(
    () => measurePostings(url, companies, range),
    async () => {
      // This zero is not used as a divisor: without byHand the function returns before the ratio
      // is worked out.
      if (!byHand) return 0;
      const rate = await byHand(folder, range, secondsPerRound);
      // Its clients quarrel about a company's row and leave versions in hundreds, past which the application would have to read.
      await query('VACUUM companies, accounts');
      return rate;
    },
  );
  rmSync(folder, { recursive: true });
  const what = `Postings ${where}`;
  if (!byHand) return report({ what, value: application, unit: 'a second' });
  // With 900 postings a second against 1,200 by hand the value is 0.75, which lies above the limit
  // of 0.6.
  report({
    what,
    value: application / hand,
    unit: 'of the rate by hand',
    beside: `${format(application)} against ${format(hand)} a second`,
    atLeast: 0.6,
  });
}

/** Forms send a key with what they save, so that it may be sent again. */
async function compareWithKeys(url: string, company: CompanySession): Promise<void> {
  const range = await rangeOf([company]);
  // The key is made anew for each request. A constant one would mark every posting after the first
  // as the same form sent again.
  const [keyedRate, plainRate] = await inTurns(
    () => measurePostings(url, [company], range, () => ({ request_key: randomUUID() })),
    () => measurePostings(url, [company], range),
  );
  report({
    what: 'Postings that carry a request key',
    value: keyedRate / plainRate,
    unit: 'of the rate of those without',
    beside: `${format(keyedRate)} against ${format(plainRate)} a second`,
    atLeast: 0.85,
  });
}

async function compareWithLargeBooks(url: string, empty: CompanySession, large: CompanySession): Promise<void> {
  const [emptyRange, largeRange] = [await rangeOf([empty]), await rangeOf([large])];
  // 2 * 5 - 1 makes nine counted rounds after the one for warming up; an odd number gives the
  // median a middle value.
  const [largeRate, emptyRate] = await inTurns(
    () => measurePostings(url, [large], largeRange),
    () => measurePostings(url, [empty], emptyRange),
    // The two differ by little, and the database tidies up beside them now and then.
    2 * rounds - 1,
  );
  report({
    what: 'Postings into a company with 1,000,000 lines',
    value: largeRate / emptyRate,
    unit: 'of the rate of an empty one',
    beside: `${format(largeRate)} against ${format(emptyRate)} a second`,
    atLeast: 0.9,
  });
}

/** `settle` is waited for, too. */
export async function measureBulk(company: CompanySession, how = '', settle = async () => {}): Promise<void> {
  const range = await rangeOf([company]);
  // The entries are made up before the clock starts. With a single company the position is 0
  // throughout, so only the lines are taken from randomEntry.
  const postings = Array.from({ length: bulkEntryCount }, (): Posting => {
    const { lines } = randomEntry(range);
    return {
      companyId: company.companyId,
      userId: null,
      header: { transaction_date: today, description: 'Imported' },
      lines,
    };
  });
  const startedAt = performance.now();
  // All 20,000 entries go into one transaction, so its commit is part of the measured time, and an
  // error in one entry keeps out the rest.
  await transaction((client) => postEntries(client, postings));
  await settle();
  const seconds = (performance.now() - startedAt) / 1000;
  report({ what: `Posting ${bulkEntryCount} entries in bulk ${how}`.trim(), value: seconds, unit: 's', atMost: 10 });
}

async function measureRegisters(company: CompanySession, books: LargeBooks): Promise<void> {
  // The two accounts differ in how many lines they hold, and each has its own limits for a page
  // and for a search.
  const accounts = [
    { lines: '20,000', id: books.clearingAccountId, pageMs: 20, searchMs: 200 },
    { lines: '500,000', id: books.bankAccountId, pageMs: 100, searchMs: 500 },
  ];
  for (const { lines, id, pageMs, searchMs } of accounts) {
    const address = `/api/register-transactions?accountId=${id}`;
    const search = `${address}&search=${encodeURIComponent(books.rareText)}`;
    const pageTime = await medianMs(15, () => readRegister(company, address));
    report({ what: `First page of a register with ${lines} lines`, value: pageTime, unit: 'ms', atMost: pageMs });
    const searchTime = await medianMs(15, () => readRegister(company, search));
    report({ what: `Search in a register with ${lines} lines`, value: searchTime, unit: 'ms', atMost: searchMs });
  }
}

async function readRegister(company: CompanySession, address: string): Promise<void> {
  const { status, body } = await company.get(address);
  // An empty page would be answered quickly and look like a good result, so it counts as a
  // failure.
  if (status !== 200 || body.transactions.length === 0) throw new Error(`No register: ${JSON.stringify(body)}`);
}

/** Medians of both, measured in turns so that whatever else the machine does meets both. */
export async function inTurns(
  first: () => Promise<number>,
  second: () => Promise<number>,
  count = rounds,
): Promise<[number, number]> {
  const results: [number, number][] = [];
  // Inside the pair the second call starts only when the first has ended, so the two never load
  // the machine together. The loop runs count + 1 times: with the default of 5, six pairs are
  // measured and five counted.
  for (let round = 0; round <= count; round++) results.push([await first(), await second()]);
  // The first round only warms up.
  const counted = results.slice(1);
  return [median(counted.map(([value]) => value)), median(counted.map(([, value]) => value))];
}

/**
 * The day in UTC. The functions above may use it although it is declared here, because they are
 * called only after the module has been loaded.
 */
const today = new Date().toISOString().slice(0, 10);

/** Postings a second through the API, each company's by its own user. */
export function measurePostings(
  url: string,
  companies: CompanySession[],
  range: CompanyRange,
  more = () => ({}),
): Promise<number> {
  // The callback runs once for each request, on whichever connection is free, so accounts and
  // additions such as request keys differ from one posting to the next.
  return measureRate(url, connections, secondsPerRound, () => {
    const { position, lines } = randomEntry(range);
    // The position that chose the accounts also chooses the session. This fits only if the
    // companies are listed by rising id, as rangeOf numbers them in that order.
    const { token, companyId } = companies[position]!;
    return {
      method: 'POST',
      path: '/api/transactions',
      headers: { Authorization: `Bearer ${token}`, 'X-Company-ID': String(companyId) },
      body: { transaction_date: today, description: 'Through the API', lines, ...more() },
    };
  });
}

/**
 * Debits an account in the lower half of a random company's accounts and credits its counterpart
 * in the upper half, so the two are different as long as a company has at least two. With a first
 * id of 1001, 40 accounts each and position 2, the debit falls on 1081 to 1100 and the credit 20
 * higher, on 1101 to 1120. With an odd number the last account is left out.
 */
function randomEntry({ companyCount, firstAccountId, accountsPerCompany }: CompanyRange) {
  const position = randomBelow(companyCount);
  const half = Math.floor(accountsPerCompany / 2);
  const lower = firstAccountId + position * accountsPerCompany + randomBelow(half);
  return {
    position,
    lines: [
      { account_id: lower, debit: 12.34, credit: 0 },
      { account_id: lower + half, debit: 0, credit: 12.34 },
    ],
  };
}

function randomBelow(limit: number): number {
  // Math.random stays below 1, so the result runs from 0 to limit - 1.
  return Math.floor(Math.random() * limit);
}

export async function rangeOf(companies: CompanySession[]): Promise<CompanyRange> {
  const { rows } = await query<{ company_id: number; first: number; count: number }>(
    `SELECT company_id, min(id) AS first, count(*) AS count FROM accounts
     WHERE company_id = ANY ($1) GROUP BY company_id ORDER BY company_id`,
    [companies.map(({ companyId }) => companyId)],
  );
  const [{ company_id: firstCompanyId, first: firstAccountId, count: accountsPerCompany }] = rows as [(typeof rows)[0]];
  // Each company must begin where the one before it ends. If company 7 starts at account 1001 and
  // has 40, company 8 has to start at 1041 and company 9 at 1081. Otherwise randomEntry would pair
  // a session with accounts of another company.
  const isGapless = rows.every(
    ({ company_id, first }, index) =>
      company_id === firstCompanyId + index && first === firstAccountId + index * accountsPerCompany,
  );
  if (!isGapless) throw new Error('The companies or their accounts do not follow each other.');
  return { firstCompanyId, companyCount: rows.length, firstAccountId, accountsPerCompany };
}
