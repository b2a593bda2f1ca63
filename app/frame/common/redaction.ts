const sensitiveNames = new Set(['password', 'token', 'secret', 'api_key', 'apikey', 'authorization']);

/** Whether a field, by its name or id, holds something that nobody else may read. */
export function isSensitiveName(name: string): boolean {
  const plain = name.toLowerCase().replace(/[^a-z]/g, '');
  return [...sensitiveNames].some((sensitive) => plain.includes(sensitive.replace('_', '')));
}

/**
 * A copy of JSON data that may be written to a log: fields with a sensitive name read "[REDACTED]", at any depth.
 * Only names are compared, never values.
 */
export function filterSensitiveData(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(filterSensitiveData);
  if (!isPlainObject(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, inner]) => [
      name,
      sensitiveNames.has(name.toLowerCase()) ? '[REDACTED]' : filterSensitiveData(inner),
    ]),
  );
}

/** Dates and buffers are values too: copied field by field they would lose their meaning. */
function isPlainObject(value: unknown): value is object {
  if (typeof value !== 'object' || value === null) return false;
  const prototype = Object.getPrototypeOf(value);
  return prototype === Object.prototype || prototype === null;
}
