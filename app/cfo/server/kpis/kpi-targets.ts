// What a company wants to reach. Targets are laid over the computed figures at each request, so that a new one shows at once.
import { isEmptyField } from '../../../frame/common/field-rules.ts';
import { database, transaction } from '../../../frame/server/database.ts';
import type {
  Direction,
  JudgedOverview,
  JudgedTile,
  KpiOverview,
  KpiStatus,
  KpiTarget,
  KpiTile,
} from '../../common/kpis/kpis.ts';
import { KPI_DEFS } from './kpi-definitions.ts';

/** A target that is missed by no more than this part of it is a warning. */
const WARNING_BAND = 0.1;

export interface TargetItem {
  kpi_key?: unknown;
  /** Empty takes the target away. */
  target_value?: unknown;
  direction?: unknown;
}

export async function getTargets(companyId: number): Promise<KpiTarget[]> {
  const { rows } = await database.query<KpiTarget>(
    `SELECT kpi_key, target_value, direction, updated_by, updated_at
     FROM cfo_kpi_targets WHERE company_id = $1 ORDER BY kpi_key`,
    [companyId],
  );
  return rows;
}

export function applyTargets(overview: KpiOverview, targets: readonly KpiTarget[]): JudgedOverview {
  const byKey = new Map(targets.map((target) => [target.kpi_key, target]));
  const tiles = overview.tiles.map((tile): JudgedTile => {
    const stored = byKey.get(tile.key);
    const target = stored ? Number(stored.target_value) : null;
    const targetDirection = stored?.direction ?? null;
    const status = statusFor(tile, target, targetDirection ?? 'above');
    return { ...tile, target, targetDirection, direction: targetDirection ?? tile.betterDirection, status };
  });
  return { ...overview, tiles, alertCount: tiles.filter(({ status }) => status === 'bad').length };
}

export function statusFor({ value, state }: KpiTile, target: number | null, direction: Direction): KpiStatus {
  if (target === null) return 'no-target';
  if (value === null) {
    if (state === 'negative_equity') return 'bad';
    // Whoever burns no cash has enough for any time.
    return state === 'not_burning' && direction === 'above' ? 'good' : 'no-data';
  }
  if (direction === 'above' ? value >= target : value <= target) return 'good';
  const band = Math.abs(target) * WARNING_BAND;
  return band > 0 && Math.abs(value - target) <= band ? 'warning' : 'bad';
}

/** The first problem as a sentence, or null. */
export function validateTargets(items: readonly TargetItem[]): string | null {
  if (items.length === 0) return 'Provide at least one target.';
  for (const item of items) {
    const { kpi_key: key, target_value: value, direction } = item ?? {};
    if (!KPI_DEFS.some((definition) => definition.key === key)) return `Unknown KPI "${key}".`;
    if (isEmptyField(value)) continue;
    const number = typeof value === 'string' || typeof value === 'number' ? Number(value) : Number.NaN;
    if (!Number.isFinite(number) || Math.abs(number) >= 1e14) return `Target for ${key} must be a number.`;
    if (direction !== 'above' && direction !== 'below') return `Direction for ${key} must be 'above' or 'below'.`;
  }
  return null;
}

/** All of them or none. */
export async function upsertTargets(
  companyId: number,
  userId: number | null,
  items: readonly TargetItem[],
): Promise<KpiTarget[]> {
  await transaction(async (client) => {
    // In one order, whoever else saves at the same moment.
    const sorted = items.toSorted((a, b) => String(a.kpi_key).localeCompare(String(b.kpi_key)));
    for (const { kpi_key: key, target_value: value, direction } of sorted) {
      if (isEmptyField(value)) {
        await client.query('DELETE FROM cfo_kpi_targets WHERE company_id = $1 AND kpi_key = $2', [companyId, key]);
        continue;
      }
      await client.query(
        `INSERT INTO cfo_kpi_targets (company_id, kpi_key, target_value, direction, updated_by)
         VALUES ($1, $2, $3, $4, $5)
         ON CONFLICT (company_id, kpi_key) DO UPDATE SET target_value = excluded.target_value,
           direction = excluded.direction, updated_by = excluded.updated_by, updated_at = now()`,
        [companyId, key, value, direction, userId],
      );
    }
  });
  return getTargets(companyId);
}
