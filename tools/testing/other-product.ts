// A company's books in another product, as its exports tell of them, for tests of moving in from there.
import assert from 'node:assert/strict';
import { centsToDecimal } from '../../app/frame/common/money.ts';
import type { CompanySession } from './session.ts';

export interface OtherEntry {
  type: string;
  date: string;
  num?: string;
  name?: string;
  /** By account, debits above 0. A party of its own stands behind the account: 'Accounts Receivable|Harbor Tile'. */
  lines: Record<string, number>;
}

const accountOf = (line: string) => line.split('|')[0]!;

/** A journal with a row for each line, as 'Type,Date,Num,Name,Memo,Account,Debit,Credit'. Rows that are broken come as they are. */
export function journalExport(entries: readonly OtherEntry[], brokenRows: readonly string[] = []): string {
  const rows = entries.flatMap(({ type, date, num = '', name = '', lines }) =>
    Object.entries(lines).map(([line, amount]) => {
      const [account, party = name] = line.split('|');
      const cents = Math.round(amount * 100);
      const sides = [cents > 0 ? centsToDecimal(cents) : '', cents < 0 ? centsToDecimal(-cents) : ''];
      return [type, americanDate(date), num, party, '', account, ...sides].map((cell) => `"${cell}"`).join(',');
    }),
  );
  return ['Type,Date,Num,Name,Memo,Account,Debit,Credit', ...rows, ...brokenRows].join('\n');
}

/** Debits less credits up to a day, by account. */
export function trialBalance(entries: readonly OtherEntry[], day: string): Record<string, number> {
  return sumLines(entries, day, accountOf);
}

/** What each party owes, or is owed, on that account. */
export function openBalances(entries: readonly OtherEntry[], account: string, day: string): Record<string, number> {
  const balances: Record<string, number> = {};
  for (const { name = '', date, lines } of entries)
    for (const [line, amount] of Object.entries(lines)) {
      if (date > day || accountOf(line) !== account) continue;
      const [party = ''] = (line.split('|')[1] ?? name).split(':');
      balances[party] = rounded((balances[party] ?? 0) + amount);
    }
  return withoutZeros(balances);
}

export function trialBalanceExport(balances: Readonly<Record<string, number>>): string {
  const rows = Object.entries(balances).map(([account, amount]) => {
    const text = Math.abs(amount).toFixed(2);
    return amount > 0 ? `"${account}",${text},0.00` : `"${account}",0.00,${text}`;
  });
  return ['Trial Balance', 'Account,Debit,Credit', ...rows].join('\n');
}

function sumLines(
  entries: readonly OtherEntry[],
  day: string,
  keyOf: (line: string) => string,
): Record<string, number> {
  const sums: Record<string, number> = {};
  for (const { date, lines } of entries)
    for (const [line, amount] of Object.entries(lines))
      if (date <= day) sums[keyOf(line)] = rounded((sums[keyOf(line)] ?? 0) + amount);
  return withoutZeros(sums);
}

const rounded = (amount: number) => Math.round(amount * 100) / 100;

const withoutZeros = (amounts: Record<string, number>) =>
  Object.fromEntries(Object.entries(amounts).filter(([, amount]) => amount !== 0));

function americanDate(date: string): string {
  const [year, month, day] = date.split('-');
  return `${month}/${day}/${year}`;
}

/** Sends files and starts runs as the wizard does. */
export function importer(books: CompanySession) {
  const send = async (path: string, name: string, content: string, fields: Record<string, string> = {}) => {
    const form = new FormData();
    for (const [field, value] of Object.entries(fields)) form.set(field, value);
    form.set('file', new Blob([content]), name);
    const { status, body } = await books.post(`/api/qb-import/${path}`, form);
    assert.equal(status, 200, JSON.stringify(body));
    return body;
  };
  const run = async (path: string, body: object) => {
    const answer = await books.post(`/api/qb-import/${path}`, body);
    assert.equal(answer.status, 200, JSON.stringify(answer.body));
    return answer.body;
  };
  return { send, run };
}
