// The programs that a non-profit exists to carry out. Accounts say which one they are kept for.
import { readText } from '../../frame/common/body-columns.ts';
import { fieldsOf } from '../../frame/common/field-rules.ts';
import { database, transaction } from '../../frame/server/database.ts';
import { badRequest, notFound, Refusal } from '../../frame/server/refusal.ts';
import { saveOnce } from '../../frame/server/request-keys.ts';
import { created, type Route } from '../../frame/server/routes.ts';
import { insertRow, updateRow } from '../../frame/server/rows.ts';
import { readSwitch } from '../../frame/server/switches.ts';
import type { ListedProgram, Program } from '../common/programs.ts';
import { validId } from './restrictions/restriction-routes.ts';

const path = '/api/nonprofit-programs';

export const programRoutes: Route[] = [
  {
    method: 'GET',
    path,
    failure: 'Failed to load programs',
    // Only the exact text 'true' includes inactive programs; '1' or 'TRUE' doesn't.
    handle: async ({ companyId, query }) => ({
      programs: await readPrograms(companyId, query.include_inactive === 'true'),
    }),
  },
  {
    method: 'POST',
    path,
    handle: async ({ companyId, body }) => {
      // The name is checked before anything is saved, so a body without one is refused and leaves
      // no row.
      const columns = { name: requireName(body.name), description: readText(body.description) };
      return created(
        await saveOnce(companyId, body, (client) =>
          insertRow<Program>(client, 'nonprofit_programs', companyId, columns),
        ),
      );
    },
  },
  {
    method: 'PATCH',
    path: `${path}/:id`,
    handle: async (call) => {
      const columns = readChanges(call.body);
      // This has to come before `updated_at` is added, as the changes would never be empty
      // afterwards.
      if (Object.keys(columns).length === 0) throw badRequest('No fields to update');
      const changes = { ...columns, updated_at: new Date() };
      const program = await updateRow<Program>(database, 'nonprofit_programs', call.companyId, validId(call), changes);
      // The update is given the company as well as the id, and finding no row there is answered as
      // not found.
      if (!program) throw notFound('Program not found');
      return program;
    },
  },
  {
    method: 'DELETE',
    path: `${path}/:id`,
    failure: 'Failed to delete program',
    handle: async (call) => {
      const id = validId(call);
      // A refusal is thrown out of here, so the message below is sent only once the program is
      // deleted.
      await deleteProgram(call.companyId, id);
      return { message: 'Program deleted', id };
    },
  },
];

async function readPrograms(companyId: number, withInactive: boolean): Promise<ListedProgram[]> {
  // Programs without accounts are listed too, with a count of 0. The id settles the order of
  // programs with the same name.
  const { rows } = await database.query<ListedProgram>(
    `SELECT program.*, (SELECT count(*) FROM accounts WHERE program_id = program.id) AS account_count
     FROM nonprofit_programs program WHERE company_id = $1 AND (is_active OR $2) ORDER BY name, id`,
    [companyId, withInactive],
  );
  return rows;
}

/**
 * Lock, count and delete belong in one transaction and in this order, because the lock lasts only
 * until the transaction ends.
 */
function deleteProgram(companyId: number, id: number): Promise<void> {
  return transaction(async (client) => {
    // Whoever gives an account this program waits until it is gone, and hears of it.
    const { rowCount } = await client.query(
      'SELECT FROM nonprofit_programs WHERE id = $1 AND company_id = $2 FOR UPDATE',
      [id, companyId],
    );
    // A program of another company gets the same answer as one that doesn't exist. From here on
    // the id alone is enough.
    if (rowCount === 0) throw notFound('Program not found');
    // Counted only once the lock is held; a count taken earlier could miss an account assigned in
    // the meantime.
    const { rows } = await client.query<{ account_count: number }>(
      'SELECT count(*) AS account_count FROM accounts WHERE program_id = $1',
      [id],
    );
    const { account_count } = rows[0]!;
    if (account_count > 0)
      throw new Refusal(
        409,
        `Cannot delete program — ${account_count} account(s) are assigned to it. Reassign them first or deactivate the program.`,
        { account_count },
      );
    await client.query('DELETE FROM nonprofit_programs WHERE id = $1', [id]);
  });
}

/**
 * Takes over only what the body names, so a missing field keeps its stored value. `{ description:
 * 'New' }` changes just the description, while a `name` that is present but blank is refused.
 * Spreading `false` adds nothing.
 */
function readChanges(body: unknown) {
  const fields = fieldsOf(body);
  const isActive = readSwitch(fields, 'is_active');
  return {
    ...('name' in fields && { name: requireName(fields.name) }),
    ...('description' in fields && { description: readText(fields.description) }),
    ...(isActive !== null && { is_active: isActive }),
  };
}

function requireName(value: unknown): string {
  const name = readText(value);
  if (!name) throw badRequest('Name is required');
  return name;
}
