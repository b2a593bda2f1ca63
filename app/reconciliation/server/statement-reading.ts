// Reading the statement that somebody drops on the form of a new session.
import { extractStatementFromPdf } from '../../banking/server/files/pdf/extract-statement.ts';
import { fieldsOf } from '../../frame/common/field-rules.ts';
import { toCents } from '../../frame/common/money.ts';
import { badRequest } from '../../frame/server/refusal.ts';
import { readId, type UploadCall } from '../../frame/server/routes.ts';
import { isDebitIncreaseType } from '../../ledger/common/account-types.ts';
import type { StatementReading } from '../common/sessions.ts';
import { listStatementAccounts } from './open-lines.ts';

/** The first file counts. The account says whether its balance is money or a debt, which a statement may leave open. */
export async function readStatement({ companyId, files, body }: UploadCall): Promise<StatementReading> {
  const [file] = files;
  if (!file) throw badRequest('No statement PDF uploaded');
  const accountId = readId(fieldsOf(body).accountId);
  const account = (await listStatementAccounts(companyId)).find(({ id }) => id === accountId);
  const isCard = account && !isDebitIncreaseType(account.account_type);
  const statements = await extractStatementFromPdf(file.path, isCard);
  // Of several accounts, the statement goes on from what is reconciled of this one.
  const reconciledCents = toCents(account?.reconciled_balance);
  const own =
    statements.length === 1
      ? statements[0]
      : statements.find((statement) => toCents(statement.openingBalance) === reconciledCents);
  const { source, statementDate } = statements[0]!;
  // Where none does, nobody knows whose balance to propose. The lines find their entries by themselves.
  const transactions = own?.transactions ?? statements.flatMap((statement) => statement.transactions);
  const endingBalance = own?.endingBalance ?? null;
  return { source, statementDate, endingBalance, transactions, transactionCount: transactions.length };
}
