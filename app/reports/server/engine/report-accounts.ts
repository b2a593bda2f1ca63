// The accounts that statements and ledgers list, in the order of their numbers.
import { prepared, type Runner } from '../../../frame/server/database.ts';
import type { EquityAccount } from '../../../ledger/common/result-account.ts';

export interface ReportAccount extends EquityAccount {
  accountNumber: string | null;
  parentAccountId: number | null;
  isActive: boolean;
  /** As it is kept on the account. */
  balance: string;
}

export async function readReportAccounts(client: Runner, companyId: number): Promise<ReportAccount[]> {
  const { rows } = await client.query<ReportAccount>(accountsStatement, [companyId]);
  return rows;
}

const accountsStatement = prepared(
  `SELECT id, account_name AS "accountName", account_number AS "accountNumber", account_type AS "accountType",
     parent_account_id AS "parentAccountId", account_subtype AS subtype, system_account_type AS "systemType",
     is_active IS NOT FALSE AS "isActive", balance
   FROM accounts WHERE company_id = $1 ORDER BY account_number NULLS LAST, account_name, id`,
);
