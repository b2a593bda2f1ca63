// Which editions a company uses: those whose records it keeps, and those that its industry names.
import { type Edition, editions } from '../../common/editions.ts';
import { query } from '../database.ts';
import type { Route } from '../routes.ts';

/** The trade that an area is for. Whoever has a row in one of the tables, by its `company_id`, uses the edition. */
export interface AreaEdition {
  key: Edition;
  tables: readonly string[];
}

const editionKeys = Object.keys(editions) as Edition[];

let registered: readonly AreaEdition[] = [];

/** Called at the start with the editions of all areas. */
export function registerEditions(areaEditions: readonly AreaEdition[]): void {
  registered = areaEditions;
}

export const editionRoutes: Route[] = [
  { method: 'GET', path: '/api/verticals/visibility', handle: ({ companyId }) => findUsedEditions(companyId) },
];

async function findUsedEditions(companyId: number): Promise<Record<Edition, boolean>> {
  const { rows } = await query<Record<Edition, boolean> & { industry: string }>(
    `SELECT lower(COALESCE(industry, '')) AS industry,
            ${editionKeys.map((key) => `${hasRecords(key)} AS ${key}`).join(',\n            ')}
     FROM companies company WHERE id = $1`,
    [companyId],
  );
  const { industry, ...used } = rows[0]!;
  for (const key of editionKeys) used[key] ||= editions[key].some((word) => industry.includes(word));
  return used as Record<Edition, boolean>;
}

function hasRecords(edition: Edition): string {
  const tables = registered.filter(({ key }) => key === edition).flatMap((area) => area.tables);
  const probes = tables.map((table) => `EXISTS (SELECT FROM ${table} WHERE company_id = company.id)`);
  return probes.join(' OR ') || 'false';
}
