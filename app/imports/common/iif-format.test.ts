/*
 * Pins down how IIF text becomes rows, records and then customers, classes, group members, dates
 * and account types. The tests follow that path: splitting comes first, then matching rows to
 * their headings, then the readers of single rows, which get small hand-made rows and headings.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { todayLocal } from '../../frame/common/local-dates.ts';
import {
  detectBankAccount,
  iifRecords,
  mapQBAccountType,
  parseIIFClass,
  parseIIFCustomer,
  parseIIFDate,
  parseIIFGroupMember,
  splitIIFRows,
  unescapeIIFText,
} from './iif-format.ts';
import { parseCombinedAddress } from './written-addresses.ts';

test('Quoted fields keep tabs, line breaks and doubled quotes, and columns keep their places', () => {
  // A quote opens a quoted field only at its start, so those around Old remain text. The
  // exclamation mark after the closing quote still joins the field, the row of blanks disappears,
  // and the quote left open runs to the end of the text.
  const text =
    '!CUST\tNAME\tNOTE\tPHONE1\r\nCUST\tThe "Old" Mill\t"says ""hi""\tand\r\nleaves"!\t555\r\n\t \r\nCUST\tLast\t"open\n';
  assert.deepEqual(splitIIFRows(text), [
    ['!CUST', 'NAME', 'NOTE', 'PHONE1'],
    ['CUST', 'The "Old" Mill', 'says "hi"\tand\r\nleaves!', '555'],
    ['CUST', 'Last', 'open\n'],
  ]);
  assert.equal(unescapeIIFText('one\\r\\ntwo\\nthree\\rfour'), 'one\ntwo\nthree\nfour');
});

test('Rows are read by the headings of their own token', () => {
  // Tokens are compared whole, so CUST doesn't pick up the headings of CUSTNAMEDICT. VEND has no
  // heading row and yields nothing.
  const rows = splitIIFRows('!CUSTNAMEDICT\tINDEX\n!CUST\tNAME\nCUSTNAMEDICT\t4\nCUST\tAna\nVEND\tNobody knows\n');
  assert.deepEqual(
    [...iifRecords(rows)].map(({ token, fields }) => [token, fields[1]]),
    [
      ['CUSTNAMEDICT', '4'],
      ['CUST', 'Ana'],
    ],
  );
});

test('Customers of all layouts get street, city, state and ZIP', () => {
  const customer = (columns: Record<string, string>) => {
    // Cells and headings come from the same object and therefore line up; the first place holds
    // the token, which fieldsByName skips.
    const read = parseIIFCustomer(['CUST', ...Object.values(columns)], ['!CUST', ...Object.keys(columns)]);
    return read && [read.address, read.city, read.state, read.zip_code];
  };
  const expected = ['12 Oak Street', 'Springfield', 'IL', '62701'];
  const layouts: Record<string, string>[] = [
    { BADDR1: 'North Star Bakery', BADDR2: '12 Oak Street', BADDR3: 'Springfield, IL 62701' },
    { BADDR3: '12 Oak Street', BADDR4: 'Springfield, IL  62701' },
    { ADDR1: '12 Oak Street', ADDR3: 'Springfield', ADDR4: 'IL', ADDR5: '62701' },
    { SADDR1: 'Bakery, North Star', SADDR2: '12 Oak Street', SADDR3: 'Springfield il. 62701' },
  ];
  for (const layout of layouts) assert.deepEqual(customer({ NAME: 'North Star Bakery', ...layout }), expected);
  assert.deepEqual(customer({ NAME: 'Ana', BADDR1: 'Ana', BADDR2: 'Rue 4', BADDR3: 'Lyon' }), [
    'Rue 4, Lyon',
    '',
    '',
    '',
  ]);
  assert.equal(customer({ NAME: '', BADDR1: 'x' }), null);
  assert.deepEqual(parseCombinedAddress('12 Oak St Springfield il. 62701-1234'), {
    address: '12',
    city: 'Oak St Springfield',
    state: 'IL',
    zip: '62701-1234',
  });
  assert.equal(parseCombinedAddress('12 Oak Street, Springfield, IL 62701 USA'), null);
});

test('Classes know their parents, and members of groups their quantity', () => {
  // Only a capital Y, trimmed, hides a class, so the small y below leaves it active.
  const readClass = (name: string, hidden: string) =>
    parseIIFClass(['CLASS', name, hidden], ['!CLASS', 'NAME', 'HIDDEN']);
  assert.deepEqual(readClass('" Region:East : Boston"', 'y'), {
    name: 'Boston',
    full_name: 'Region:East : Boston',
    parent_full_name: 'Region:East',
    is_active: true,
  });
  assert.equal(readClass('Boston', ' Y ')?.is_active, false);
  assert.equal(readClass('""', 'N'), null);
  // Empty or unreadable quantities become 1, while a written 0 is kept.
  const quantities = ['1,000', '', 'some', '0', '2.5'].map(
    (quantity) =>
      parseIIFGroupMember(['INVMEMUL', 'Kit', 'Bolt', quantity], ['!INVMEMUL', 'NAME', 'INVITEM', 'QNTY'])?.quantity,
  );
  assert.deepEqual(quantities, [1000, 1, 1, 0, 2.5]);
});

test('Dates of lists: two-digit years, days that run over, and today for what is no date', () => {
  const today = todayLocal();
  // Years below 50 belong to 2000, those from 50 to 99 to 1900. February 30 runs over into March
  // 1, and text without exactly three parts between slashes becomes today.
  const dates = {
    '1/5/49': '2049-01-05',
    '1/5/50': '1950-01-05',
    '"1/5/2024"': '2024-01-05',
    '02/30/2024': '2024-03-01',
    '2024-01-05': today,
    '': today,
    'a/b/c': today,
  };
  for (const [text, date] of Object.entries(dates)) assert.equal(parseIIFDate(text), date, text);
});

test('Account types follow the codes, and only the code makes a bank', () => {
  const codes = {
    '"ccard"': 'Credit Card',
    exinc: 'Other Income',
    EXEXP: 'Expense',
    NONSENSE: 'Other Asset',
    '': 'Other Asset',
  };
  for (const [code, type] of Object.entries(codes)) assert.equal(mapQBAccountType(code), type);
  // The code is compared with its quotes still on, unlike in mapQBAccountType, and the type and
  // name passed along have no influence.
  assert.deepEqual(
    ['Bank', '"BANK"', 'OCASSET'].map((code) => detectBankAccount(code, 'Bank', 'Bank of Ohio')),
    [true, false, false],
  );
});
