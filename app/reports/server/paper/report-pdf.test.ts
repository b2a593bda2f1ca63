/*
 * Writes two report tables as PDF files, reads their text back page by page, and compares it with
 * what a reader should find on paper. The first table is spelled out by hand and must fill exactly
 * one page, line for line. The second is put together from ledger rows and must run on to further
 * pages with its heads repeated and its lines complete. The tests share no state and can run in
 * either order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readPdf } from '../../../../tools/testing/pdf.ts';
import { ledgerAccountEnd, ledgerAccountStart, ledgerLineRow, ledgerTable } from '../../common/ledger-tables.ts';
import type { ReportRow, ReportTable } from '../../common/report-table.ts';
import { writeReportPdf } from './report-pdf.ts';

/**
 * Three columns of figures and no column of texts, so this is set as a statement on upright paper.
 * Zero and null both occur among the values, as they are written differently: a dash for zero,
 * nothing for null.
 */
const statement: ReportTable = {
  title: 'Income Statement',
  company: 'Lovelace Bakery',
  period: 'January 1 to June 15, 2027',
  basis: 'accrual',
  filters: ['Class: Retail'],
  labelTitle: 'Account',
  columns: [
    { title: '2027', type: 'amount' },
    { title: '2026', type: 'amount' },
    { title: '% Change', type: 'change' },
  ],
  rows: [
    { kind: 'section', label: 'Income', depth: 0, values: [] },
    { kind: 'account', label: 'Bread', number: '4010', depth: 0, values: [118420.5, 0, null] },
    { kind: 'account', label: 'Rye', number: '4011', depth: 1, values: [-360, 6480, -105.6] },
    { kind: 'total', label: 'Total Income', depth: 0, values: [118060.5, 6480, 1721.9] },
    { kind: 'grand', label: 'Net Income', depth: 0, values: [118060.5, 6480, 1721.9] },
  ],
};

test('a statement is drawn with the rows, filters and signs that the screen has', async () => {
  const [page, ...others] = await readPdf(await writeReportPdf(statement, '2027-06-15', 'a4'));
  assert.equal(others.length, 0);
  // The order is that of drawing, so the foot comes last.
  assert.deepEqual(page!.split('\n'), [
    'Lovelace Bakery',
    'Income Statement',
    'January 1 to June 15, 2027, accrual basis, Class: Retail',
    'Account 2027 2026 % Change',
    'Income',
    '4010 Bread 118,420.50 –',
    '4011 Rye –360.00 6,480.00 –105.6%',
    'Total Income 118,060.50 6,480.00 +1721.9%',
    'Net Income $118,060.50 $6,480.00 +1721.9%',
    'Lovelace Bakery · Income Statement Printed Jun 15, 2027 · Page 1 of 1',
  ]);
});

test('a ledger repeats its heads and the account on the next page, and loses no line', async () => {
  const account = {
    ...{ id: 1, accountName: 'Checking', accountNumber: '1010', accountType: 'Bank' },
    ...{ openingBalance: 100, debit: 80, credit: 0, closingBalance: 180 },
  };
  // Each line adds 1 to the opening 100, so that the last balance, 101 + 79, meets the closing
  // 180.
  const lines = Array.from({ length: 80 }, (_, index): ReportRow => {
    const memo = 'Two trays returned by the school kitchen of the Deering district, to be baked again';
    const line = { id: index, transactionId: index, date: '2027-06-01', type: 'Customer Payment', number: `N${index}` };
    return ledgerLineRow({ ...line, name: 'Harbour Hotel', memo, debit: 1, credit: 0, balance: 101 + index });
  });
  const report = {
    dateFrom: '2027-06-01',
    dateTo: '2027-06-15',
    accounts: [account],
    totals: { debit: 80, credit: 0 },
  };
  const rows = [ledgerAccountStart(account), ...lines, ledgerAccountEnd(account)];
  // The rows replace those that ledgerTable made; its title and columns stay.
  const table = { ...ledgerTable(report, { company: 'Lovelace Bakery' }), rows };
  const file = await writeReportPdf(table, '2027-06-15', 'letter');
  const pages = await readPdf(file);
  assert.match(pages[0]!, /1010 Checking Opening balance 100.00/);
  assert.match(pages[1]!, /^Date Type Number Name and Memo Debit Credit Balance\n1010 Checking, continued\n/);
  // Order counts here too: a number that is lost, drawn twice or broken over two lines makes the
  // lists differ.
  assert.deepEqual(
    pages.join('\n').match(/\bN\d+\b/g),
    lines.map((_, index) => `N${index}`),
  );
  // Long texts take no room from dates, which would break.
  assert.equal(pages.join('\n').match(/^06\/01\/2027 /gm)?.length, lines.length);
  assert.match(pages.at(-1)!, /Total 1010 Checking 80.00 0.00 180.00/);
});
