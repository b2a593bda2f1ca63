// What the bank says: proved statements of the months before, and the lines of the last days, which wait for review.
import { addDays } from '../../../frame/common/dates.ts';
import type { Teller } from './teller.ts';

/**
 * Proves two statements of the bank account and later brings in a few fresh bank lines, all
 * through calls of the teller. Each round of proveStatements reads the open lines and the
 * reconciled balance anew, because the round before has changed both. Its three posts depend on
 * their order: start yields the session that the marks name, and complete wants them to balance.
 */
interface OpenLine {
  id: number;
  transaction_date: string;
  net_amount: string;
}

/** The last two months but one: the newest statement is left to the visitor. */
export async function proveStatements(teller: Teller): Promise<void> {
  const accountId = teller.account('1000');
  // With months from 2026-01-01 to 2026-06-01 this takes April and May, so the statements end on
  // March 31 and April 30.
  for (const month of teller.months.slice(1, -1).slice(-2)) {
    const statementDate = addDays(month, -1);
    const open: OpenLine[] = await teller.get(`bank-accounts/${accountId}/unreconciled-transactions`);
    const lines = open.filter((line) => line.transaction_date <= statementDate);
    const accounts: { id: number; reconciled_balance: string }[] = await teller.get('bank-accounts');
    const before = Number(accounts.find((account) => account.id === accountId)!.reconciled_balance);
    // Sums whole cents, since fractions would drift and the session must balance: 100.10 before,
    // then 20.20 and -5.05, make 11525 cents, or 115.25.
    const moved = lines.reduce((sum, line) => sum + Math.round(Number(line.net_amount) * 100), 0);
    const statementBalance = (Math.round(before * 100) + moved) / 100;
    const { sessionId } = await teller.post('reconciliation/start', { accountId, statementDate, statementBalance });
    await teller.post('reconciliation/mark-transactions', {
      transactionEntryIds: lines.map((line) => line.id),
      ...{ isReconciled: true, reconciliationBatchId: `session_${sessionId}_1` },
    });
    await teller.post('reconciliation/complete', { sessionId, accountId, mustBalance: true });
  }
}

/**
 * Days before today, amount (negative when money leaves) and the bank's text. The coffee and fuel
 * lines have the day and total of the receipts in loose-ends.ts, so change them together.
 */
const lately = [
  [1, -18.4, 'CORNER COFFEE 0231'],
  [1, -64.1, 'FUEL STATION 88'],
  [2, -129, 'ONLINE OFFICE SHOP'],
  [2, 640, 'DEPOSIT 4411'],
  [3, -42.75, 'PARKING GARAGE'],
  [4, -15, 'MONTHLY ACCOUNT FEE'],
  [5, -210.6, 'PRINT AND COPY CENTER'],
] as const;

export async function bringBankLines(teller: Teller): Promise<void> {
  await teller.post('matching-rules', {
    name: 'Account fees',
    conditions: { description_contains: 'ACCOUNT FEE' },
    account_id: teller.account('6850'),
  });
  await teller.post('bank-import/import-transactions', {
    bankAccountId: teller.account('1000'),
    source: 'csv',
    transactions: lately.map(([daysAgo, amount, description]) => ({
      ...{ date: addDays(teller.today, -daysAgo), amount, description },
    })),
  });
}
