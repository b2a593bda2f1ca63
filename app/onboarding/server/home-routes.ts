// What the plain-language home shows depends on more than the books.
import { query } from '../../frame/server/database.ts';
import { hasLanguageModel } from '../../frame/server/language-model.ts';
import type { CompanyCall, Route } from '../../frame/server/routes.ts';
import type { HomeFacts } from '../common/home.ts';

/** Whoever was shown a plan and took none of its accounts may have lost the page on the way there. */
async function readHomeFacts({ companyId }: CompanyCall): Promise<HomeFacts> {
  const { rows } = await query<{ is_set_up: boolean }>(
    `SELECT EXISTS (
         SELECT FROM accounting_flow_wizard_submissions plan JOIN accounts account USING (company_id)
         WHERE company_id = $1 AND account.created_at > plan.created_at
       )
       OR (SELECT count(*) > 20 FROM (SELECT FROM transactions WHERE company_id = $1 LIMIT 21) entry) AS is_set_up`,
    [companyId],
  );
  return { hasAssistant: await hasLanguageModel(), isSetUp: rows[0]!.is_set_up };
}

export const homeRoutes: Route[] = [{ method: 'GET', path: '/api/ez-home', handle: readHomeFacts }];
