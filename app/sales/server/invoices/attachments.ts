// Files that users attach to an invoice, such as a signed order, and the notes that they edit in place.
import { readFile, stat } from 'node:fs/promises';
import { extname } from 'node:path';
import { fieldsOf, sanitizeString } from '../../../frame/common/field-rules.ts';
import { type Actor, type Author, logAuditEvent } from '../../../frame/server/audit.ts';
import { query } from '../../../frame/server/database.ts';
import type { ServedFile } from '../../../frame/server/downloads.ts';
import { badRequest, notFound, Refusal } from '../../../frame/server/refusal.ts';
import { updateRow } from '../../../frame/server/rows.ts';
import { readMediaType, type UploadedFile } from '../../../frame/server/uploads.ts';
import type { Attachment } from '../../common/attachments.ts';

/**
 * Compared with the lower-cased extension, so `Order.PDF` passes, while a name without an
 * extension yields an empty one and is refused.
 */
const admitted = ['.pdf', '.png', '.jpg', '.jpeg', '.gif', '.doc', '.docx', '.xls', '.xlsx', '.csv', '.txt'];
/**
 * 15,728,640 bytes. A file of exactly this size still passes, as only larger ones are refused.
 */
const largestBytes = 15 * 1024 * 1024;

/**
 * Refusals run from cheap to costly: first the name, then the size on disk, and only then is the
 * content read into memory.
 */
export async function addAttachment(
  { companyId, userId, actor }: Author,
  invoiceId: number,
  file: UploadedFile | undefined,
): Promise<Attachment> {
  if (!file) throw badRequest('No file uploaded');
  const name = sanitizeString(file.filename);
  // The cleaned name is checked, not the one sent, because the cleaned one is what gets stored and
  // shown.
  if (!admitted.includes(extname(name).toLowerCase()))
    throw badRequest('Invalid file type. Supported: PDF, images, Word, Excel, CSV, Text');
  // Asked of the disk before `readFile`, which would load a file of any size whole.
  if ((await stat(file.path)).size > largestBytes) throw new Refusal(413, 'File too large. Maximum 15MB allowed.');
  const content = await readFile(file.path);
  // The row is built by selecting from `invoices`, so looking up the invoice and inserting are one
  // statement. If the id belongs to another company, the SELECT finds nothing, nothing is inserted
  // and `rows` stays empty, which becomes the 404 below.
  const { rows } = await query<Attachment>(
    `INSERT INTO invoice_attachments (company_id, invoice_id, file_name, file_size, file_type, file_data, uploaded_by)
     SELECT company_id, id, $3, $4, $5, $6, $7 FROM invoices WHERE id = $1 AND company_id = $2
     RETURNING id, file_name, file_size, file_type, created_at`,
    [invoiceId, companyId, name, content.length, readMediaType(file.mimetype), content, userId],
  );
  if (!rows[0]) throw notFound('Invoice not found');
  await audit(companyId, actor, invoiceId, `Attachment added: ${name}`);
  return rows[0];
}

/**
 * The content is left out, so a list does not load the files themselves. With `invoiceId` null the
 * comparison matches no row and the list is empty. The id settles the order of attachments created
 * at the same moment.
 */
export async function listAttachments(companyId: number, invoiceId: number | null): Promise<Attachment[]> {
  const { rows } = await query<Attachment>(
    `SELECT id, file_name, file_size, file_type, created_at FROM invoice_attachments
     WHERE invoice_id = $1 AND company_id = $2 ORDER BY created_at DESC, id DESC`,
    [invoiceId, companyId],
  );
  return rows;
}

/**
 * All three ids have to match, so an attachment is found only through its own invoice and company.
 * A missing type is served as plain bytes.
 */
export async function readAttachment(companyId: number, invoiceId: number, id: number): Promise<ServedFile> {
  const { rows } = await query<{ file_name: string; file_type: string | null; file_data: Buffer }>(
    `SELECT file_name, file_type, file_data FROM invoice_attachments
     WHERE id = $1 AND invoice_id = $2 AND company_id = $3`,
    [id, invoiceId, companyId],
  );
  if (!rows[0]) throw notFound('Attachment not found');
  const { file_name: name, file_type: type, file_data: content } = rows[0];
  return { name, type: type || 'application/octet-stream', content };
}

/**
 * The DELETE returns the file's name, since the audit entry needs it once the row is gone.
 */
export async function removeAttachment({ companyId, actor }: Author, invoiceId: number, id: number): Promise<void> {
  const { rows } = await query<{ file_name: string }>(
    'DELETE FROM invoice_attachments WHERE id = $1 AND invoice_id = $2 AND company_id = $3 RETURNING file_name',
    [id, invoiceId, companyId],
  );
  if (!rows[0]) throw notFound('Attachment not found');
  await audit(companyId, actor, invoiceId, `Attachment removed: ${rows[0].file_name}`);
}

/**
 * Adding and removing a file are both recorded as an update of the invoice, under the invoice's
 * id, with the file named in the summary.
 */
function audit(companyId: number, actor: Actor, invoiceId: number, summary: string): Promise<void> {
  return logAuditEvent(companyId, actor.id, 'invoice', invoiceId, 'update', { summary }, actor.ip);
}

interface InvoiceNotes {
  id: number;
  notes: string | null;
  internal_notes: string | null;
}

/** Notes change neither amounts nor books, so they stay open in locked periods. */
export async function saveInvoiceNotes(companyId: number, invoiceId: number, body: unknown): Promise<InvoiceNotes> {
  const fields = fieldsOf(body);
  // A field left out keeps its stored value, whereas null counts as given: `{ notes: null }`
  // updates `notes` and leaves `internal_notes` alone. The column names come from this fixed pair,
  // so other keys of the body never reach the update.
  const given = (['notes', 'internal_notes'] as const).filter((name) => fields[name] !== undefined);
  if (given.length === 0) throw badRequest('No fields to update');
  if (given.some((name) => fields[name] !== null && typeof fields[name] !== 'string'))
    throw badRequest('Notes must be a text');
  const columns = Object.fromEntries(given.map((name) => [name, sanitizeString(fields[name])]));
  const invoice = await updateRow<InvoiceNotes>({ query }, 'invoices', companyId, invoiceId, {
    ...columns,
    updated_at: new Date(),
  });
  if (!invoice) throw notFound('Invoice not found');
  return { id: invoice.id, notes: invoice.notes, internal_notes: invoice.internal_notes };
}
