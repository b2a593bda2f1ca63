// Two years of the same books, as different products and people write them: whatever the form, each account and each party ends
// every month with what an independent sum says.
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { utils, write } from '@e965/xlsx';
import { readBalances } from '../../../tools/testing/books.ts';
import { type OtherEntry, openBalances, trialBalance } from '../../../tools/testing/other-product.ts';
import { randomNumbers } from '../../../tools/testing/random-numbers.ts';
import { startTestServer } from '../../../tools/testing/server.ts';
import { query } from '../../frame/server/database.ts';

const owner = await (await startTestServer()).register();

const chart: Record<string, string> = {
  'Volksbank, Köln': 'Bank',
  Visa: 'Credit Card',
  'Accounts Receivable': 'Accounts Receivable',
  'Accounts Payable': 'Accounts Payable',
  'Sales Tax': 'Other Current Liability',
  'Truck Loan': 'Long-Term Liability',
  "Owner's Equity": 'Equity',
  Sales: 'Income',
  Fuel: 'Expense',
  Rent: 'Expense',
};
const grows = (account: string) =>
  ['Credit Card', 'Accounts Payable', 'Other Current Liability', 'Long-Term Liability', 'Equity', 'Income'].includes(
    chart[account]!,
  );
const [bank, receivable, payable] = ['Volksbank, Köln', 'Accounts Receivable', 'Accounts Payable'];
const customers = ['Müller & Söhne', 'Ann "Annie" Lee', 'Bob, Inc.'];
const vendors = ['Paper Co', 'Shell'];

function makeBooks(random: (limit: number) => number): OtherEntry[] {
  const pick = <Each>(list: readonly Each[]) => list[random(list.length)]!;
  const kinds: ((a: number, b: number) => Omit<OtherEntry, 'date' | 'num'>)[] = [
    (a, b) => ({ type: 'Invoice', name: pick(customers), lines: { [receivable]: a + b, Sales: -a, 'Sales Tax': -b } }),
    (a) => ({ type: 'Payment', name: pick(customers), lines: { [bank]: a, [receivable]: -a } }),
    (a, b) => ({ type: 'Bill', name: pick(vendors), lines: { [payable]: -a - b, Rent: a, Fuel: b } }),
    (a) => ({ type: 'Bill Payment (Check)', name: pick(vendors), lines: { [bank]: -a, [payable]: a } }),
    (a) => ({ type: 'Expense', name: 'Shell', lines: { Visa: -a, Fuel: a } }),
    (a, b) => ({ type: 'Check', name: 'Shell', lines: { [bank]: -a - b, 'Truck Loan': a, Fuel: b } }),
    (a) => ({ type: 'Deposit', lines: { [bank]: a, "Owner's Equity": -a } }),
    (a, b) => ({ type: 'Journal Entry', lines: { Rent: a, Fuel: -b, "Owner's Equity": b - a } }),
  ];
  return Array.from({ length: 300 }, (_, index) => {
    const date = new Date(Date.UTC(2024, 0, 1 + Math.floor((index * 731) / 300))).toISOString().slice(0, 10);
    const [a, b] = [100 + random(300_000), 1 + random(9_000)];
    const entry = pick(kinds)(a / 100, b / 100);
    const lines = Object.entries(entry.lines).map(([account, amount]) => [account, Math.round(amount * 100) / 100]);
    // Many products number neither deposits nor what cards have paid.
    const num = /Deposit|Expense/.test(entry.type) ? '' : String(1000 + index);
    return { ...entry, date, num, lines: Object.fromEntries(lines) };
  });
}

const decimal = (amount: number, [thousands, point] = [',', '.']) => {
  const [whole, cents] = Math.abs(amount).toFixed(2).split('.');
  return `${whole!.replace(/\B(?=(\d{3})+$)/g, thousands!)}${point}${cents}`;
};
const table = (rows: readonly (readonly unknown[])[], separator = ',') =>
  rows.map((row) => row.map((cell) => `"${String(cell).replaceAll('"', '""')}"`).join(separator)).join('\r\n');
const linesOf = (entries: readonly OtherEntry[]) =>
  entries.flatMap(({ lines, ...entry }) =>
    Object.entries(lines).map(([account, amount], place) => ({ ...entry, account, amount, isFirst: place === 0 })),
  );
const american = (date: string) => `${date.slice(5, 7)}/${date.slice(8)}/${date.slice(0, 4)}`;
const european = (date: string) => date.split('-').reverse().join('.');

function byAccount(entries: readonly OtherEntry[], rowOf: (line: ReturnType<typeof linesOf>[number]) => unknown[]) {
  const groups = Map.groupBy(linesOf(entries), (line) => line.account);
  return [...groups].flatMap(([account, lines]) => [[account], ...lines.map(rowOf), [`Total ${account}`, '', '', '1']]);
}

const forms: Record<string, (entries: readonly OtherEntry[]) => Blob> = {
  'journal.xlsx': (entries) => {
    const rows = entries.flatMap(({ type, date, num, name = '', lines }) => [
      ...Object.entries(lines).map(([account, amount], place) => [
        '',
        ...(place === 0 ? [new Date(`${date}T00:00:00Z`), type, num] : ['', '', '']),
        ...[name, '', account, amount > 0 ? amount : null, amount < 0 ? -amount : null],
      ]),
      ['', '', '', '', '', '', '', 1, 1],
      [],
    ]);
    const headings = ['', 'Date', 'Transaction Type', 'Num', 'Name', 'Memo/Description', 'Account', 'Debit', 'Credit'];
    const sheet = utils.aoa_to_sheet([['Journal'], ['Our shop'], [], headings, ...rows], { UTC: true } as never);
    return new Blob([write({ Sheets: { Sheet1: sheet }, SheetNames: ['Sheet1'] }, { type: 'buffer' })]);
  },
  'growth by account.csv': (entries) => {
    const rows = byAccount(entries, ({ type, date, num, name = '', account, amount }) => {
      const shown = grows(account) ? -amount : amount;
      return ['', american(date), type, num, name, '-Split-', `${shown < 0 ? '-' : ''}${decimal(shown)}`, '0.00'];
    });
    const text = table([['', 'Date', 'Transaction Type', 'Num', 'Name', 'Split', 'Amount', 'Balance'], ...rows]);
    return new Blob([Buffer.from(text, 'latin1')]);
  },
  'ledger by account.csv': (entries) => {
    const months = 'Jan Feb Mar Apr May Jun Jul Aug Sep Oct Nov Dec'.split(' ');
    const rows = byAccount(entries, ({ type, date, num, name = '', amount }) => [
      `${Number(date.slice(8))} ${months[Number(date.slice(5, 7)) - 1]} ${date.slice(0, 4)}`,
      ...[type, name, num, amount > 0 ? decimal(amount) : '', amount < 0 ? decimal(amount) : '', '0.00'],
    ]);
    return new Blob([table([['Date', 'Source', 'Contact', 'Reference', 'Debit', 'Credit', 'Running'], ...rows])]);
  },
  'brackets.txt': (entries) => {
    const rows = linesOf(entries).map(({ type, date, num, name = '', account, amount }) => {
      const [year, month, day] = date.split('-').map(Number);
      const shown = amount < 0 ? `(${decimal(amount)})` : decimal(amount);
      return ['', type, `${month}/${day}/${year! - 2000}`, num, '', name, account, '', shown];
    });
    const text = table([['', 'Type', 'Date', 'Num', '', 'Name', 'Account', '', 'Amount'], ...rows], '\t');
    return new Blob([Buffer.from(`\ufeff${text}`, 'utf16le')]);
  },
  'continental.csv': (entries) => {
    const rows = linesOf(entries).map(({ type, date, num, name = '', account, amount }) => {
      const sides = [amount > 0 ? decimal(amount, ['.', ',']) : '-', amount < 0 ? decimal(amount, ['.', ',']) : '-'];
      return [european(date), type, num, name, account, ...sides];
    });
    return new Blob([`\ufeff${table([['Date', 'Type', 'No.', 'Name', 'Account', 'Debit', 'Credit'], ...rows], ';')}`]);
  },
  'desktop.iif': (entries) => {
    const columns = ['TRNSTYPE', 'DATE', 'ACCNT', 'NAME', 'AMOUNT', 'DOCNUM'];
    const rows = entries.flatMap((entry) => [
      ...linesOf([entry]).map(({ type, date, num, name = '', account, amount, isFirst }) =>
        [isFirst ? 'TRNS' : 'SPL', type.toUpperCase(), american(date), account, name, amount.toFixed(2), num].map(
          (cell) => (/[",]/.test(cell!) ? `"${cell!.replaceAll('"', '""')}"` : cell),
        ),
      ),
      ['ENDTRNS'],
    ]);
    const text = [['!TRNS', ...columns], ['!SPL', ...columns], ['!ENDTRNS'], ...rows].map((row) => row.join('\t'));
    return new Blob([Buffer.from(text.join('\r\n'), 'latin1')]);
  },
};

const monthEnds = Array.from({ length: 24 }, (_, month) =>
  new Date(Date.UTC(2024, month + 1, 0)).toISOString().slice(0, 10),
);

async function sumLedger(companyId: number, day: string, account: string | null) {
  const { rows } = await query<{ name: string; amount: number }>(
    `SELECT CASE WHEN $3::text IS NULL THEN account_name ELSE COALESCE(customer_name, vendor_name) END AS name,
       sum(debit - credit)::float8 AS amount
     FROM transaction_entries line JOIN accounts ON accounts.id = account_id
     LEFT JOIN customers ON entity_type = 'customer' AND customers.id = entity_id
     LEFT JOIN vendors ON entity_type = 'vendor' AND vendors.id = entity_id
     WHERE line.company_id = $1 AND transaction_date <= $2 AND ($3::text IS NULL OR account_name = $3)
     GROUP BY 1 HAVING sum(debit - credit) <> 0`,
    [companyId, day, account],
  );
  return Object.fromEntries(rows.map(({ name, amount }) => [name, amount]));
}

const entries = makeBooks(randomNumbers(7));

for (const [filename, write] of Object.entries(forms))
  test(filename, async () => {
    const books = await owner.createCompany();
    const post = async (path: string, body: object) => {
      const answer = await books.post(`/api/qb-import/${path}`, body);
      assert.equal(answer.status, 200, JSON.stringify(answer.body).slice(0, 500));
      return answer.body;
    };
    await post('execute-phase1', {
      accounts: Object.entries(chart).map(([account_name, account_type]) => ({ account_name, account_type })),
      customers: customers.map((customer_name) => ({ customer_name })),
      vendors: vendors.map((vendor_name) => ({ vendor_name })),
    });
    const bring = async () => {
      const form = new FormData();
      form.set('file', write(entries), filename);
      const { fileId, failed } = await post('parse-transactions', form);
      assert.deepEqual(failed.slice(0, 3), []);
      return post('execute-phase3', { fileId });
    };
    const check = async () => {
      for (const day of monthEnds) {
        assert.deepEqual(await sumLedger(books.companyId, day, null), trialBalance(entries, day), day);
        for (const account of [receivable, payable])
          assert.deepEqual(
            await sumLedger(books.companyId, day, account),
            openBalances(entries, account, day),
            `${account} ${day}`,
          );
      }
    };
    const first = await bring();
    await check();
    const again = await bring();
    assert.deepEqual([again.imported, again.alreadyImported], [0, first.imported]);
    await post('synthesize-bills-invoices', {});
    await check();
    assert.equal((await books.delete(`/api/qb-import-batches/${first.batchId}`)).status, 200);
    assert.deepEqual(await readBalances(books.companyId), {});
  });
