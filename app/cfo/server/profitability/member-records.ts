// The records behind the members of a dimension: their names, and the keys by which answers call them.
import type { Runner } from '../../../frame/server/database.ts';
import type { Dimension } from '../../common/profitability/profitability.ts';

export interface MemberRecord {
  key: string;
  id: number;
  name: string;
  isInactive: boolean;
  kind?: 'time_project';
}

/** By the ids of `memberLinesSql`. Only the company's own records are found. */
export async function readMemberRecords(
  client: Runner,
  companyId: number,
  dimension: Dimension,
  ids: readonly number[],
): Promise<Map<number, MemberRecord>> {
  const { rows } = await client.query<Omit<MemberRecord, 'key' | 'kind'>>(
    `SELECT * FROM (${recordsSql[dimension]}) record WHERE id = ANY ($2::integer[])`,
    [companyId, ids],
  );
  return new Map(
    rows.map((row) => {
      const isTimeProject = row.id < 0;
      const record = { ...row, id: Math.abs(row.id), key: keyOf(dimension, row.id) };
      return [row.id, isTimeProject ? { ...record, kind: 'time_project' } : record];
    }),
  );
}

export function keyOf(dimension: Dimension, id: number): string {
  if (dimension === 'product') return `p:${id}`;
  if (dimension === 'project') return id < 0 ? `j:${-id}` : `v:${id}`;
  return String(id);
}

/** Undefined for a text that is nobody's key. */
export function idOfKey(dimension: Dimension, key: string): number | undefined {
  const [, kind, digits] = /^([pjv]:)?(\d{1,9})$/.exec(key) ?? [];
  const id = kind === 'j:' ? -Number(digits) : Number(digits);
  return digits && keyOf(dimension, id) === key ? id : undefined;
}

const listSql = (table: string, name = 'name') =>
  `SELECT id, ${name} AS name, is_active IS FALSE AS "isInactive" FROM ${table} WHERE company_id = $1`;

/** All that a company has. */
export const recordsSql: Record<Dimension, string> = {
  class: listSql('classes'),
  location: listSql('tracking_locations'),
  customer: listSql('customers', "COALESCE(NULLIF(customer_name, ''), company_name, '')"),
  product: listSql('products'),
  project: `${listSql('tracking_dimension_values')}
    UNION ALL
    SELECT -id, concat_ws(' · ', NULLIF(code, ''), name), status IN ('archived', 'cancelled') FROM projects
    WHERE company_id = $1`,
};
