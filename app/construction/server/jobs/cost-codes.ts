// The categories by which a builder looks at what a job costs.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { refuseDuplicate } from '../../../frame/server/conflicts.ts';
import { query, type Transaction } from '../../../frame/server/database.ts';
import { badRequest, Refusal } from '../../../frame/server/refusal.ts';
import { insertRow } from '../../../frame/server/rows.ts';
import { type CostCode, type CostType, costTypes } from '../../common/construction.ts';

/**
 * seedCostCodes reads these entries by position, so code, name and type have to stay in this
 * order.
 */
const CN_DEFAULT_COST_CODES: readonly [code: string, name: string, type: CostType][] = [
  ['01-000', 'General Conditions', 'other'],
  ['01-500', 'Permits & Fees', 'other'],
  ['01-900', 'Supervision', 'labor'],
  ['02-000', 'Demolition', 'subcontractor'],
  ['03-000', 'Concrete & Foundation', 'subcontractor'],
  ['04-000', 'Masonry', 'subcontractor'],
  ['05-000', 'Structural Steel', 'material'],
  ['06-000', 'Framing & Rough Carpentry', 'labor'],
  ['06-100', 'Lumber', 'material'],
  ['06-200', 'Finish Carpentry', 'labor'],
  ['07-000', 'Roofing & Insulation', 'subcontractor'],
  ['08-000', 'Doors & Windows', 'material'],
  ['09-000', 'Drywall & Painting', 'subcontractor'],
  ['09-600', 'Flooring', 'subcontractor'],
  ['11-000', 'Appliances & Fixtures', 'material'],
  ['22-000', 'Plumbing', 'subcontractor'],
  ['23-000', 'Heating & Air Conditioning', 'subcontractor'],
  ['26-000', 'Electrical', 'subcontractor'],
  ['31-000', 'Site Work & Excavation', 'subcontractor'],
  ['32-000', 'Landscaping & Paving', 'subcontractor'],
  ['50-000', 'Equipment Rental', 'equipment'],
];

/**
 * Inactive codes are left out of the list, but they still occupy their code: the seeding passes
 * over them like active ones.
 */
export async function listCostCodes(companyId: number): Promise<CostCode[]> {
  const { rows } = await query<CostCode>(
    'SELECT * FROM cn_cost_codes WHERE company_id = $1 AND is_active ORDER BY code',
    [companyId],
  );
  return rows;
}

export function createCostCode(client: Transaction, companyId: number, body: unknown): Promise<CostCode> {
  const fields = fieldsOf(body);
  const [code, name] = [readText(fields.code), readText(fields.name)];
  if (!code || !name) throw badRequest('code and name are required');
  // An unknown or missing type becomes other and isn't refused, unlike a missing code or name.
  const cost_type = costTypes.find((type) => type === fields.cost_type) ?? 'other';
  // The insert itself finds the duplicate. A look beforehand would leave a gap in which two
  // requests could both find the code free.
  return refuseDuplicate(new Refusal(409, 'That cost code already exists.'), () =>
    insertRow<CostCode>(client, 'cn_cost_codes', companyId, { code, name, cost_type }),
  );
}

/** Codes that the company has already stay as they are. */
export async function seedCostCodes(companyId: number): Promise<{ created: number }> {
  // The list is turned into three parallel arrays, one for each column, and unnest puts them back
  // together row by row, so a single statement adds the codes. Skipped ones don't count in
  // rowCount: a company that already has 03-000 gets the others, and a second run reports 0.
  const { rowCount } = await query(
    `INSERT INTO cn_cost_codes (company_id, code, name, cost_type)
     SELECT $1, code, name, type FROM unnest($2::text[], $3::text[], $4::text[]) AS usual (code, name, type)
     ON CONFLICT (company_id, code) DO NOTHING`,
    [companyId, ...[0, 1, 2].map((column) => CN_DEFAULT_COST_CODES.map((usual) => usual[column]))],
  );
  return { created: rowCount };
}
