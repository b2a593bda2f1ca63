// Which return a company files, and which of its lines each account belongs to.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { query, transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { incomeStatementTypes } from '../../../ledger/common/account-types.ts';
import { normalizeTaxLine } from '../../../ledger/common/tax-line.ts';
import { holdAccounts, invalidateReportCache } from '../../../ledger/server/journal/balances.ts';
import { matchScheduleCLine } from '../../common/returns/line-matching.ts';
import { isReturnForm } from '../../common/returns/tax-lines.ts';

export interface ChosenForm {
  tax_form: string | null;
  reporting_standard: string | null;
}

export async function readTaxForm(companyId: number): Promise<ChosenForm> {
  const { rows } = await query<ChosenForm>('SELECT tax_form, reporting_standard FROM companies WHERE id = $1', [
    companyId,
  ]);
  return rows[0]!;
}

export async function saveTaxForm(companyId: number, body: unknown) {
  const { tax_form: form } = fieldsOf(body);
  if (!isReturnForm(form)) throw badRequest('Unknown tax form');
  await query('UPDATE companies SET tax_form = $2 WHERE id = $1', [companyId, form]);
  return { success: true, tax_form: form };
}

const mostMappings = 1000;

/** Connects many accounts at once. Answers how many of the company's own were changed. */
export async function saveTaxLines(companyId: number, body: unknown): Promise<{ success: true; updated: number }> {
  const { mappings } = fieldsOf(body);
  if (!Array.isArray(mappings) || mappings.length === 0) throw badRequest('mappings array is required');
  // The last one counts where an account is named twice.
  const lines = new Map(
    mappings.slice(0, mostMappings).map((mapping) => {
      const { account_id: id, tax_line: line } = fieldsOf(mapping);
      return [readId(id), normalizeTaxLine(line)] as const;
    }),
  );
  lines.delete(null);
  const updated = await transaction(async (client) => {
    // Postings lock accounts in the order of their ids, too.
    await holdAccounts(client, companyId);
    const { rowCount } = await client.query(
      `UPDATE accounts SET tax_line = mapping.tax_line, updated_at = now()
       FROM unnest($2::integer[], $3::text[]) AS mapping (id, tax_line)
       WHERE accounts.id = mapping.id AND company_id = $1`,
      [companyId, [...lines.keys()], [...lines.values()]],
    );
    await invalidateReportCache(companyId, client);
    return rowCount ?? 0;
  });
  return { success: true, updated };
}

/** What accounts of income and expenses seem to be, as lines of Schedule C. */
export async function proposeTaxLines(companyId: number) {
  const { rows } = await query<{ id: number; account_name: string; account_type: string }>(
    `SELECT id, account_name, account_type FROM accounts
     WHERE company_id = $1 AND account_type = ANY ($2) AND is_active IS NOT FALSE
     ORDER BY account_number, account_name, id`,
    [companyId, incomeStatementTypes],
  );
  const proposals = rows.flatMap(({ id, account_name, account_type }) => {
    const line = matchScheduleCLine(account_type, account_name);
    return line ? [{ account_id: id, account_name, tax_line: line }] : [];
  });
  return { success: true, auto_mappings: proposals };
}
