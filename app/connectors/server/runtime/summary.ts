// What a pass has done.

export interface Summary {
  posted: number;
  skipped: number;
  failed: number;
  /** What a pass skipped, and, without an event, why it could not ask for everything. */
  details: { event_id?: string; reason: string; retry_after?: unknown }[];
}

export const emptySummary = (): Summary => ({ posted: 0, skipped: 0, failed: 0, details: [] });

export const hasAskedForAll = ({ details }: Summary): boolean =>
  details.every((detail) => detail.event_id !== undefined);

export function addSummary(sum: Summary, more: Summary): void {
  for (const count of ['posted', 'skipped', 'failed'] as const) sum[count] += more[count];
  sum.details.push(...more.details);
}
