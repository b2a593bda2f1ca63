/*
 * Runs the parsers for QIF, OFX, tables and IIF on small files written out as strings, and
 * compares what they return with expected lines. For most cases `told` first shortens each line to
 * one text, so fields it leaves out, such as `memo` or `reconciled`, go unchecked unless a test
 * names them. The card test sends its tables through `parseTable` and then `readAsCard`, and looks
 * at signs alone. No file is opened and no state is shared, so the tests can run in any order.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { readAsCard } from '../../../common/files/card-lines.ts';
import type { FileLine } from '../../../common/files/statements.ts';
import { parseIif } from './iif.ts';
import { parseOfx } from './ofx.ts';
import { parseQif } from './qif.ts';
import { parseTable } from './table.ts';

/** 'day amount description', '?' where the sign is a guess, and what else the bank says. */
const told = (lines: readonly FileLine[]) =>
  lines.map(({ date, amount, isSignGuessed, description, bankId, checkNumber, account, balance }) =>
    [
      date,
      `${amount}${isSignGuessed ? '?' : ''}`,
      description,
      ...[bankId, checkNumber, account, balance].filter(Boolean),
    ].join(' '),
  );

test('QIF: any way to write a day, lost last marks, and lists that are no bank lines', () => {
  // Each key is a whole file, its value the lines expected. In the first file the last record has
  // no "^" and is closed by the end of the text. In the second, 15/01/2024 can only be day first,
  // so 03/02/99 becomes 3 February. In the third, 02.30.2024 is no calendar day and stays as
  // written, while the category record is dropped despite its date and amount. Only the last file
  // has two accounts, so only there do lines carry an account name.
  const files = {
    "!Account\nNChecking\nTBank\n^\n!Type:Bank\nD1/15'24\nT-1,234.56\nPRent\nN1042\nCR\n^\nT4.50\nD 1/ 5'24\nMDeposit":
      ['2024-01-15 -1234.56 Rent 1042', '2024-01-05 4.5 QIF Transaction'],
    '!Type:CCard\r\nD15/01/2024\r\nU-1.10\r\nT-1.10\r\nPBus\r\nSFares\r\n$-1.10\r\n^\r\nD03/02/99\r\nT2.20-\r\nPBus\r\n^':
      ['2024-01-15 -1.1 Bus', '1999-02-03 -2.2 Bus'],
    '!Type:Bank\nD02.30.2024\nT1.234,56\nPNobody knows when\n^\n!Type:Cat\nNFares\nD1/1/24\nT5.00\n^': [
      '02.30.2024 1234.56 Nobody knows when',
    ],
    '!Account\nNChecking\nTBank\n^\n!Type:Bank\nD1/4/27\nT-9\nPRent\n^\n!Account\nNCard\nTCCard\n^\n!Type:CCard\nD1/5/27\nT-4\nPBus\n^':
      ['2027-01-04 -9 Rent Checking', '2027-01-05 -4 Bus Card'],
  };
  for (const [text, lines] of Object.entries(files)) assert.deepEqual(told(parseQif(text)), lines);
  // Takes the first key, so the file with the rent must stay first in `files`. `told` shows
  // neither the two columns nor the mark "CR" that makes a line reconciled.
  const [rent] = parseQif(Object.keys(files)[0]!);
  assert.deepEqual([rent!.debitAmount, rent!.creditAmount, rent!.reconciled], [1234.56, 0, true]);
});

test('OFX: with and without the ends of values, empty ones, entities and pending lines', () => {
  // The account stands before the transactions, so both lines inherit it, cut to its last four
  // digits, 5678. The date 2027/01/31 fits none of the patterns with separators and is read once
  // all but its digits are removed. STMTTRNP is not STMTTRN, so no record is open when its -9.99
  // is read, and the value is lost on purpose. The second line has no name, so its memo becomes
  // the description.
  const older = `OFXHEADER:100\nCHARSET:1252\n\n<OFX><BANKMSGSRSV1><STMTTRNRS><STMTRS><BANKACCTFROM><ACCTID>0012345678</BANKACCTFROM>
    <BANKTRANLIST><STMTTRN><TRNTYPE>CHECK<DTPOSTED>20270104120000[-5:EST]<TRNAMT>-12.50<FITID>a1<CHECKNUM>1042<NAME>AT&amp;T & Co<MEMO></STMTTRN>
    <STMTTRN><TRNTYPE>INT<DTPOSTED>2027/01/31<TRNAMT>+0.40<FITID>a2<MEMO>Interest
    </STMTTRN></BANKTRANLIST><BANKTRANLISTP><STMTTRNP><TRNAMT>-9.99<NAME>Pending</STMTTRNP></BANKTRANLISTP></STMTRS></STMTTRNRS></BANKMSGSRSV1></OFX>`;
  assert.deepEqual(told(parseOfx(older)), [
    '2027-01-04 -12.5 AT&T & Co a1 1042 5678',
    '2027-01-31 0.4 Interest a2 5678',
  ]);
  // No account stands outside the transaction here, so the 99 of the transfer's other side fills
  // the gap; an account given earlier would have been kept. The day 2027-1-4 lacks the two-digit
  // month and day that the patterns want, and comes back unchanged.
  const newer = `<?xml version="1.0"?><?OFX OFXHEADER="200"?><OFX><STMTTRN><DTPOSTED>2027-1-4</DTPOSTED>
    <TRNAMT>1.250,00</TRNAMT><NAME>Rent</NAME><MEMO>Unit 4</MEMO><BANKACCTTO><ACCTID>99</ACCTID></BANKACCTTO></STMTTRN></OFX>`;
  assert.deepEqual(told(parseOfx(newer)), ['2027-1-4 1250 Rent - Unit 4 99']);
  // A file with a header but no transactions is valid and gives no lines, unlike the blank and
  // foreign texts below, which are refused.
  assert.deepEqual(parseOfx('<OFX></OFX>'), []);
  assert.throws(() => parseOfx(' '), /Invalid QBO file: File is empty/);
  assert.throws(() => parseOfx('Date;Amount'), /missing OFX header/);
});

test('tables: the columns of any bank, by their headings or by what stands in them', () => {
  // Each entry holds a table with "|" between cells, whether it has headings, and the lines
  // expected. Balances settle unmarked amounts: from 95.50 to 595.50 is +500, then to 295.50 is
  // -300, while the first line has no balance before it and stays a guess. A fee counts if the
  // balance shows it: 44.00 - 95.50 = -51.50, which is -50.00 less 1.50. Among withdrawals of
  // 4.50, 4.50 and -4.50 most are above zero, so the last is a reversal; a deposit column holding
  // only -500.00 is turned to 500.
  const tables: [string, boolean, string[]][] = [
    [
      'Checking …78\n\nTransaction Date|Posting Date|Description|Type|Amount|Balance\n01/03/2027|01/04/2027|Coffee|DEBIT|4.50|95.50\n01/15/2027|01/15/2027|Pay|CREDIT|500.00|595.50\nTotal||||495.50|',
      true,
      ['2027-01-04 -4.5 Coffee 95.5', '2027-01-15 500 Pay 595.5'],
    ],
    [
      'Date|Check Number|Details|Withdrawals|Deposits\n13.01.2027|1042|Rent|1.234,50|\n14.01.2027||Refund||20,00',
      true,
      ['2027-01-13 -1234.5 Rent 1042', '2027-01-14 20 Refund'],
    ],
    ['01/04/2027|-4|*||COFFEE 17\n01/05/2027|500.00|*||PAY', false, ['2027-01-04 -4 COFFEE 17', '2027-01-05 500 PAY']],
    [
      'Details|Posting Date|Description|Amount\nDEBIT|04 Jan 2027|COFFEE|4.50\nCREDIT|Jan 5, 2027|PAY|500.00 CR',
      true,
      ['2027-01-04 -4.5 COFFEE', '2027-01-05 500 PAY'],
    ],
    [
      'Date|Payments|Receipts|Text\n20270104|4.50||COFFEE\n20270105||500.00|PAY',
      true,
      ['2027-01-04 -4.5 COFFEE', '2027-01-05 500 PAY'],
    ],
    [
      'Date|Text|Credit Debit Indicator|Amount\n1/4/27|COFFEE|Debit|4.50\n1/5/27|PAY|Credit|500.00\n1/6/27|RENT||300.00',
      true,
      ['2027-01-04 -4.5 COFFEE', '2027-01-05 500 PAY', '2027-01-06 300? RENT'],
    ],
    [
      'Date|Text|Amount|Balance\n1/4/27|COFFEE|4.50|95.50\n1/5/27|PAY|500.00|595.50\n1/6/27|RENT|300.00|295.50',
      true,
      ['2027-01-04 -4.5? COFFEE 95.5', '2027-01-05 500 PAY 595.5', '2027-01-06 -300 RENT 295.5'],
    ],
    [
      '2027-01-04|COFFEE|4.50||95.50\n2027-01-05|PAY||500.00|595.50',
      true,
      ['2027-01-04 -4.5 COFFEE 95.5', '2027-01-05 500 PAY 595.5'],
    ],
    [
      'Transaction Date|Description 1|Description 2|CAD$|USD$\n1/4/2027|PURCHASE - 1234|CAFE 17|-4.50|\n1/5/2027|DEPOSIT||| 20.00',
      true,
      ['2027-01-04 -4.5 PURCHASE - 1234 CAFE 17', '2027-01-05 20 DEPOSIT'],
    ],
    [
      'Date|Transaction|Name|Memo|Status|Amount\n2027-01-04|DEBIT|RENT|Download|Posted|-300.00\n2027-01-05|DEBIT|COFFEE||Pending|-4.50',
      true,
      ['2027-01-04 -300 RENT'],
    ],
    [
      'Konto 17\nBuchungstag|Valuta|Buchungstext|Betrag|Saldo\n04.01.2027|05.01.2027|MIETE|-1.045,10|954,90',
      true,
      ['2027-01-04 -1045.1 MIETE 954.9'],
    ],
    [
      'Account Type|Account Number|Transaction Date|Posting Date|Value Date|Text|Amount\nChequing|0501-1234|1/4/2027|1/4/2027|1/5/2027|COFFEE|-4.50 CAD\nSavings|0501-9876|1/4/2027|1/4/2027|1/4/2027|PAY|A$500.00',
      true,
      ['2027-01-04 -4.5 COFFEE 0501-1234', '2027-01-04 500 PAY 0501-9876'],
    ],
    [
      'Date|Name|Currency|Gross|Fee|Net\n1/4/2027|ANN|USD|100.00|-3.20|96.80\n1/5/2027|BEN|EUR|-50.00|0.00|-50.00',
      true,
      ['2027-01-04 96.8 ANN USD', '2027-01-05 -50 BEN EUR'],
    ],
    [
      'Started Date|Completed Date|Description|Amount|Fee|Balance\n2027-01-03|2027-01-04|COFFEE|-4.50|0.00|95.50\n2027-01-05|2027-01-05|ANN|-50.00|1.50|44.00',
      true,
      ['2027-01-04 -4.5 COFFEE 95.5', '2027-01-05 -51.5 ANN 44'],
    ],
    [
      'Datetime|CheckNumber|Note|Original Amount|Amount (total)|Amount (fee)\n2027-01-04T10:00:00|1042|COFFEE|-$5.00|- $4.50|$0.10\n2027-01-05T10:00:00||PAY||+ $500.00|',
      true,
      ['2027-01-04 -4.5 COFFEE 1042', '2027-01-05 500 PAY'],
    ],
    [
      'Buchungstag|Valuta|Info|Zweck|Betrag\n04.01.27|04.01.27|Gebucht|MIETE JANUAR|-1045,10\n05.01.27|05.01.27|Gebucht|LOHN|500,00',
      true,
      ['2027-01-04 -1045.1 MIETE JANUAR', '2027-01-05 500 LOHN'],
    ],
    ['Date|Text|Net|GST|Amount|Total\n2027-01-04|COFFEE|-4.00|-0.50|-4.50|95.50', true, ['2027-01-04 -4.5 COFFEE']],
    [
      'Date|Description|Card Member|Account #|Amount\n2027-01-04|COFFEE|ANN|-71003|-4.50\n2027-01-05|TAXI|BEN|-71011|-9.00',
      true,
      ['2027-01-04 -4.5 COFFEE', '2027-01-05 -9 TAXI'],
    ],
    [
      'Date|Text|Withdrawals|Deposits\n2027-01-04|FEE|4.50|\n2027-01-05|FEE|4.50|\n2027-01-06|FEE REVERSED|-4.50|\n2027-01-07|PAY||-500.00',
      true,
      ['2027-01-04 -4.5 FEE', '2027-01-05 -4.5 FEE', '2027-01-06 4.5 FEE REVERSED', '2027-01-07 500 PAY'],
    ],
  ];
  for (const [text, hasHeader, lines] of tables) {
    const rows = text.split('\n').map((row) => row.split('|'));
    assert.deepEqual(told(parseTable(rows, hasHeader)), lines);
  }
  // No headings are found, so the columns are guessed from the cells, and neither cell looks like
  // a day or an amount.
  assert.throws(() => parseTable([['Dear', 'bank']], true), /No bank lines were found/);
  // The amount ends in the letter O, not a zero. One such cell refuses the whole file, although
  // the next row could be read.
  const misread = 'Date|Text|Amount\n2027-01-04|COFFEE|4.5O\n2027-01-05|PAY|500.00'.split('\n');
  assert.throws(
    () =>
      parseTable(
        misread.map((row) => row.split('|')),
        true,
      ),
    /“4.5O” of 2027-01-04 cannot be read/,
  );
});

test('a card’s purchases are money out, however its bank writes them', () => {
  // Purchases of 80.00 beside a payment of -500.00 mean that the bank counts the other way round,
  // so every sign is turned. `isTurned` tells of that turn of the whole file, not of any change:
  // in the fourth table the Type column makes 80.00 into -80 while 500.00 stays, and the flag is
  // false.
  const files: [table: string, lines: string[], isTurned: boolean][] = [
    [
      'Date|Description|Amount\n3/3/27|Hotel|80.00\n3/4/27|Hotel refund|-20.00\n3/5/27|AUTOPAY PAYMENT|-500.00',
      ['-80', '20', '500'],
      true,
    ],
    ['Date|Description|Amount\n3/3/27|Hotel|-80.00\n3/5/27|PAYMENT THANK YOU|500.00', ['-80', '500'], false],
    [
      'Date|Description|Type|Amount\n3/3/27|Hotel|Sale|80.00\n3/4/27|Hotel|Return|-20.00\n3/5/27|ONLINE 17|Payment|-500.00',
      ['-80', '20', '500'],
      true,
    ],
    [
      'Date|Description|Type|Amount\n3/3/27|Hotel|Sale|80.00\n3/4/27|Hotel|Return|20.00\n3/5/27|ONLINE 17|Payment|500.00',
      ['-80', '20', '500'],
      false,
    ],
    ['Date|Description|Amount|Balance\n3/3/27|Hotel|80.00|180.00\n3/4/27|Taxi|20.00|200.00', ['-80?', '-20?'], false],
    [
      'Date|Description|Amount\n3/3/27|Hotel|80.00\n3/4/27|Taxi|20.00\n3/5/27|Taxi|-20.00',
      ['-80?', '-20?', '20?'],
      true,
    ],
    ['Date|Description|Amount\n3/3/27|Hotel|80.00\n3/4/27|Taxi|20.00', ['-80?', '-20?'], true],
    ['Date|Description|Debit|Credit\n3/3/27|Hotel|80.00|\n3/5/27|Payment||500.00', ['-80', '500'], false],
  ];
  for (const [text, amounts, isTurned] of files) {
    const read = readAsCard(
      parseTable(
        text.split('\n').map((row) => row.split('|')),
        true,
      ),
    );
    // The table is passed as the message, so a failure names the case that broke.
    assert.deepEqual(
      [read.lines.map((line) => `${line.amount}${line.isSignGuessed ? '?' : ''}`), read.isTurned],
      [amounts, isTurned],
      text,
    );
  }
});

test('IIF: the first row of each transaction is the bank line', () => {
  // The !SPL row has headings of its own, which must not replace those of !TRNS.
  const rows = ['!TRNS\tTRNSTYPE\tDATE\tACCNT\tNAME\tAMOUNT\tDOCNUM\tMEMO', '!SPL\tACCNT\tAMOUNT', '!ENDTRNS'];
  // The quotes keep the comma inside the amount and are removed in parsing. Were the SPL row read
  // as well, the purchase would appear twice.
  const text = [...rows, 'TRNS\tCHECK\t1/4/27\tChecking\tCafe\t"-1,004.50"\t1042\t', 'SPL\tMeals\t1004.50', 'ENDTRNS'];
  // The memo is empty, so the description is made from the type, "QB CHECK". The account is given
  // even though there is only one.
  assert.deepEqual(told(parseIif(text.join('\r\n'))), ['2027-01-04 -1004.5 QB CHECK 1042 Checking']);
});
