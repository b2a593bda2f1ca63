// What a pass has done.

export interface Summary {
  posted: number;
  skipped: number;
  failed: number;
  /** Why a pass stopped, and what it skipped. */
  details: { event_id?: string; reason: string; retry_after?: unknown }[];
}

export const emptySummary = (): Summary => ({ posted: 0, skipped: 0, failed: 0, details: [] });

export function addSummary(sum: Summary, more: Summary): void {
  for (const count of ['posted', 'skipped', 'failed'] as const) sum[count] += more[count];
  sum.details.push(...more.details);
}
