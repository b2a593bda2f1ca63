// Folders for the papers behind a client's statements.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { companyToRead } from '../../../frame/server/access/guards.ts';
import { query } from '../../../frame/server/database.ts';
import { notFound } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { type CompanyCall, readId, readReference } from '../../../frame/server/routes.ts';
import type { WorkingPapers } from '../../common/workspace.ts';
import { requireUser } from './clients.ts';
import { insertOwn } from './own-rows.ts';

export async function listWorkingPapers(call: CompanyCall): Promise<WorkingPapers> {
  const { companyId } = call.query;
  // Both queries take these two parameters in this order. An unreadable company becomes 0, which
  // still filters, where null would show every client's papers.
  const ofWhom = [requireUser(call), isEmptyField(companyId) ? null : (readId(companyId) ?? 0)];
  // Folders tied to no company stay in the list when a company is chosen. The count covers all
  // papers in the folder, regardless of that choice, and is 0 for an empty one.
  const { rows: folders } = await query<WorkingPapers['folders'][number]>(
    `SELECT folder.*, (SELECT count(*)::integer FROM working_papers WHERE folder_id = folder.id) AS document_count
     FROM working_paper_folders folder
     WHERE user_id = $1 AND ($2::integer IS NULL OR company_id IS NULL OR company_id = $2) ORDER BY folder_name, id`,
    ofWhom,
  );
  // Only the 50 latest papers are returned, so a folder's document_count can exceed the papers
  // listed for it. Left joins keep papers that have no folder or no company.
  const { rows: papers } = await query<WorkingPapers['papers'][number]>(
    `SELECT paper.*, folder_name, company.name AS company_name
     FROM working_papers paper
     LEFT JOIN working_paper_folders folder ON folder.id = folder_id
     LEFT JOIN companies company ON company.id = paper.company_id
     WHERE paper.user_id = $1 AND ($2::integer IS NULL OR paper.company_id IS NULL OR paper.company_id = $2)
     ORDER BY uploaded_at DESC, paper.id DESC LIMIT 50`,
    ofWhom,
  );
  return { folders, papers };
}

export async function createFolder(call: CompanyCall): Promise<{ folder: WorkingPapers['folders'][number] }> {
  const userId = requireUser(call);
  const fields = fieldsOf(call.body);
  const company_id = isEmptyField(fields.company_id) ? null : await companyToRead(call, fields.company_id);
  const parent_folder_id = readReference(fields.parent_folder_id);
  return saveOnce(call.companyId, fields, async (client) => {
    // Only the number of rows matters, so no columns are selected. Asking for the user as well
    // makes somebody else's folder look the same as one that doesn't exist.
    const { rowCount } = await client.query('SELECT FROM working_paper_folders WHERE id = $1 AND user_id = $2', [
      parent_folder_id,
      userId,
    ]);
    // Without a parent the query compares the id with null and finds nothing, so a count of 0 is
    // an error only when a parent was given.
    if (parent_folder_id !== null && rowCount === 0) throw notFound('Folder not found');
    const columns = { company_id, folder_name: readText(fields.folder_name), parent_folder_id };
    return { folder: await insertOwn(client, 'working_paper_folders', userId, columns) };
  });
}
