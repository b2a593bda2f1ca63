// Tests that were recorded: what a covenant's figure was on the day on which the lender looked. There is one a day.
import { readDate, readText } from '../../../frame/common/body-columns.ts';
import { addDays } from '../../../frame/common/dates.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { type Runner, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { updateRow } from '../../../frame/server/rows.ts';
import type { Covenant, CovenantTest } from '../../common/covenants/covenants.ts';
import { evaluate, periodEndContaining } from '../../common/covenants/judging.ts';
import { type CovenantRow, covenantOf, holdCovenant, readFigure } from './covenants.ts';
import { measureCovenant, prepare } from './measuring.ts';
import { metricOf } from './metrics.ts';

/**
 * Applies to each covenant separately, not to the whole result of loadTests.
 */
export const mostTests = 500;

/**
 * A test as the query returns it: the figures are text and the notes may be null. testOf turns it
 * into the shape that the rest of the code uses.
 */
type TestRow = Omit<CovenantTest, 'value' | 'threshold' | 'headroom' | 'headroom_pct' | 'notes'> & {
  value: string | null;
  threshold: string;
  headroom: string | null;
  headroom_pct: string | null;
  notes: string | null;
};

/**
 * The check for null is needed because Number(null) is 0, which would make a test without a value
 * look like a measured zero.
 */
const numberOf = (value: string | null) => (value === null ? null : Number(value));

const testOf = (row: TestRow): CovenantTest => ({
  ...row,
  value: numberOf(row.value),
  threshold: Number(row.threshold),
  headroom: numberOf(row.headroom),
  headroom_pct: numberOf(row.headroom_pct),
  notes: row.notes ?? '',
});

/** The newest of each covenant, the oldest of them first. */
export async function loadTests(
  client: Runner,
  companyId: number,
  covenantIds: readonly number[],
  most: number = mostTests,
): Promise<Map<number, CovenantTest[]>> {
  // The lateral join runs the inner query once per covenant, so a covenant with many tests can't
  // use up the limit of another. The inner order picks the newest, the outer one turns them round:
  // of 600 tests with a limit of 500, the oldest 100 are left out and the rest come oldest first.
  // The left join keeps a test whose tester has no user row.
  const { rows } = await client.query<TestRow>(
    `SELECT test.*, tester.username AS tested_by_name
     FROM unnest($2::integer[]) AS covenant (id)
     CROSS JOIN LATERAL (
       SELECT id, covenant_id, test_date, value, threshold, operator, passed, headroom, headroom_pct, status, state, source,
         components, notes, tested_by, created_at
       FROM cfo_covenant_tests WHERE company_id = $1 AND covenant_id = covenant.id
       ORDER BY test_date DESC, id DESC LIMIT $3
     ) test LEFT JOIN users tester ON tester.id = tested_by
     ORDER BY test_date, test.id`,
    [companyId, covenantIds, most],
  );
  // Grouping keeps the order of the rows. A covenant without tests gets no key at all, so callers
  // must expect undefined.
  return Map.groupBy(rows.map(testOf), (test) => test.covenant_id);
}

/**
 * Another test of the same day takes the place of the first. The next one is due at the end of the period after it, unless a
 * later day was set already.
 */
export function recordTest(
  { companyId, userId, actor }: Author,
  covenantId: number,
  body: unknown,
): Promise<{ test: CovenantTest; covenant: Covenant }> {
  const fields = fieldsOf(body);
  const date = readDate(fields.test_date);
  if (!date) throw badRequest('The test date must be written as YYYY-MM-DD');
  // Both are YYYY-MM-DD text, so this compares days; today itself is allowed.
  if (date > todayLocal()) throw badRequest('A test is recorded once its day has come.');
  // The test and the next due date are written in one transaction, so a failure in between leaves
  // neither.
  return transaction(async (client) => {
    const covenant = covenantOf(await holdCovenant(client, companyId, covenantId));
    const isEntered = metricOf(covenant.metric).kind === 'entered';
    // Needed for entered values too: the fiscal year end it brings decides the next test date
    // below.
    const context = await prepare(client, companyId, [covenant], date, { trend: false });
    // An entered metric must have a value in the body. For a computed one the books decide, as of
    // the test date, and a value in the body is ignored.
    const measured = isEntered
      ? { value: Number(readFigure(fields.value, 'Enter the value that was tested.')), state: null, components: {} }
      : measureCovenant(covenant, context, date);
    const { value, state, components } = measured;
    const { operator, threshold, warn_margin_pct: warnMarginPct } = covenant;
    const judged = evaluate(value, state, { operator, threshold, warnMarginPct });
    const status = state === 'needs_mapping' ? state : judged.status;
    // The threshold and operator are copied into the row, so a later change of the covenant
    // doesn't rewrite old results. On a second test of the day the row keeps its id but takes the
    // new figures, notes, tester and creation time.
    await client.query(
      `INSERT INTO cfo_covenant_tests (company_id, covenant_id, test_date, value, threshold, operator, passed, headroom,
         headroom_pct, status, state, source, components, notes, tested_by)
       VALUES ($1, $2, $3, $4, $5, $6, $7, $8, $9, $10, $11, $12, $13, $14, $15)
       ON CONFLICT (covenant_id, test_date) DO UPDATE SET value = excluded.value, threshold = excluded.threshold,
         operator = excluded.operator, passed = excluded.passed, headroom = excluded.headroom,
         headroom_pct = excluded.headroom_pct, status = excluded.status, state = excluded.state, source = excluded.source,
         components = excluded.components, notes = excluded.notes, tested_by = excluded.tested_by, created_at = now()`,
      [
        ...[companyId, covenantId, date, value, threshold, operator, judged.passed, judged.headroom],
        ...[boundedPercent(judged.headroomPct), status, state, isEntered ? 'entered' : 'computed'],
        ...[JSON.stringify(components), readText(fields.notes), userId],
      ],
    );
    // The extra day matters when a test falls on the last day of a period. With calendar quarters,
    // a test on 31 March looks at 1 April and gives 30 June; without it the same 31 March would be
    // due again.
    const following = periodEndContaining(addDays(date, 1), covenant.test_frequency, context.fiscalEndMonth);
    // Sorting date text puts the later day last. A stored 30 September wins over a following 30
    // June, a stored 31 March gives way to it, and with nothing stored the following date is
    // taken.
    const next_test_date = [covenant.next_test_date ?? following, following].sort().at(-1)!;
    const row = await updateRow<CovenantRow>(client, 'cfo_covenants', companyId, covenantId, {
      next_test_date,
      updated_at: new Date(),
    });
    const summary = `Test of covenant "${covenant.name}" on ${date} recorded`;
    auditChange(client, companyId, actor, 'covenant', covenantId, 'update', summary);
    // Read back within the transaction, because the id, the creation time and the tester's name
    // come from the database.
    const tests = (await loadTests(client, companyId, [covenantId])).get(covenantId)!;
    return { test: tests.find((test) => test.test_date === date)!, covenant: covenantOf(row!) };
  });
}

/** A threshold of a cent may be missed by millions of percent, which no column holds. */
const boundedPercent = (percent: number | null) =>
  percent === null ? null : Math.min(Math.max(percent, -9_999_999_999), 9_999_999_999).toFixed(2);

/**
 * Removes one test for good. The covenant is fetched first, which refuses one of another company
 * and gives the name for the audit entry. Its next test date stays as it is.
 */
export function deleteTest({ companyId, actor }: Author, covenantId: number, testId: number): Promise<void> {
  return transaction(async (client) => {
    const { name } = await holdCovenant(client, companyId, covenantId);
    // All three ids must match, so a test id that belongs to another covenant deletes nothing. The
    // returned date proves that a row was there and goes into the summary.
    const { rows } = await client.query<{ test_date: string }>(
      'DELETE FROM cfo_covenant_tests WHERE id = $1 AND covenant_id = $2 AND company_id = $3 RETURNING test_date',
      [testId, covenantId, companyId],
    );
    // Throwing inside the transaction ends it before an audit entry is made.
    if (!rows[0]) throw notFound('Test not found');
    const summary = `Test of covenant "${name}" on ${rows[0].test_date} deleted`;
    auditChange(client, companyId, actor, 'covenant', covenantId, 'update', summary);
  });
}
