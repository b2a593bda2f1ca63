/*
 * Has PostgreSQL check the SQL found in the server code: PREPARE parses a statement and looks up
 * its tables and columns without running it. Complaints are gathered, so that one run shows them
 * all.
 */
import assert from 'node:assert/strict';
import { globSync } from 'node:fs';
import { join, relative } from 'node:path';
import { test } from 'node:test';
import { query } from '../app/frame/server/database.ts';
import { useTestDatabase } from './testing/database.ts';
import { findSqlStatements, type SqlStatement } from './testing/sql-statements.ts';
import { createSupportStore } from './testing/support-store.ts';

const root = join(import.meta.dirname, '..');

useTestDatabase();

test('every constant statement of the code fits the tables', async () => {
  const files = globSync('app/*/server/**/*.ts', { cwd: root, exclude: ['**/*.test.ts'] });
  const statements = findSqlStatements(files.map((file) => join(root, file)));
  // If the search found nothing, the list of complaints would be empty and the test would pass.
  assert.ok(statements.length > 50, `Only ${statements.length} statements were found.`);
  await createSupportStore();
  const complaints: string[] = [];
  for (const [index, statement] of statements.entries()) {
    const complaint = await prepare(`check_${index}`, statement);
    if (complaint) complaints.push(complaint);
  }
  assert.equal(complaints.join('\n'), '');
});

/** Null when PostgreSQL accepts the statement, or else its complaint with the place in the code. */
async function prepare(name: string, { file, line, text }: SqlStatement): Promise<string | null> {
  const introduction = `PREPARE ${name} AS `;
  try {
    await query(introduction + text);
    return null;
  } catch (error) {
    const { message, position } = error as { message: string; position?: string };
    const before = text.slice(0, Math.max(0, Number(position ?? 0) - introduction.length));
    return `${relative(root, file)}:${line + before.split('\n').length - 1}: ${message}`;
  }
}
