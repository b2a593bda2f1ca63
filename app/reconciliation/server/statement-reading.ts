// Reading the statement that somebody drops on the form of a new session.
import { extractStatementFromPdf } from '../../banking/server/files/pdf/extract-statement.ts';
import { fieldsOf } from '../../frame/common/field-rules.ts';
import { database } from '../../frame/server/database.ts';
import { badRequest } from '../../frame/server/refusal.ts';
import { readId, type UploadCall } from '../../frame/server/routes.ts';
import { isDebitIncreaseType } from '../../ledger/common/account-types.ts';
import type { StatementReading } from '../common/sessions.ts';

/** The first file counts. The account says whether its balance is money or a debt, which a statement may leave open. */
export async function readStatement({ companyId, files, body }: UploadCall): Promise<StatementReading> {
  const [file] = files;
  if (!file) throw badRequest('No statement PDF uploaded');
  const { rows } = await database.query<{ type: string }>(
    'SELECT account_type AS type FROM accounts WHERE id = $1 AND company_id = $2',
    [readId(fieldsOf(body).accountId), companyId],
  );
  const isCard = rows[0] && !isDebitIncreaseType(rows[0].type);
  const { source, statementDate, endingBalance, transactions } = await extractStatementFromPdf(file.path, isCard);
  return { source, statementDate, endingBalance, transactions, transactionCount: transactions.length };
}
