/*
 * Checks formatAuditChanges against a table of inputs and the exact line expected for each.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import { formatAuditChanges } from './audit-changes.ts';

test('changes are told in a line', () => {
  // The object with five members shows three and counts two. The repeated text has 180 characters
  // and is cut to 100.
  const cases: [changes: unknown, text: string][] = [
    [null, ''],
    ['', ''],
    [{ summary: 'Account "Rent" renamed', name: 'Rent' }, 'Account "Rent" renamed'],
    [{ from: null, to: '2026-03-31', source: 'settings' }, 'from: none, to: 2026-03-31, source: settings'],
    [{ id: 7, company_id: 1, name: { from: 'Rent', to: 'Office' } }, 'name: Rent → Office'],
    [{ id: { from: 7, to: 8 } }, 'id: 7 → 8'],
    ['{"a":1,"b":[2],"c":false,"d":4,"e":5}', 'a: 1, b: [2], c: false +2 more'],
    ['Imported '.repeat(20), 'Imported '.repeat(20).slice(0, 100)],
  ];
  for (const [changes, text] of cases) assert.equal(formatAuditChanges(changes), text);
});
