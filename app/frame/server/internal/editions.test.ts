/*
 * Runs a real test server with one company and checks what `/api/verticals/visibility` answers for
 * it. The tests write the industry and the bookings straight into the tables with SQL, then read
 * the result over HTTP. They share that company and its row, so the second test has to clear what
 * the first one left.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { startTestServer } from '../../../../tools/testing/server.ts';
import { type Edition, editions } from '../../common/editions.ts';
import { query } from '../database.ts';

const server = await startTestServer();
const owner = await server.register();
const books = await owner.createCompany();

/**
 * Lists every edition in the order of `editions`, so a missing, extra or misplaced key fails as
 * well as a wrong value.
 */
const answerFor = (...used: Edition[]) =>
  Object.entries(editions).map(([edition]) => [edition, used.includes(edition as Edition)]);
const visible = async () => Object.entries((await books.get('/api/verticals/visibility')).body);

test('the industry names the editions that a company uses', async () => {
  // The null row needs the COALESCE in the query, the one in capitals its `lower`, and the last
  // one shows that one industry can name two editions.
  const industries: [string | null, ...Edition[]][] = [
    [null],
    ['Wholesale'],
    ['General Contractor', 'construction'],
    ['TOUR OPERATOR', 'travel_agency'],
    ['Realty Group', 'real_estate'],
    ['Legal services', 'law_firm'],
    ['Childcare', 'preschool'],
    ['Church and early childhood education', 'church', 'preschool'],
  ];
  for (const [industry, ...used] of industries) {
    await query('UPDATE companies SET industry = $1 WHERE id = $2', [industry, books.companyId]);
    assert.deepEqual(await visible(), answerFor(...used), String(industry));
  }
});

test('a first record shows the edition, to its own company only', async () => {
  // The last industry of the test before would still switch on `church` and `preschool`.
  await query('UPDATE companies SET industry = NULL');
  const neighbours = await owner.createCompany('Neighbours');
  const book = (companyId: number) => query('INSERT INTO travel_bookings (company_id) VALUES ($1)', [companyId]);
  await book(neighbours.companyId);
  // The neighbours' booking exists by now, so this fails if the probe for records forgets to
  // compare `company_id`.
  assert.deepEqual(await visible(), answerFor());
  await book(books.companyId);
  assert.deepEqual(await visible(), answerFor('travel_agency'));
});
