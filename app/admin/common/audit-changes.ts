// What an entry of the audit log says about a change, in one line.

const partsShown = 3;
const rawLengthShown = 100;
/** They say the same in every entry, or what its user's column says. */
const silentMembers = ['id', 'company_id', 'actor'];

/** The empty text for an entry without changes. A text that isn't JSON is shown as it begins. */
export function formatAuditChanges(changes: unknown): string {
  if (!changes) return '';
  const described = typeof changes === 'string' ? parse(changes) : changes;
  if (!isObject(described)) return String(changes).slice(0, rawLengthShown);
  if (described.summary) return String(described.summary);
  const parts = Object.entries(described).flatMap(([name, value]) => describeMember(name, value));
  const further = parts.length - partsShown;
  return parts.slice(0, partsShown).join(', ') + (further > 0 ? ` +${further} more` : '');
}

function describeMember(name: string, value: unknown): string[] {
  if (isObject(value) && 'from' in value && 'to' in value)
    return [`${name}: ${textOf(value.from)} → ${textOf(value.to)}`];
  return silentMembers.includes(name) ? [] : [`${name}: ${textOf(value)}`];
}

function textOf(value: unknown): string {
  return isObject(value) ? JSON.stringify(value) : String(value ?? 'none');
}

function parse(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

function isObject(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null;
}
