// The review of the books as a test of whatever writes them.
import assert from 'node:assert/strict';
import { scanBooks } from '../../app/repair/server/review/scan.ts';

/** Fails when the review finds a fault: only older versions and imports may leave any. `known` are kinds that the test caused. */
export async function checkReview(companyId: number, known: readonly string[] = []): Promise<void> {
  const { categories } = await scanBooks({ companyId, userId: null, actor: { id: 0, ip: '' } });
  const found = categories.filter(
    (category) => !known.includes(category.key) && (category.error || category.count > 0),
  );
  assert.deepEqual(
    found.map(({ key, error, items }) => ({ key, error, problems: items.map((item) => item.problem) })),
    [],
    'The review finds nothing in books that only this system has written',
  );
}
