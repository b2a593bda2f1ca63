/*
 * Runs small files, written out as text, through readTransactions and compares the outcome as
 * short strings. The helper cuts the text into cells, passes them on with one shared set of hints,
 * and returns both the transactions that were read and the reasons for those that were not. Hints
 * count only for tables with a single amount column; tables with debit and credit columns, and
 * IIF, are read without them. A changed hint can therefore turn the signs in several tests at
 * once.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { SideHints } from './debit-sides.ts';
import { readTransactions } from './transaction-rows.ts';

/**
 * Names are in lower case here while the samples write "Accounts Receivable" or "Rent". Accounts
 * such as Safe or Fees, which no hint lists, are used below on purpose.
 */
const hints: SideHints = {
  ...{ receivable: ['accounts receivable'], payable: ['trade payables'], bank: ['first bank'] },
  growsWithCredits: ['trade payables', 'sales', 'sales tax'],
  costs: ['rent', 'fuel'],
};

/** Each transaction as its day, its number and its lines. */
function read(text: string, separator = ',') {
  // Cuts at the bare separator and knows no quotes, so an amount like 1,150.00 needs a sample with
  // another separator.
  const rows = text.split('\n').map((row) => row.split(separator));
  const { transactions, unread } = readTransactions(rows, hints);
  // Dividing cents by 100 drops trailing zeros: 1000 cents are expected as "10", not "10.00".
  return {
    read: transactions.map(
      ({ date, num, lines }) =>
        `${date} ${num}: ${lines.map(({ account, cents }) => `${account} ${cents / 100}`).join(', ')}`,
    ),
    reasons: unread.map(({ num, reason }) => `${num}: ${reason}`),
  };
}

test('the whole file tells on which side of a single column debits stand', () => {
  // Both entries get the same pair of amounts, so turning the signs turns the invoice and the
  // journal together.
  const invoice = (debit: string, credit: string) =>
    `Type,Date,Num,Account,Amount\nInvoice,01/15/2026,1,Accounts Receivable,${debit}\nInvoice,01/15/2026,1,Sales,${credit}\n` +
    `General Journal,01/16/2026,2,Rent,${debit}\nGeneral Journal,01/16/2026,2,First Bank,${credit}`;
  const expected = ['2026-01-15 1: Accounts Receivable 10, Sales -10', '2026-01-16 2: Rent 10, First Bank -10'];
  assert.deepEqual(read(invoice('10.00', '-10.00')).read, expected);
  // Here the receivable of the invoice stands at -10.00, so the signs of the whole file are
  // turned, and Rent in the journal comes out at 10 as well.
  assert.deepEqual(read(invoice('-10.00', '10.00')).read, expected);
});

// Without an account column the account comes from the headings above the rows. "Beginning
// Balance" stands in the date column without a digit and beside an amount, so it becomes neither a
// line nor a heading.
test('a report by account shows each growing above 0, and its accounts as headings', () => {
  const report = `Transaction Detail by Account
,Date,Transaction Type,Num,Name,Split,Amount,Balance
Accounts Receivable,,,,,,,
,Beginning Balance,,,,,,50.00
,01/05/2026,Invoice,1,Ann,-Split-,108.00,158.00
,01/06/2026,Invoice,2,Bob,Sales,20.00,178.00
Total for Accounts Receivable,,,,,,128.00,
Sales,,,,,,,
,01/05/2026,Invoice,1,Ann,Accounts Receivable,100.00,100.00
,01/06/2026,Invoice,2,Bob,Accounts Receivable,20.00,120.00
Total for Sales,,,,,,120.00,
Sales Tax,,,,,,,
,01/05/2026,Invoice,1,Ann,Accounts Receivable,8.00,8.00
Total for Sales Tax,,,,,,8.00,`;
  // Rows from three sections meet again in one transaction: 108 - 100 - 8 = 0. Sales and Sales Tax
  // are written above 0 in the report and have to be turned, the receivable not.
  assert.deepEqual(read(report), {
    read: [
      '2026-01-05 1: Accounts Receivable 108, Sales -100, Sales Tax -8',
      '2026-01-06 2: Accounts Receivable 20, Sales -20',
    ],
    reasons: [],
  });
});

// Car has no rows of its own and is still open when Fuel begins, which gives "Car:Fuel"; each
// total then closes its own section. Only Sales needs turning, as 30 - 10 - 20 = 0 shows.
test('firms that write no invoices have other signs of where debits stand', () => {
  const report = `,Date,Transaction Type,Num,Name,Split,Amount,Balance
First Bank,,,,,,,
,01/06/2026,Expense,1,Shell,Fuel,-45.00,-45.00
,01/08/2026,Deposit,2,,-Split-,30.00,-15.00
Total for First Bank,,,,,,-15.00,
Car,,,,,,,
Fuel,,,,,,,
,01/06/2026,Expense,1,Shell,First Bank,45.00,45.00
Total for Fuel,,,,,,45.00,
Total for Car,,,,,,45.00,
Sales,,,,,,,
,01/08/2026,Deposit,2,Ann,First Bank,10.00,10.00
,01/08/2026,Deposit,2,Bob,First Bank,20.00,30.00
Total for Sales,,,,,,30.00,`;
  assert.deepEqual(read(report), {
    read: ['2026-01-06 1: First Bank -45, Car:Fuel 45', '2026-01-08 2: First Bank 30, Sales -10, Sales -20'],
    reasons: [],
  });
  // The same journal with either sign: Rent is among the costs and Trade Payables grows with
  // credits, which leaves one sensible reading.
  const journal = (debit: number) =>
    `Type,Date,Num,Account,Amount\nGeneral Journal,2026-01-06,1,Rent,${debit}\nGeneral Journal,2026-01-06,1,Trade Payables,${-debit}`;
  for (const debit of [45, -45])
    assert.deepEqual(read(journal(debit)).read, ['2026-01-06 1: Rent 45, Trade Payables -45']);
});

// "Total Care" closes no open section and stands alone in its row, so it opens one; "Total Total
// Care" closes it. Opening and closing balances carry an amount and open nothing.
test('a ledger may name its accounts in the column of the dates, and types by where entries come from', () => {
  const ledger = `General Ledger Detail
Date;Source;Description;Reference;Debit;Credit;Running Balance
Accounts Receivable
Opening Balance;;;;70.00;;70.00
5 Jan 2026;Receivable Invoice;Ann;INV-1;1,150.00;;1,220.00
Total Accounts Receivable;;;;1,150.00;0.00;1,150.00
Closing Balance;;;;1,220.00;0.00;
Sales
5 Jan 2026;Receivable Invoice;Ann;INV-1;;1,000.00;(1,000.00)
Total Sales;;;;0.00;1,000.00;
Total Care
5 Jan 2026;Receivable Invoice;Ann;INV-1;;150.00;(150.00)
Total Total Care;;;;0.00;150.00;`;
  assert.deepEqual(read(ledger, ';'), {
    read: ['2026-01-05 INV-1: Accounts Receivable 1150, Sales -1000, Total Care -150'],
    reasons: [],
  });
  // The helper leaves out the type, so the reader is called directly to see that "Receivable
  // Invoice" from the Source column becomes "Invoice".
  const { transactions } = readTransactions(
    ledger.split('\n').map((row) => row.split(';')),
    hints,
  );
  assert.equal(transactions[0]!.type, 'Invoice');
});

test('entries end where they balance, as long as nothing says that they go on', () => {
  // Debits and credits have columns of their own, so no signs are guessed and the cases rest on
  // how rows are grouped. In the case with "(5)" the credits are written below 0 and are added
  // rather than subtracted: 0 + (-5) = -5.
  const heading = 'Type,Date,Num,Name,Account,Debit,Credit\n';
  const cases: [string, string[]][] = [
    // Two checks of one day without numbers.
    [
      'Check,2026-01-05,,Ann,Rent,5,\nCheck,2026-01-05,,Ann,First Bank,,5\nCheck,2026-01-05,,Bob,Rent,7,\nCheck,2026-01-05,,Bob,First Bank,,7',
      ['2026-01-05 : Rent 5, First Bank -5', '2026-01-05 : Rent 7, First Bank -7'],
    ],
    // After its sum an invoice tells what its goods cost.
    [
      'Invoice,2026-01-05,9,Ann,AR,5,\nInvoice,2026-01-05,9,Ann,Sales,,5\nInvoice,2026-01-05,9,Ann,Cost,2,\nInvoice,2026-01-05,9,Ann,Stock,,2',
      ['2026-01-05 9: AR 5, Sales -5, Cost 2, Stock -2'],
    ],
    // Reports that leave out what repeats, with a sum below.
    [
      'Journal,2026-01-05,3,Ann,Rent,5,\n,,,,First Bank,,5\n,,,,,5,5\nJournal,2026-01-06,4,Ann,Rent,6,\n,,,,First Bank,,6',
      ['2026-01-05 3: Rent 5, First Bank -5', '2026-01-06 4: Rent 6, First Bank -6'],
    ],
    // Credits with a minus, nothing as a dash, and an account whose name begins like a sum.
    [
      'Check,2026-01-05,3,Ann,Total Care,5, -\nCheck,2026-01-05,3,Ann,First Bank, -,(5)',
      ['2026-01-05 3: Total Care 5, First Bank -5'],
    ],
    // By account: the two sides stand far apart.
    [
      'Check,2026-01-05,3,Ann,Rent,5,\nCheck,2026-01-06,4,Ann,Rent,6,\nCheck,2026-01-05,3,Ann,First Bank,,5\nCheck,2026-01-06,4,Ann,First Bank,,6',
      ['2026-01-05 3: Rent 5, First Bank -5', '2026-01-06 4: Rent 6, First Bank -6'],
    ],
  ];
  // Comparing the reasons too makes sure that no half of an entry is left over as unread.
  for (const [rows, expected] of cases) assert.deepEqual(read(heading + rows), { read: expected, reasons: [] });
});

// A single row of -5 lacks 5 to balance, so a second line of 5 is added on the split account, or
// on "Other Side" where that cell is empty. This is done for lone rows only.
test('a list names the other side, or none', () => {
  const list =
    'Date,Description,Account,Split Account,Amount\n2026-01-05,Pens,First Bank,Supplies,-5\n2026-01-05,Hm,First Bank,,-6';
  assert.deepEqual(read(list).read, [
    '2026-01-05 : First Bank -5, Supplies 5',
    '2026-01-05 : First Bank -6, Other Side 6',
  ]);
});

test('a list without types has debits above, unless it tells what the bank got and gave', () => {
  const list = (rows: string) => read(`Date,Description,Account,Amount\n${rows}`).read;
  // A lone -5 on a cost may be a refund, so the sign stays as written.
  assert.deepEqual(list('2026-01-05,Refund,Rent,-5'), ['2026-01-05 : Rent -5, Other Side 5']);
  // A cost below 0 beside sales above 0 shows money going out and coming in, so both signs are
  // turned.
  assert.deepEqual(list('2026-01-05,Shop,Rent,-5\n2026-01-06,Ann,Sales,9'), [
    '2026-01-05 : Rent 5, Other Side -5',
    '2026-01-06 : Sales -9, Other Side 9',
  ]);
});

test('an IIF file may have lost its headings', () => {
  // A first cell of TRNS is enough to choose the IIF reader. Without headings the cells are known
  // by their position alone, here with the number 12 in the ninth.
  const rows =
    'TRNS\t7\tCHECK\t1/5/2026\tFirst Bank\tAnn\t\t-5.00\t12\tPens\nSPL\t8\tCHECK\t1/5/2026\tSupplies\tAnn\t\t5.00\t12\tPens\nENDTRNS';
  assert.deepEqual(read(rows, '\t').read, ['2026-01-05 12: First Bank -5, Supplies 5']);
  // With headings the columns may be fewer and stand elsewhere; no column holds a number, so it
  // stays empty.
  const named = `!TRNS\tTRNSTYPE\tDATE\tACCNT\tAMOUNT\n!SPL\tTRNSTYPE\tDATE\tACCNT\tAMOUNT\n!ENDTRNS
TRNS\tDEPOSIT\t1/5/2026\tFirst Bank\t5.00\nSPL\tDEPOSIT\t1/5/2026\tSales\t-5.00\nENDTRNS`;
  assert.deepEqual(read(named, '\t').read, ['2026-01-05 : First Bank 5, Sales -5']);
});

test('what cannot be read is named, and keeps nobody else back', () => {
  // Four checks, of which the first three each fail in another way: a day that February lacks, an
  // amount in words, and 4 - 5 = -1.
  const { read: transactions, reasons } = read(`Type,Date,Num,Account,Debit,Credit
Check,02/30/2026,1,First Bank,,5
Check,01/05/2026,2,First Bank,,five
Check,01/05/2026,3,First Bank,,5
Check,01/05/2026,3,Rent,4,
Check,01/06/2026,4,Rent,4,
Check,01/06/2026,4,First Bank,,4`);
  // Both rows carry 5 with the same sign and add up to 10 either way. The split accounts can't
  // help, since they only complete a transaction of a single row.
  const growing = 'Type,Date,Num,Account,Split,Amount\nSale,2026-01-05,9,Safe,Fees,5\nSale,2026-01-05,9,Fees,Safe,5';
  assert.deepEqual(read(growing).reasons, ['9: Debits and credits differ by 10.00']);
  assert.deepEqual(transactions, ['2026-01-06 4: Rent 4, First Bank -4']);
  assert.deepEqual(reasons, [
    '1: The date "02/30/2026" can\'t be read',
    '2: The amount "five" can\'t be read',
    '3: Debits and credits differ by 1.00',
  ]);
  // Without headings for a date and an amount the whole file is refused with an error, instead of
  // being listed among the unread.
  assert.throws(() => read('Name,Phone\nAnn,1'), /No transactions were found/);
});
