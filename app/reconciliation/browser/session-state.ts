// What is being reconciled in this window: the account, its session and its lines. All screens of the area share it, and the
// assistant reads it by the published names.
import { showFailure } from '../../frame/browser/notice.ts';
import { publishValue } from '../../frame/browser/publish.ts';
import { RequestError, request } from '../../frame/browser/request.ts';
import { onCompanyChanged } from '../../frame/browser/state.ts';
import { centsToNumber, formatMoney, toCents } from '../../frame/common/money.ts';
import { isDebitIncreaseType } from '../../ledger/common/account-types.ts';
import type { OpenLine, SessionRow, StatementAccount, StatementLine } from '../common/sessions.ts';

/** Balances are debits less credits, as the server has them. */
export interface OpenSession {
  sessionId: number;
  accountId: number;
  statementDate: string | null;
  statementBalance: number | string;
  startingBalance: number;
}

export const reconciling = {
  account: null as StatementAccount | null,
  session: null as OpenSession | null,
  /** Newest first, as the server sends them. */
  lines: [] as OpenLine[],
  /** Sessions in progress, by account. */
  openSessions: {} as Record<number, SessionRow>,
  /** What a statement that was read shows, until the next session takes it. */
  statementLines: null as StatementLine[] | null,
};

publishValue('selectedBankAccount', () => reconciling.account);
publishValue('currentReconciliationSession', () => reconciling.session);
publishValue('unreconciledTransactions', () => reconciling.lines);
publishValue('inProgressSessions', () => reconciling.openSessions);
publishValue('pendingStatementImport', () => reconciling.statementLines);

onCompanyChanged(() => {
  leaveSession();
  reconciling.openSessions = {};
  reconciling.statementLines = null;
});

/** What stands before the reason: the first where the server has refused, the second where it has said nothing. */
export type FailureTexts = readonly [refused: string, unanswered: string];

export function tellFailure(error: unknown, [refused, unanswered]: FailureTexts): void {
  showFailure(error, error instanceof RequestError ? refused : unanswered);
}

/** Forgets the session in this window. On the server it stays as it is, with its ticks. */
export function leaveSession(): void {
  Object.assign(reconciling, { account: null, session: null, lines: [] });
}

/** The same for a session that is completed or deleted: its account is free for the next statement. */
export function endSession({ accountId }: OpenSession): void {
  delete reconciling.openSessions[accountId];
  leaveSession();
}

/** Money owed counts against the owner: people read and type it above zero. */
export function reconSignForType(accountType: string | undefined): 1 | -1 {
  return accountType === undefined || isDebitIncreaseType(accountType) ? 1 : -1;
}

export const reconSign = (account: Pick<StatementAccount, 'account_type'> | null) =>
  reconSignForType(account?.account_type);

export const reconIsLiability = (account: Pick<StatementAccount, 'account_type'> | null) => reconSign(account) < 0;

/** A balance as the statement of the account prints it. */
export function formatReconBalance(balance: number | string | null, accountType?: string): string {
  const sign = accountType ? reconSignForType(accountType) : reconSign(reconciling.account);
  return formatMoney(sign * (toCents(balance) ?? 0));
}

export function getBankAccounts(): Promise<StatementAccount[]> {
  return request<StatementAccount[]>('GET', '/api/bank-accounts');
}

export function checkIncompleteReconciliation(accountId: number): Promise<SessionRow | null> {
  return request<SessionRow | null>('GET', `/api/reconciliation/incomplete/${accountId}`);
}

/** Takes up the open session of an account. False when it has none, or isn't there. */
export async function findSession(accountId: number): Promise<boolean> {
  const [accounts, session] = await Promise.all([getBankAccounts(), checkIncompleteReconciliation(accountId)]);
  const account = accounts.find(({ id }) => id === accountId);
  if (account && session) takeUpSession(account, session);
  return Boolean(account && session);
}

export function takeUpSession(account: StatementAccount, session: SessionRow): void {
  reconciling.account = account;
  reconciling.session = {
    sessionId: session.id,
    accountId: account.id,
    statementDate: session.statement_date,
    statementBalance: session.statement_balance,
    startingBalance: centsToNumber(toCents(account.balance) ?? 0),
  };
}
