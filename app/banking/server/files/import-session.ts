// What a user has read from a statement and not imported yet, so that nobody has to begin anew who closed the page. It is
// that user's alone, in that company.
import { hash } from 'node:crypto';
import { database } from '../../../frame/server/database.ts';
import type { CompanyCall } from '../../../frame/server/routes.ts';
import type { ReadStatementFile } from '../../common/files/statements.ts';

/** Remote accountants have no id here, but a credential. */
function ownerOf({ user, localUserId }: CompanyCall): string {
  return localUserId === null ? `remote ${hash('sha256', user.remoteCredential ?? '')}` : `user ${localUserId}`;
}

export async function saveImportSession(call: CompanyCall, session: ReadStatementFile): Promise<void> {
  await database.query(
    `INSERT INTO bank_import_sessions (company_id, owner, content) VALUES ($1, $2, $3)
     ON CONFLICT (company_id, owner) DO UPDATE SET content = EXCLUDED.content, created_at = now()`,
    [call.companyId, ownerOf(call), JSON.stringify(session)],
  );
}

export async function loadImportSession(call: CompanyCall): Promise<ReadStatementFile | null> {
  const { rows } = await database.query<{ content: ReadStatementFile }>(
    'SELECT content FROM bank_import_sessions WHERE company_id = $1 AND owner = $2',
    [call.companyId, ownerOf(call)],
  );
  return rows[0]?.content ?? null;
}

export async function deleteImportSession(call: CompanyCall): Promise<void> {
  await database.query('DELETE FROM bank_import_sessions WHERE company_id = $1 AND owner = $2', [
    call.companyId,
    ownerOf(call),
  ]);
}
