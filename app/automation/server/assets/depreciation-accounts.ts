// Depreciation posts by itself, so its two accounts are found by their names.
import { database, type Runner } from '../../../frame/server/database.ts';

export interface DepreciationAccounts {
  expenseAccountId: number | null;
  accumulatedAccountId: number | null;
}

export async function resolveDepreciationAccounts(
  companyId: number,
  asset: { category: string | null },
  runner: Runner = database,
): Promise<DepreciationAccounts> {
  return {
    expenseAccountId: await findExpenseAccount(companyId, runner),
    accumulatedAccountId: await findAccumulatedAccount(companyId, asset.category ?? '', runner),
  };
}

/** New companies call it "Depreciation" alone, which is the last choice, since it may also stand for anything else. */
async function findExpenseAccount(companyId: number, runner: Runner): Promise<number | null> {
  const { rows } = await runner.query<{ id: number }>(
    `SELECT id FROM (
       SELECT *, account_name ILIKE '%depreciation expense%' AS is_named,
         account_type IN ('Expense', 'Expenses', 'Other Expense') AS is_expense
       FROM accounts WHERE company_id = $1 AND is_active IS NOT FALSE
     ) account
     WHERE is_named OR (is_expense AND lower(trim(account_name)) = 'depreciation')
     ORDER BY is_named DESC, is_expense DESC, lower(account_name) = 'depreciation expense' DESC,
       NULLIF(account_number, '') COLLATE "C" NULLS LAST, id
     LIMIT 1`,
    [companyId],
  );
  return rows[0]?.id ?? null;
}

/** The one that names the asset's category, else the general one. */
async function findAccumulatedAccount(companyId: number, category: string, runner: Runner): Promise<number | null> {
  const { rows } = await runner.query<{ id: number; name: string }>(
    `SELECT id, lower(trim(account_name)) AS name FROM accounts
     WHERE company_id = $1 AND is_active IS NOT FALSE AND account_name ILIKE '%accumulated depreciation%'
     ORDER BY NULLIF(account_number, '') COLLATE "C" NULLS LAST, id`,
    [companyId],
  );
  const [first, ...others] = wordsOf(category);
  const suits = ({ name }: { name: string }) => {
    if (first && name.includes(first)) return 3;
    if (others.some((word) => name.includes(word))) return 2;
    return name === 'accumulated depreciation' ? 1 : 0;
  };
  const best = Math.max(...rows.map(suits));
  return rows.find((account) => suits(account) === best)?.id ?? null;
}

/** 'Computer Equipment' is 'computer' and 'equipment', 'Vehicles' is 'vehicle'. */
function wordsOf(category: string): string[] {
  const words = category.toLowerCase().split(/[^a-z]+/);
  return words.filter((word) => word.length > 2).map((word) => word.replace(/s$/, ''));
}
