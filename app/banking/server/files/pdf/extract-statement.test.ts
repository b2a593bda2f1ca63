/*
 * Builds small statement PDFs row by row, sends them through the whole extraction and compares
 * what comes back as plain lines of text. The first tests run while no model can be reached, so
 * they exercise the reading by rules: days, signs, sections, accounts, the bank and refusals. The
 * last test adds a local HTTP server that plays the language model, stores a key for it and then
 * lets one way of reading after another fail. It leaves that key and the changed environment
 * variable behind, so tests that count on the rules have to run before it.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { test } from 'node:test';
import { startBankCloud } from '../../../../../tools/testing/bank-cloud.ts';
import { releaseAfterTests } from '../../../../../tools/testing/release.ts';
import { startTestServer } from '../../../../../tools/testing/server.ts';
import { type StatementText, storeStatementPdf } from '../../../../../tools/testing/statement-pdf.ts';
import type { PdfStatement } from '../../../common/files/statements.ts';
import { detectBank } from './bank-detection.ts';
import { extractStatementFromPdf } from './extract-statement.ts';

/**
 * One server serves the whole file. The tests call the extraction directly in this process, and
 * only the last one sends a request to the server, to store the key.
 */
const server = await startTestServer();
const owner = await server.register();

/**
 * 'day amount description (memo)' for each line, '?' where the sign is a guess and '!' where it reads like a total, then the
 * date and both balances.
 */
function told({ statementDate, openingBalance, endingBalance, transactions }: PdfStatement): string[] {
  // The rules set both marks only when they are true, so a line without them prints neither '?'
  // nor '!'. Two decimals are forced, which makes a free transfer read '0.00', and an empty memo
  // leaves no brackets: -4.5 with a guessed sign becomes '2027-01-04 -4.50? Coffee'.
  const lines = transactions.map(
    ({ date, amount, description, memo, isSignGuessed, isDoubtful }) =>
      `${date} ${amount.toFixed(2)}${isSignGuessed ? '?' : ''}${isDoubtful ? '!' : ''} ${description}${memo && ` (${memo})`}`,
  );
  // Balances are printed as bare numbers, so 1283.50 reads 1283.5, and one that was not found
  // reads 'null'. They are in the sense of the books: an overdrawn account and what is owed on a
  // card are below 0.
  return [...lines, `${statementDate}: ${openingBalance} → ${endingBalance}`];
}

/**
 * In a row, a number stands before the text it places, so texts of one column have the same or
 * nearly the same number. Many expected signs follow from sums. In the list that both balances
 * settle, 1000 + 500 - 300 - 4.50 - 4.50 is 1191. On the card without signs, -500 + 500 - 80 is
 * -80, which makes the transfer a payment. Where the newest line comes first, the oldest has no
 * balance before it, so its sign stays a guess. Change an amount and the balances have to change
 * with it.
 */
const statements: Record<string, { pdf: StatementText[]; says: string[] }> = {
  'sections, checks side by side, over New Year': {
    pdf: [
      ['First Harbour Bank'],
      ['December 15, 2026 through January 14, 2027'],
      ['Beginning Balance', 300, '$1,000.00'],
      ['Deposits and Additions', 300, '500.00'],
      ['Ending Balance', 300, '$1,283.50'],
      [],
      ['DEPOSITS AND ADDITIONS'],
      ['DATE', 60, 'DESCRIPTION', 400, 'AMOUNT'],
      ['12/31', 60, 'Payroll Harbour Hotel', 400, '$500.00'],
      [60, 'Trace #: 0210009612345'],
      ['Total Deposits and Additions', 400, '$500.00'],
      ['CHECKS PAID'],
      ['1001', 60, '12/20', 120, '45.00', 200, '1002 * ^', 260, '01/07', 320, '120.00'],
      ['ATM & DEBIT CARD WITHDRAWALS'],
      ['01/02', 60, 'Service Charge', 400, '11.50'],
      ['01/05', 60, 'Corner Cafe 17 12/29', 400, '40.00'],
      ['DAILY ENDING BALANCE'],
      ['12/20', 60, '955.00', 160, '12/31', 220, '1,455.00'],
      ['Page 1 of 2'],
    ],
    says: [
      '2026-12-31 500.00 Payroll Harbour Hotel (Trace #: 0210009612345)',
      '2026-12-20 -45.00 Check 1001',
      '2027-01-07 -120.00 Check 1002',
      '2027-01-02 -11.50 Service Charge',
      '2027-01-05 -40.00 Corner Cafe 17 12/29',
      '2027-01-14: 1000 → 1283.5',
    ],
  },
  'columns for money out, money in and the balance': {
    pdf: [
      ['Statement period: January 1-31, 2027'],
      ['Date', 60, 'Description', 260, 'Withdrawals', 340, 'Deposits', 430, 'Balance'],
      ['Jan 01', 60, 'BALANCE FORWARD', 430, '200.00'],
      ['Jan 04', 60, 'COFFEE', 270, '4.50'],
      ['Jan 04', 60, 'E-TRANSFER 10.00', 350, '30.00', 430, '225.50'],
      ['Jan 29', 60, 'MORTGAGE', 270, '300.00', 430, '-74.50'],
      ['Jan 31', 60, 'End balance', 430, '-74.50'],
    ],
    says: [
      '2027-01-04 -4.50 COFFEE',
      '2027-01-04 30.00 E-TRANSFER 10.00',
      '2027-01-29 -300.00 MORTGAGE',
      '2027-01-31: 200 → -74.5',
    ],
  },
  'checks by their day, balances that nobody moved, and sections that go on': {
    pdf: [
      ['Checks'],
      ['Date', 60, 'Check #', 120, 'Amount', 200, 'Date', 260, 'Check #', 320, 'Amount'],
      ['01/08/27', 60, '1001', 120, '-30.00', 200, '01/09/27', 260, '1003*', 320, '-40.00'],
      ['Withdrawals and other debits - continued'],
      ['01/07/27', 60, 'Payment to Ada for "Rent"; Conf# abc123', 400, '-1,100.00'],
      ['Total withdrawals and other debits', 400, '-$1,100.00'],
      ['Date', 60, 'Details', 260, 'Deducted ($)', 400, 'Added ($)', 500, 'Balance ($)'],
      ['Jan 28', 60, 'Direct Deposit, PAYROLL', 400, '500.00'],
      ['Jan 29', 60, 'e-Transfer sent', 260, '54.90', 500, '1,400.00'],
      ['Jan 31', 60, 'Closing totals', 260, '54.90', 400, '500.00'],
    ],
    says: [
      '2027-01-08 -30.00 Check 1001',
      '2027-01-09 -40.00 Check 1003',
      '2027-01-07 -1100.00 Payment to Ada for "Rent"; Conf# abc123',
      '2027-01-28 500.00 Direct Deposit, PAYROLL',
      '2027-01-29 -54.90 e-Transfer sent',
      'null: null → 1400',
    ],
  },
  'only the running balance tells the sign, and the newest line comes first': {
    pdf: [
      ['Account activity as of 31/01/2027'],
      ['30/01/2027', 80, 'Interest', 300, '0.40', 400, '1,095.90'],
      ['15/01/2027', 80, 'Rent received', 300, '1,000.00', 400, '1,095.50'],
      ['04/01/2027', 80, 'Coffee', 300, '4.50', 400, '95.50'],
    ],
    says: [
      '2027-01-30 0.40 Interest',
      '2027-01-15 1000.00 Rent received',
      '2027-01-04 -4.50? Coffee',
      '2027-01-31: null → 1095.9',
    ],
  },
  'only deposits are marked, some of them in a column of its own': {
    pdf: [
      ['Date', 60, 'Description', 300, 'Amount'],
      ['01/05/27', 60, 'HARBOUR HOTEL', 300, '500.00 CR'],
      ['01/06/27', 60, 'HARBOUR HOTEL', 300, '20.00', 350, 'CR'],
      ['01/07/27', 60, 'DEPOSIT FOR THE FLAT', 300, '300.00'],
    ],
    says: [
      '2027-01-05 500.00 HARBOUR HOTEL',
      '2027-01-06 20.00 HARBOUR HOTEL',
      '2027-01-07 -300.00 DEPOSIT FOR THE FLAT',
      'null: null → null',
    ],
  },
  'payments have a column, a day is printed once, and the account is overdrawn': {
    pdf: [
      ['1 January 2027 to 31 January 2027'],
      ['Date', 60, 'Details', 260, 'Payments', 340, 'Receipts', 430, 'Balance'],
      ['1 Jan', 60, 'Balance brought forward', 430, '100.00'],
      [60, 'RENT', 260, '300.00'],
      [60, 'COFFEE', 260, '4.50', 430, '204.50 OD'],
      [60, 'CORNER 17'],
      ['8 Jan 27', 60, 'HARBOUR HOTEL', 340, '50.00', 430, '154.50 OD'],
    ],
    says: [
      '2027-01-01 -300.00 RENT',
      '2027-01-01 -4.50 COFFEE (CORNER 17)',
      '2027-01-08 50.00 HARBOUR HOTEL',
      '2027-01-31: 100 → -154.5',
    ],
  },
  'a list without signs, which both balances settle': {
    pdf: [
      ['Beginning balance on January 1, 2027', 300, '$1,000.00'],
      ['Ending balance on January 31, 2027', 300, '$1,191.00'],
      ['01/05', 60, 'HARBOUR HOTEL', 300, '500.00'],
      ['01/07', 60, 'RENT', 300, '300.00'],
      ['01/08', 60, 'COFFEE', 300, '4.50'],
      ['01/08', 60, 'COFFEE', 300, '4.50'],
    ],
    says: [
      '2027-01-05 500.00 HARBOUR HOTEL',
      '2027-01-07 -300.00 RENT',
      '2027-01-08 -4.50 COFFEE',
      '2027-01-08 -4.50 COFFEE',
      '2027-01-31: 1000 → 1191',
    ],
  },
  'shops that are called like a balance or a total, and transfers to accounts': {
    pdf: [
      ['Beginning balance on January 1, 2027', 300, '$1,000.00'],
      ['Ending balance on January 31, 2027', 300, '$525.00'],
      ['Withdrawals'],
      ['Date', 60, 'Description', 300, 'Amount'],
      ['01/04', 60, 'TO SAVINGS', 300, '300.00'],
      ['01/05', 60, 'TOTAL WINE & MORE', 300, '40.00'],
      ['01/06', 60, 'NEW BALANCE PORTLAND', 300, '90.00'],
      ['01/07', 60, 'NEW BALANCE', 300, '45.00'],
      ['01/31', 60, 'Total withdrawals', 300, '475.00'],
      ['01/31', 60, 'Ending balance', 300, '525.00'],
      ['01/01 to 01/31', 300, '525.00'],
    ],
    says: [
      '2027-01-04 -300.00 TO SAVINGS',
      '2027-01-05 -40.00 TOTAL WINE & MORE',
      '2027-01-06 -90.00 NEW BALANCE PORTLAND',
      '2027-01-07 -45.00! NEW BALANCE',
      '2027-01-31: 1000 → 525',
    ],
  },
  'a list without signs or balances, its amounts ahead of the words': {
    pdf: [
      ['Date', 60, 'Amount', 160, 'Description'],
      ['01/05/27', 60, '500.00', 160, 'CUSTOMER DEPOSIT'],
      ['01/07/27', 60, '300.00', 160, 'HARBOUR HOTEL'],
    ],
    says: ['2027-01-05 500.00? CUSTOMER DEPOSIT', '2027-01-07 -300.00? HARBOUR HOTEL', 'null: null → null'],
  },
  'a card without signs, whose balances show what was paid on it': {
    pdf: [
      ['Statement closing date 01/28/2027'],
      ['Minimum Payment Due', 300, '$25.00'],
      ['Previous Balance', 300, '$500.00'],
      ['New Balance', 300, '$80.00'],
      ['01/05', 60, 'ONLINE TRANSFER', 300, '$500.00'],
      ['01/07', 60, 'HOTEL', 300, '$80.00'],
    ],
    says: ['2027-01-05 500.00 ONLINE TRANSFER', '2027-01-07 -80.00 HOTEL', '2027-01-28: -500 → -80'],
  },
  'deductions, a previous balance with its own day, and a table of which nobody knows what it is': {
    pdf: [
      ['Your previous balance as of 12/18/2026', 300, '$1,000.00'],
      ['Your new balance as of 01/18/2027', 300, '= $1,380.00'],
      ['Deposits and Other Additions'],
      ['Date', 60, 'Amount', 130, 'Description'],
      ['01/15', 60, '500.00', 130, 'Payroll'],
      ['Online and Electronic Banking Deductions', 200, '2 items totaling $105.00'],
      ['Date', 60, 'Amount', 130, 'Description'],
      ['12/28', 60, '45.00', 130, 'HARBOUR ENERGY'],
      ['01/04', 60, '60.00', 130, 'RENT'],
      ['Harbour Rewards Purchases'],
      ['Date', 60, 'Amount', 130, 'Description'],
      ['01/16', 60, '15.00', 130, 'TEA'],
    ],
    says: [
      '2027-01-15 500.00 Payroll',
      '2026-12-28 -45.00 HARBOUR ENERGY',
      '2027-01-04 -60.00 RENT',
      '2027-01-16 -15.00 TEA',
      '2027-01-18: 1000 → 1380',
    ],
  },
  'days behind the words and the amounts': {
    pdf: [
      ['DEC 18/26 - JAN 18/27'],
      ['Description', 200, 'Withdrawals', 300, 'Deposits', 380, 'Date', 440, 'Balance'],
      ['STARTING BALANCE', 380, 'DEC18', 440, '1,000.00'],
      ['COFFEE #17', 200, '4.50', 380, 'DEC28', 440, '995.50'],
      ['PAYROLL', 300, '500.00', 380, 'JAN15', 440, '1,495.50'],
    ],
    says: ['2026-12-28 -4.50 COFFEE #17', '2027-01-15 500.00 PAYROLL', '2027-01-18: 1000 → 1495.5'],
  },
  'a bare 0 in empty columns': {
    pdf: [
      ['January 9, 2027', 300, 'Page 1 of 4'],
      ['Date', 60, 'Description', 300, 'Debits', 380, 'Credits', 460, 'Balance'],
      ['12/28', 60, 'SHELL', 300, '$45.10', 380, '0', 460, '$954.90'],
      ['01/05', 60, 'PAYROLL', 300, '0', 380, '$500.00', 460, '$1,454.90'],
    ],
    says: ['2026-12-28 -45.10 SHELL', '2027-01-05 500.00 PAYROLL', '2027-01-09: 1000 → 1454.9'],
  },
  'a card with days that lead to a remark, and purchases below a heading that nobody knows': {
    pdf: [
      ['Statement Period: Dec 19 2026-Jan 18 2027'],
      ['Minimum Payment Due', 300, '$25.00'],
      ['Credit Limit', 300, '$5,000.00'],
      ['Payments, Credits and Adjustments'],
      ['01/09*', 60, 'AUTOPAY', 300, '-$500.00'],
      ['ADA LOVELACE #1234: Transactions'],
      ['12/28', 60, 'HOTEL', 300, '$23.50'],
      ['1234', 30, '01/02', 60, 'TAXI', 300, '$9.50'],
    ],
    says: ['2027-01-09 500.00 AUTOPAY', '2026-12-28 -23.50 HOTEL', '2027-01-02 -9.50 TAXI', '2027-01-18: null → null'],
  },
  'a card, with columns below each other and a reference beside the amount': {
    pdf: [
      ['Statement closing date 01/28/2027'],
      ['Minimum Payment Due', 300, '$25.00'],
      ['Credit Limit', 300, '$5,000.00'],
      ['Previous Balance $100.00'],
      ['New Balance Total $87.25'],
      ['Payments and Other Credits'],
      ['01/09 01/08 PAYMENT - THANK YOU', 300, '100.00-'],
      ['Purchases and Adjustments'],
      ['01/12'],
      ['01/10'],
      ['CORNER HARDWARE PORTLAND'],
      ['2469216701000123456'],
      ['97.25'],
      ['01/15', 40, '01/14', 80, 'CORNER HARDWARE REFUND 24692167010009', 300, '-10.00'],
      ['01/28', 40, '01/28', 80, '7469216701000123', 180, 'TRANSFER FEE', 300, '0.00'],
    ],
    says: [
      '2027-01-09 100.00 PAYMENT - THANK YOU (2027-01-08)',
      '2027-01-12 -97.25 CORNER HARDWARE PORTLAND (2027-01-10 | 2469216701000123456)',
      '2027-01-15 10.00 CORNER HARDWARE REFUND (2027-01-14 | 24692167010009)',
      '2027-01-28 0.00 TRANSFER FEE (7469216701000123)',
      '2027-01-28: -100 → -87.25',
    ],
  },
};

// Years are part of what is checked. In a period from December 15, 2026 to January 14, 2027, a
// printed 12/31 belongs to 2026 and 01/07 to 2027.
test('statements of banks that nobody knows are read by their days, columns and sections', async () => {
  for (const [name, { pdf, says }] of Object.entries(statements)) {
    // The result is a list with one statement for each account, and the first is compared. Nobody
    // says here whether the account is a card, so that has to come from words on the statement,
    // such as a minimum payment.
    const [statement] = await extractStatementFromPdf(await storeStatementPdf(pdf));
    // The rules return no balances of their own, so the expected ones are those the worker found
    // in the text. Lines keep the order in which they are printed, even with the newest first. The
    // name is the message, because the loop ends at the first case that differs.
    assert.deepEqual(told(statement!), says, name);
    // Makes sure that the rules did the reading. An answer from a model would carry another
    // source, and the comparison above would then prove nothing about days, columns and sections.
    assert.equal(statement!.source, 'text of the PDF');
  }
});

test('a statement of several accounts is one for each, and accounts that are only named begin none', async () => {
  // The account number is printed in groups here, and its last four digits, 2222, become the name
  // of the account. The transfer has no sign, but the balance goes from 50 to 350, so it came in.
  const savings: StatementText[] = [
    ['SAVINGS', 300, 'Account Number: 0001 2345 2222'],
    ['Beginning Balance', 300, '$50.00'],
    ['Ending Balance', 300, '$351.25'],
    ['DATE', 60, 'DESCRIPTION', 300, 'AMOUNT', 400, 'BALANCE'],
    ['12/20', 60, 'Transfer', 300, '300.00', 400, '350.00'],
    ['12/31', 60, 'Interest', 300, '1.25', 400, '351.25'],
  ];
  // Three mentions must not begin a statement: the primary account above the first section, an
  // account 3333 that is only listed with its sum, and the masked number on the second page, which
  // ends in 1111 like the account already being read. Were the last one taken for a new account,
  // the transfer below it would be torn from the coffee above it.
  const pdf: StatementText[] = [
    ['December 1, 2026 through December 31, 2026'],
    ['Primary Account:', 200, '000123451111'],
    ['Account number 000123453333', 300, '$7.00'],
    ['BUSINESS CHECKING', 300, 'Account Number:', 400, '000123451111'],
    ['Beginning Balance', 300, '$1,000.00'],
    ['Ending Balance', 300, '$695.50'],
    ['DATE', 60, 'DESCRIPTION', 300, 'AMOUNT', 400, 'BALANCE'],
    ['12/03', 60, 'Coffee', 300, '-4.50', 400, '995.50'],
    ['Account Number:', 200, 'XXXXXXXX1111', 400, 'Page 2 of 2'],
    ['12/20', 60, 'Transfer', 300, '-300.00', 400, '695.50'],
  ];
  const ofChecking = ['2026-12-03 -4.50 Coffee', '2026-12-20 -300.00 Transfer', '2026-12-31: 1000 → 695.5'];
  // Puts the account ahead of the lines, so that one comparison covers both which account was
  // found and what was read for it.
  const read = async (lines: StatementText[]) =>
    (await extractStatementFromPdf(await storeStatementPdf(lines))).map((statement) => [
      statement.account,
      ...told(statement),
    ]);
  // The period is printed once, above the first account, yet both statements get its last day as
  // their date.
  assert.deepEqual(await read([...pdf, ...savings]), [
    ['1111', ...ofChecking],
    ['2222', '2026-12-20 300.00 Transfer', '2026-12-31 1.25 Interest', '2026-12-31: 50 → 351.25'],
  ]);
  // Without the savings there is one account left, and then the result has no account at all,
  // although its number is printed twice.
  assert.deepEqual(await read(pdf), [[undefined, ...ofChecking]]);
});

test('the bank is known by its name at the top, its routing number or its programs, whatever lines name', async () => {
  // These rows name another bank. In three of the cases 20 empty lines push them below the first
  // 15, where a name no longer counts as a heading. In the first case they follow directly, and
  // the name on the topmost line still wins.
  const rows = Array.from({ length: 20 }, () => '01/05 WELLS FARGO MORTGAGE 300.00');
  // Each case takes away one clue. The name at the top beats a routing number that belongs to
  // another bank; without a name, the routing number beats the software; without both, the
  // software decides. The ten digits of the account are no routing number, since exactly nine are
  // looked for. With no clue left the bank is null.
  const cases: [string[], string, string | null][] = [
    [['PNC Bank, N.A.', 'Routing number 021000021', ...rows], '', 'PNC Bank'],
    [['Account 0012345678', 'Routing number 031000053', ...Array(20).fill(''), ...rows], 'JPMC', 'PNC Bank'],
    [['Account 0012345678', ...Array(20).fill(''), ...rows], 'StmtAPISvc', 'United Bank'],
    [['First Harbour Bank', ...Array(20).fill(''), ...rows], 'PDFKit', null],
  ];
  for (const [texts, software, bank] of cases) assert.equal(detectBank(texts, software), bank, texts[0]);
  // The cases above call the detection alone. This one goes through a real PDF, to see that the
  // bank reaches the finished statement.
  const path = await storeStatementPdf([['Ally Bank'], ['01/05/27', 60, 'Hotel', 300, '80.00']]);
  assert.equal((await extractStatementFromPdf(path))[0]!.bank, 'Ally');
});

test('what cannot be read is refused in words', async () => {
  // A PDF without rows has no text to read, and the refusal explains that to the user as a file of
  // pictures.
  const path = await storeStatementPdf([]);
  // The pattern is matched against the error as a string, which begins with its name. So this also
  // checks that it is a refusal and not some other error with the same words.
  await assert.rejects(extractStatementFromPdf(path), /^Refusal: Could not read the PDF: It holds pictures/);
  // Overwrites the same file with plain text, so the check of the empty PDF has to come first.
  writeFileSync(path, 'Dear bank');
  await assert.rejects(extractStatementFromPdf(path), /^Refusal: Could not read the PDF: Invalid PDF/);
});

test('the model reads long statements in parts, and an answer that is cut off counts as none', async () => {
  const calls: any[] = [];
  // The server below looks at this variable with each request, so changing it later turns the same
  // model into one whose answers are cut off.
  let stopReason = 'end_turn';
  const model = createServer(async (request, response) => {
    const { messages } = (await json(request)) as any;
    calls.push({ key: request.headers.authorization, text: messages[0].content });
    // Later parts repeat the first 30 lines of the statement, and Bus lines are among them. Only
    // what follows the marker is listed, or those days would come back twice. The first part has
    // no marker, so the split leaves it whole.
    const days = [
      ...messages[0].content
        .split('BELOW THIS LINE')
        .at(-1)
        .matchAll(/^01\/(\d\d) Bus/gm),
    ];
    // The amount is a string and the memo is missing on purpose of the check: the reader has to
    // turn '-1.10' into a number and a missing memo into an empty one.
    const transactions = days.map(([, day]) => ({ date: `2027-01-${day}`, description: 'Bus', amount: '-1.10' }));
    // There are words around the JSON, which has to be cut out from its first to its last brace.
    // The opening balance is null and the ending balance is left out; both count as not found.
    const text = `Here it is: ${JSON.stringify({ statementDate: '2027-01-31', openingBalance: null, transactions })}.`;
    response.setHeader('content-type', 'application/json');
    response.end(JSON.stringify({ content: [{ type: 'text', text }], stop_reason: stopReason }));
  }).listen(0, '127.0.0.1');
  releaseAfterTests(() => model.close());
  // Port 0 lets the system choose a free port, which is known only once the server listens.
  await once(model, 'listening');
  // The SDK reads this variable when a client is made, so it has to be set before the extraction
  // asks for one.
  process.env.ANTHROPIC_BASE_URL = `http://127.0.0.1:${(model.address() as AddressInfo).port}`;
  const { status, body } = await owner.post('/api/ai/agent-config', { byo_enabled: true, api_key: 'sk-own-1234' });
  assert.equal(status, 200);
  // The reply may show that there is a key and its last four characters, but not the key itself.
  assert.deepEqual([body.has_key, body.key_last4, 'api_key' in body], [true, '1234', false]);

  // 250 lines need three parts. The two balances count as amounts too, so the first part ends at
  // 110 amounts after 108 Bus lines, the second takes 110 and the third the remaining 32. Days
  // repeat after 28, so equal lines must not be merged. The sums agree: 300 - 250 × 1.10 is 25.
  const days = Array.from({ length: 250 }, (_, index) => `01/${String((index % 28) + 1).padStart(2, '0')}`);
  const path = await storeStatementPdf([
    ['Previous Balance 300.00'],
    ['Ending Balance 25.00'],
    ['Withdrawals'],
    ...days.map((day) => [day, 60, 'Bus', 200, '1.10']),
  ]);
  const read = (await extractStatementFromPdf(path))[0]!;
  assert.equal(read.source, 'AI, own key');
  // Parts are read side by side but joined in their printed order. Comparing all days in order
  // shows that none is lost, doubled or moved where the text was cut.
  assert.deepEqual(
    read.transactions.map((line) => line.date),
    days.map((day) => `2027-01-${day.slice(3)}`),
  );
  // The model gave neither balance, so these come from the scan of the printed text.
  assert.deepEqual([read.openingBalance, read.endingBalance], [300, 25]);
  assert.deepEqual(new Set(calls.map((call) => call.key)), new Set(['Bearer sk-own-1234']));
  // Each part has to carry the head with its balances and the heading of its section, without
  // which the model could not tell that a bare 1.10 is money out.
  assert.ok(calls.every((call) => /Ending Balance 25\.00[\s\S]*Withdrawals/.test(call.text)));

  // From here on the answer with the own key throws, and the extraction turns to the cloud
  // service.
  stopReason = 'max_tokens';
  const cloud = await startBankCloud();
  const answer = { transactions: [{ date: '2027-01-04', description: 'Bus', memo: '', amount: -1.1 }] };
  // The answer has to be planned before the extraction asks for it. It has no date or balances,
  // which is allowed; one line with a day and an amount is enough for it to count.
  cloud.planned.push({ path: '/api/ai/extract-statement', status: 200, body: answer });
  assert.equal((await extractStatementFromPdf(path))[0]!.source, 'AI');
  // Now both ways fail. The cloud call is made without retries, so one planned failure is enough
  // to leave the reading to the rules.
  cloud.planned.push({ path: '/api/ai/extract-statement', status: 500 });
  assert.equal((await extractStatementFromPdf(path))[0]!.source, 'text of the PDF');
});
