// Templates for kinds of business. All companies of the installation share them; applying one only counts it here, and the page
// creates its accounts.
import { query } from '../../../frame/server/database.ts';
import { Refusal } from '../../../frame/server/refusal.ts';
import type { Call, Route } from '../../../frame/server/routes.ts';
import type { UseCaseTemplate } from '../../common/plan.ts';

/**
 * Serves the active business templates over three signed-in routes: the whole list, one by its
 * slug, and one that counts a use and hands back what the page needs. The route table at the end
 * ties each path to its handler. Both handlers that take a slug throw the refusal built here when
 * no row comes back, so an unknown slug and a switched-off template look the same to the caller.
 */
const templateNotFound = () => new Refusal(404, 'Template not found', { success: false });

export async function readTemplates(): Promise<UseCaseTemplate[]> {
  // Templates with an equal display_order fall back to their id, so the order stays the same from
  // call to call.
  const { rows } = await query<UseCaseTemplate>(
    `SELECT id, slug, name, description, icon, workflow, accounts, tips, products_services, times_used
     FROM accounting_flow_templates WHERE is_active ORDER BY display_order, id`,
  );
  return rows;
}

async function readTemplate({ params }: Call) {
  const { rows } = await query<UseCaseTemplate>(
    `SELECT id, slug, name, description, icon, workflow, accounts, tips, products_services
     FROM accounting_flow_templates WHERE slug = $1 AND is_active`,
    [params.slug],
  );
  if (!rows[0]) throw templateNotFound();
  return { success: true, template: rows[0] };
}

async function applyTemplate({ params }: Call) {
  // Counting and reading are one statement, so two applications at the same moment both count. A
  // null count becomes 1, and a switched-off template is neither counted nor returned.
  const { rows } = await query<UseCaseTemplate>(
    `UPDATE accounting_flow_templates SET times_used = COALESCE(times_used, 0) + 1
     WHERE slug = $1 AND is_active RETURNING name, workflow, accounts, tips`,
    [params.slug],
  );
  if (!rows[0]) throw templateNotFound();
  return { success: true, template: rows[0] };
}

export const templateRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/accounting-flow-templates',
    access: 'signedIn',
    failure: 'Failed to fetch templates',
    // The exported reader returns bare rows, so the success envelope is added here.
    handle: async () => ({ success: true, templates: await readTemplates() }),
  },
  {
    method: 'GET',
    path: '/api/accounting-flow-templates/:slug',
    access: 'signedIn',
    failure: 'Failed to fetch template',
    handle: readTemplate,
  },
  {
    method: 'POST',
    path: '/api/accounting-flow-templates/:slug/apply',
    access: 'signedIn',
    failure: 'Failed to apply template',
    handle: applyTemplate,
  },
];
