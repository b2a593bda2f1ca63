// What an accountant notes about clients.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, isEmptyField } from '../../../frame/common/field-rules.ts';
import { companyToRead } from '../../../frame/server/access/guards.ts';
import { query } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { type CompanyCall, readId } from '../../../frame/server/routes.ts';
import type { ClientNote } from '../../common/workspace.ts';
import { requireUser } from './clients.ts';
import { insertOwn, updateOwn } from './own-rows.ts';

/**
 * One text for a note that is gone and one that is somebody else's, so that the answer doesn't
 * tell which it was.
 */
export const missingNote = 'Note not found or access denied';
const categories = ['tax', 'audit', 'review', 'general', 'follow_up', 'question'];

/**
 * Lists the user's notes about whatever company they belong to, open ones first. A filter that is
 * null in the parameters is switched off by its IS NULL test.
 */
export async function listNotes(call: CompanyCall): Promise<{ notes: ClientNote[]; categories: string[] }> {
  const { company_id, category, is_resolved, search } = call.query;
  // A company_id that can't be read becomes 0, which is meant to match no company; as null it
  // would drop the filter and list everything. Any is_resolved other than 'true' asks for open
  // notes. The search finds its text anywhere in the note, whatever the case, and strpos takes %
  // and _ literally; a tag has to match in full, case included.
  const { rows: notes } = await query<ClientNote>(
    `SELECT note.*, company.name AS company_name, author.username AS created_by_username,
       (SELECT count(*)::integer FROM client_documents WHERE note_id = note.id) AS document_count
     FROM client_notes note
     JOIN companies company ON company.id = note.company_id
     JOIN users author ON author.id = note.user_id
     WHERE note.user_id = $1 AND ($2::integer IS NULL OR note.company_id = $2)
       AND ($3::text IS NULL OR note_category = $3) AND ($4::boolean IS NULL OR is_resolved = $4)
       AND ($5::text IS NULL OR strpos(lower(note_text), lower($5)) > 0 OR $5 = ANY (tags))
     ORDER BY is_resolved, note.updated_at DESC, note.id DESC`,
    [
      requireUser(call),
      isEmptyField(company_id) ? null : (readId(company_id) ?? 0),
      category || null,
      isEmptyField(is_resolved) ? null : is_resolved === 'true',
      search || null,
    ],
  );
  return { notes, categories };
}

export async function createNote(call: CompanyCall): Promise<{ note: ClientNote }> {
  // Asked first, so that a caller without an account here is refused before the body is looked at.
  const userId = requireUser(call);
  const fields = fieldsOf(call.body);
  const note_text = readText(fields.note_text);
  if (!note_text) throw badRequest('Note text is required');
  const company_id = await companyToRead(call, fields.company_id);
  // saveOnce gets the company that is open, while the note goes to the one named in the body; the
  // two may differ.
  return saveOnce(call.companyId, fields, async (client) => ({
    note: await insertOwn<ClientNote>(client, 'client_notes', userId, {
      company_id,
      note_category: readText(fields.note_category),
      note_text,
      tags: readTags(fields.tags),
      reference_type: readText(fields.reference_type),
      reference_id: readId(fields.reference_id),
    }),
  }));
}

/** A note that is edited is open again, unless the body says otherwise. */
export async function changeNote(call: CompanyCall, id: number): Promise<{ note: ClientNote }> {
  // All five columns are written, so the body has to carry the complete note: without tags the
  // list becomes empty, and without is_resolved: true the note is open.
  const fields = fieldsOf(call.body);
  const columns = {
    company_id: isEmptyField(fields.company_id) ? null : await companyToRead(call, fields.company_id),
    note_category: readText(fields.note_category),
    note_text: readText(fields.note_text),
    tags: readTags(fields.tags),
    is_resolved: fields.is_resolved === true,
  };
  return { note: await updateOwn('client_notes', requireUser(call), id, columns, missingNote) };
}

/**
 * Writes the one flag and leaves text, tags and company alone. Only a real true resolves; the
 * string 'true' or a missing field opens the note again. updated_at moves too, which puts the note
 * first within its group in listNotes.
 */
export async function resolveNote(call: CompanyCall, id: number): Promise<{ note: ClientNote }> {
  const is_resolved = fieldsOf(call.body).is_resolved === true;
  return { note: await updateOwn('client_notes', requireUser(call), id, { is_resolved }, missingNote) };
}

/**
 * Anything but an array counts as no tags, and entries that readText gives back as null are
 * dropped.
 */
const readTags = (value: unknown): string[] =>
  Array.isArray(value) ? value.map(readText).filter((tag) => tag !== null) : [];
