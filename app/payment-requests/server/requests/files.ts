// Files of a request, such as the receipt of whoever wants their money back.
import { fileTypeFromBuffer } from 'file-type';
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { query, type Runner, transaction } from '../../../frame/server/database.ts';
import type { ServedFile } from '../../../frame/server/downloads.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import type { RequestFile } from '../../common/requests.ts';
import { holdRequest } from './requests.ts';

/**
 * The column list leaves out file_data, so neither a list of files nor the answer to an upload
 * carries the bytes. Only readFile fetches them.
 */
const fileColumns = 'id, request_id, file_name, file_type, file_size, uploaded_by_name, created_at';

export interface NewFile {
  name: string;
  /** As its sender calls it. */
  type: string | null;
  /**
   * The decoded bytes, not the base64 text. Their length becomes file_size.
   */
  content: Buffer;
}

export async function listFiles(client: Runner, requestId: number): Promise<RequestFile[]> {
  const { rows } = await client.query<RequestFile>(
    `SELECT ${fileColumns} FROM tamrix_attachments WHERE request_id = $1 ORDER BY id`,
    [requestId],
  );
  return rows;
}

/**
 * The body is checked before the transaction opens. Since the function isn't async, a refusal is
 * thrown at the call itself and not as a rejected promise.
 */
export function uploadFile(author: Author, requestId: number, body: unknown): Promise<RequestFile> {
  const fields = fieldsOf(body);
  const name = readText(fields.file_name);
  const data = typeof fields.file_data === 'string' ? fields.file_data : '';
  if (!name || !data) throw badRequest('File name and data are required');
  // Decoding comes before storing, so that the size counts real bytes: 'aGk=' has 4 characters and
  // is stored as 2 bytes.
  const file = { name, type: readText(fields.file_type), content: Buffer.from(data, 'base64') };
  return transaction(async (client) => {
    // This has to come before storeFile, which takes the request id as given and looks at no
    // company.
    await holdRequest(client, author.companyId, requestId);
    auditChange(client, author.companyId, author.actor, 'payment request', requestId, 'update', `File added: ${name}`);
    return storeFile(client, author, requestId, file);
  });
}

/**
 * Runs on the client of its caller, so the file is kept or rolled back with the rest of that
 * transaction. The uploader's name is the actor's label, or else the username of the user id. A
 * missing type is stored as application/octet-stream.
 */
export async function storeFile(
  client: Runner,
  { userId, actor }: Author,
  requestId: number,
  { name, type, content }: NewFile,
): Promise<RequestFile> {
  const { rows } = await client.query<RequestFile>(
    `INSERT INTO tamrix_attachments
       (request_id, file_name, file_type, file_size, file_data, uploaded_by_user_id, uploaded_by_name)
     VALUES ($1, $2, $3, $4, $5, $6, COALESCE($7, (SELECT username FROM users WHERE id = $6)))
     RETURNING ${fileColumns}`,
    [requestId, name, type ?? 'application/octet-stream', content.length, content, userId, actor.label ?? null],
  );
  return rows[0]!;
}

const shownTypes = ['image/jpeg', 'image/png', 'image/gif', 'image/webp', 'application/pdf'];

/** A file is served as what it holds, whatever its sender said. */
export async function readFile(companyId: number, id: number): Promise<ServedFile> {
  // An attachment is tied to a company only through its request, hence the join. A file of another
  // company gives the same answer as one that doesn't exist.
  const { rows } = await query<{ file_name: string; file_data: Buffer }>(
    `SELECT file_name, file_data FROM tamrix_attachments attachment JOIN tamrix_requests request ON request.id = request_id
     WHERE attachment.id = $1 AND company_id = $2`,
    [id, companyId],
  );
  const [file] = rows;
  if (!file) throw notFound('Attachment not found');
  // The type is found from the first 4100 bytes. A failing or fruitless detection ends as an empty
  // string, which isn't among the shown types.
  const found = (await fileTypeFromBuffer(file.file_data.subarray(0, 4100)).catch(() => undefined))?.mime ?? '';
  // A ZIP archive sent as image/png is found to be application/zip, which isn't in the list, so it
  // goes out as application/octet-stream.
  const type = shownTypes.includes(found) ? found : 'application/octet-stream';
  return { name: file.file_name, type, content: file.file_data };
}

export async function deleteFile({ companyId, actor }: Author, id: number): Promise<void> {
  await transaction(async (client) => {
    // One statement checks the company, deletes, and returns the name and request id that the
    // audit entry needs once the row is gone.
    const { rows } = await client.query<{ file_name: string; request_id: number }>(
      `DELETE FROM tamrix_attachments attachment USING tamrix_requests request
       WHERE attachment.id = $1 AND request.id = request_id AND company_id = $2 RETURNING file_name, request_id`,
      [id, companyId],
    );
    const [file] = rows;
    if (!file) throw notFound('Attachment not found');
    const summary = `File deleted: ${file.file_name}`;
    auditChange(client, companyId, actor, 'payment request', file.request_id, 'update', summary);
  });
}
