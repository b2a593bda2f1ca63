// Giving is counted by calendar years, as tax returns are.
export const daysOfYear = (year: number | null): [string, string] =>
  year === null ? ['-infinity', 'infinity'] : [`${year}-01-01`, `${year}-12-31`];

/** A calendar year as queries and bodies carry it, or null. */
export function readYear(value: unknown): number | null {
  const year = /^\s*\d{4}\s*$/.test(String(value ?? '')) ? Number(value) : 0;
  return year >= 1900 ? year : null;
}
