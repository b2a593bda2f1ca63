// Flags that somebody has looked into. They stay away as long as the finding is the same.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import type { DismissedFlag, RiskFlag, RiskReview, RiskView } from '../../common/risk/risk.ts';

/**
 * A row of the table joined with the name of the user; the name is null when no user matches.
 */
interface Dismissal {
  flag_key: string;
  note: string | null;
  dismissed_at: string;
  dismissed_by: number | null;
  dismissed_by_name: string | null;
}

/**
 * A company has at most one dismissal for a key, which dismissFlag relies on for its upsert, so no
 * row overwrites another in the map.
 */
export async function getDismissals(companyId: number): Promise<Map<string, Dismissal>> {
  const { rows } = await database.query<Dismissal>(
    `SELECT flag_key, note, dismissed_at, dismissed_by, username AS dismissed_by_name
     FROM cfo_risk_dismissals LEFT JOIN users ON users.id = dismissed_by WHERE company_id = $1`,
    [companyId],
  );
  return new Map(rows.map((dismissal) => [dismissal.flag_key, dismissal]));
}

/**
 * Splits the flags of a review into open and dismissed ones by their keys and leaves the review
 * itself unchanged. A dismissal whose flag no longer comes up has no effect here.
 */
export function applyDismissals(
  review: RiskReview,
  dismissals: ReadonlyMap<string, Dismissal>,
  includeDismissed: boolean,
): RiskView {
  const flags = review.flags.filter(({ key }) => !dismissals.has(key));
  const dismissed = review.flags.flatMap((flag): DismissedFlag[] => {
    const dismissal = dismissals.get(flag.key);
    if (!dismissal) return [];
    const { note, dismissed_at: at, dismissed_by_name: by } = dismissal;
    return [{ ...flag, dismissed: { note: note ?? '', at, by } }];
  });
  const count = (severity: RiskFlag['severity']) => flags.filter((flag) => flag.severity === severity).length;
  // Three flags of one entry are one thing to look at.
  const urgent = flags.filter(({ severity }) => severity === 'high');
  // The summary counts open flags alone. `dismissedCount` is given even when the dismissed flags
  // themselves aren't asked for. For alerts, two high flags of entry 12 and a high one without an
  // entry make 2.
  return {
    ...review,
    flags,
    summary: { high: count('high'), medium: count('medium'), low: count('low'), total: flags.length },
    dismissedCount: dismissed.length,
    ...(includeDismissed && { dismissedFlags: dismissed }),
    alertCount: new Set(urgent.map(({ transaction_id, key }) => transaction_id ?? key)).size,
    ai: { status: 'not_requested' },
  };
}

const longestNote = 1000;
/**
 * The forms below allow digits without end, so the length has a limit of its own.
 */
const longestKey = 200;
/**
 * These have to match the keys that the checks build. A new check, or another part in a key, needs
 * its form here as well, or its flags can be neither dismissed nor restored. Both ends are
 * anchored, so nothing may stand before or after.
 */
const keyForms = [
  /^dup_bill:\d+:\d+$/,
  /^(round|offday|outlier):\d+$/,
  /^(je_control|rare):\d+:\d+$/,
  /^(concentration|vendor):top1:\d+:\d+$/,
  /^(concentration:top5|ar:over90):\d+$/,
];

export const validFlagKey = (key: string): boolean =>
  key.length <= longestKey && keyForms.some((form) => form.test(key));

/**
 * Dismissing a flag again replaces the note, the person and the time. The key is checked for its
 * form, not for whether such a flag exists now.
 */
export function dismissFlag(
  { companyId, userId, actor }: Author,
  key: string,
  body: unknown,
): Promise<Pick<Dismissal, 'flag_key' | 'note' | 'dismissed_at'>> {
  if (!validFlagKey(key)) throw badRequest('Unknown flag');
  const note = cleanNote(fieldsOf(body).note);
  // Measured after cleaning, so spaces at the ends don't count.
  if (note.length > longestNote) throw badRequest('Keep the note under 1,000 characters');
  return transaction(async (client) => {
    // An empty note is stored as null, and applyDismissals turns it back into an empty text.
    const { rows } = await client.query<Dismissal & { id: number }>(
      `INSERT INTO cfo_risk_dismissals (company_id, flag_key, dismissed_by, note) VALUES ($1, $2, $3, $4)
       ON CONFLICT (company_id, flag_key) DO UPDATE
       SET dismissed_by = excluded.dismissed_by, dismissed_at = now(), note = excluded.note
       RETURNING id, flag_key, note, dismissed_at`,
      [companyId, key, userId, note || null],
    );
    // DO UPDATE returns the row on a conflict too, so there is one in either case; DO NOTHING
    // would return none. The id serves the audit and isn't passed on.
    const { id, ...dismissed } = rows[0]!;
    const changes = { flag_key: key, note };
    auditChange(client, companyId, actor, 'cfo_risk_flag', id, 'cfo_risk_flag_dismissed', null, changes);
    return dismissed;
  });
}

/** Whoever restores a flag that was never dismissed has what they want. */
export async function restoreFlag(companyId: number, key: string): Promise<{ restored: boolean }> {
  if (!validFlagKey(key)) throw badRequest('Unknown flag');
  const { rowCount } = await database.query('DELETE FROM cfo_risk_dismissals WHERE company_id = $1 AND flag_key = $2', [
    companyId,
    key,
  ]);
  // False means that there was nothing to delete, which is no error.
  return { restored: rowCount > 0 };
}

/** Tabs and line breaks stay; what no keyboard types doesn't. */
function cleanNote(value: unknown): string {
  // A missing note, or one that is no text, counts as empty and isn't refused.
  const text = typeof value === 'string' ? value : '';
  return [...text]
    .filter((letter) => letter >= ' ' || '\t\n\r'.includes(letter))
    .join('')
    .trim();
}
