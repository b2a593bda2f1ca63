// Why an account is off its budget in a period, in the words of whoever knows. One comment for each account and period.
import { readDate } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, type Runner, transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { readReference } from '../../../frame/server/routes.ts';
import { requireOwn } from '../../../frame/server/rows.ts';
import type { VarianceComment } from '../../common/budgets/budgets.ts';

/**
 * Measured after trimming. A text of exactly this length still passes.
 */
const longestComment = 2000;

/** Of exactly that period, or of all of them. */
export async function listVarianceComments(
  companyId: number,
  period: { from: string; to: string } | null,
): Promise<VarianceComment[]> {
  // Without a period both dates are null and the first half of the condition lets every row
  // through. The cast is there because Postgres can't tell the type of a bare parameter in IS
  // NULL. At most 1000 comments come back, the latest periods first.
  const { rows } = await database.query<VarianceComment>(
    `${commentSql} AND ($2::date IS NULL OR (period_start = $2 AND period_end = $3))
     ORDER BY period_start DESC, account_number NULLS LAST, comment.id LIMIT 1000`,
    [companyId, period?.from ?? null, period?.to ?? null],
  );
  return rows;
}

/** Answers the comment as it stands now. An empty text removes it. */
export function saveVarianceComment(
  { companyId, userId, actor }: Author,
  body: unknown,
): Promise<VarianceComment | null> {
  const fields = fieldsOf(body);
  // Both dates are needed and may be the same day.
  const [from, to] = [readDate(fields.periodStart), readDate(fields.periodEnd)];
  if (!from || !to || from > to) throw badRequest('periodStart and periodEnd must both be YYYY-MM-DD dates');
  const accountId = readReference(fields.accountId);
  if (accountId === null) throw badRequest('accountId is required');
  // Class and location are optional. Null is a value of its own in the key, so a comment on the
  // account as a whole stands beside one for a class.
  const [classId, locationId] = [readReference(fields.classId), readReference(fields.locationId)];
  // Anything that isn't text counts as empty and so removes the comment.
  const text = typeof fields.comment === 'string' ? fields.comment.trim() : '';
  if (text.length > longestComment) throw badRequest(`Keep the comment under ${longestComment} characters`);
  // The order is fixed by the parameters $1 to $6 in both keySql and the insert; changing it here
  // alone would match the wrong columns.
  const key = [companyId, from, to, accountId, classId, locationId];
  return transaction(async (client) => {
    // Checks that account, class and location belong to the company before anything is written.
    await requireOwn(client, companyId, {
      accounts: [accountId],
      classes: [classId],
      tracking_locations: [locationId],
    });
    const { rows } = await (text === '' ? removeComment(client, key) : storeComment(client, key, text, userId));
    const comment = rows[0];
    // Only a removal can come back without a row, when there was no comment. Nothing has changed
    // then, so no audit entry is made.
    if (!comment) return null;
    const [action, words] = text === '' ? (['delete', 'removed'] as const) : (['update', 'saved'] as const);
    auditChange(
      client,
      companyId,
      actor,
      'variance comment',
      comment.id,
      action,
      `Comment on ${from} to ${to} ${words}`,
    );
    // Read again in the same transaction, because the write returns just an id and the answer also
    // holds the names of account and author.
    return text === '' ? null : readComment(client, companyId, comment.id);
  });
}

/**
 * In SQL null never equals null, so without COALESCE a comment that has no class or location could
 * not be found again. Zero takes the place of none on both sides.
 */
const keySql = `company_id = $1 AND period_start = $2 AND period_end = $3 AND account_id = $4
  AND COALESCE(class_id, 0) = COALESCE($5, 0) AND COALESCE(location_id, 0) = COALESCE($6, 0)`;

function removeComment(client: Runner, key: readonly unknown[]) {
  return client.query<{ id: number }>(`DELETE FROM cfo_variance_comments WHERE ${keySql} RETURNING id`, key);
}

/**
 * Inserts or overwrites in one statement, so two people saving at once can't create two comments.
 * The conflict target repeats the expressions of keySql, and Postgres needs a unique index on just
 * these. Overwriting changes the author too, but leaves created_at as it was.
 */
function storeComment(client: Runner, key: readonly unknown[], text: string, userId: number | null) {
  return client.query<{ id: number }>(
    `INSERT INTO cfo_variance_comments
       (company_id, period_start, period_end, account_id, class_id, location_id, comment, author_user_id)
     VALUES ($1, $2, $3, $4, $5, $6, $7, $8)
     ON CONFLICT (company_id, period_start, period_end, account_id, COALESCE(class_id, 0), COALESCE(location_id, 0))
     DO UPDATE SET comment = excluded.comment, author_user_id = excluded.author_user_id, updated_at = now()
     RETURNING id`,
    [...key, text, userId],
  );
}

async function readComment(client: Runner, companyId: number, id: number): Promise<VarianceComment> {
  const { rows } = await client.query<VarianceComment>(`${commentSql} AND comment.id = $2`, [companyId, id]);
  // The row is there because the caller has just stored it in this transaction.
  return rows[0]!;
}

/**
 * Ends inside its WHERE clause, so users continue it with AND and number their own parameters from
 * $2. The left join keeps comments that have no author.
 */
const commentSql = `
  SELECT comment.id, period_start, period_end, account_id, class_id, location_id, comment, author_user_id,
    author.username AS author_name, comment.created_at, comment.updated_at, account_number, account_name
  FROM cfo_variance_comments comment
  JOIN accounts account ON account.id = comment.account_id
  LEFT JOIN users author ON author.id = comment.author_user_id
  WHERE comment.company_id = $1`;
