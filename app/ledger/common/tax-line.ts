// How an account keeps the line of the tax return to which it is connected.

/**
 * Lines of Schedule C are kept as "line20b", those of other returns with the return before them, as "f1120s:line16".
 * Imports and older versions wrote "20b", "Line 20b" or "schedule_c:20b". Null for none.
 */
export function normalizeTaxLine(value: unknown): string | null {
  if (typeof value !== 'string' && typeof value !== 'number') return null;
  const key = String(value)
    .replaceAll('\0', '')
    .trim()
    .replace(/^schedule_c:\s*/i, '');
  if (key === '') return null;
  const number = /^(?:line)?[\s_-]*(\d{1,2}[a-z]?)$/i.exec(key);
  return number ? `line${number[1]!.toLowerCase()}` : key;
}
