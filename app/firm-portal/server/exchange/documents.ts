// Files that the firm and its client exchange. Either side sends and reads them, and only the firm deletes them.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { query, type Transaction, transaction } from '../../../frame/server/database.ts';
import { answerFile } from '../../../frame/server/downloads.ts';
import { fewAtOnce } from '../../../frame/server/few-at-once.ts';
import { badRequest, forbidden, notFound } from '../../../frame/server/refusal.ts';
import { saveOnce } from '../../../frame/server/request-keys.ts';
import { type Call, readId, type SignedInCall } from '../../../frame/server/routes.ts';
import { readTypedLine } from '../../../portal/server/typed-lines.ts';
import { type FirmDocument, largestFile, type PortalDocument, type Side } from '../../common/firm-portal.ts';
import { type FirmCall, firmAuthor, requireFirmRow } from '../firm-access.ts';
import { logFirmPortalActivity } from '../people/activity.ts';
import { type ClientCall, formOf } from '../people/sessions.ts';
import { auditPortal, findSettings } from '../settings.ts';

/**
 * Shared by the lists and by the answer to an upload. The content is left out, so a list never
 * loads the files themselves.
 */
const columns = 'id, file_name, file_type, file_size::float8 AS file_size, description, created_at';

const tooMany = 'Two of your files are on their way already. Wait until one of them has arrived.';
/**
 * Two counters, because firm and clients have their own user ids: user 7 of the firm and client 7
 * are different people and must not block each other. Uploads and downloads of one side share a
 * counter.
 */
const [fewOfFirm, fewOfClient] = [fewAtOnce(2, tooMany), fewAtOnce(2, tooMany)];
/**
 * Gives a client the shape by which the counter tells people apart.
 */
const personOf = ({ firmClient: { userId, companyId } }: ClientCall) => ({ localUserId: userId, companyId });

interface Upload {
  name: string | null;
  /**
   * Null if the data is missing, empty or no text.
   */
  content: Buffer | null;
  type: string;
  /**
   * What the sender states, if it is a positive whole number. Null makes the length of the decoded
   * content count.
   */
  size: number | null;
  description: string | null;
}

/**
 * Leaves a missing name or content as null and does not refuse it, since each side words that
 * refusal differently. A type that does not look like `text/plain` becomes the general binary one.
 */
function readUpload(body: unknown): Upload {
  const { fileName, fileData, fileType, fileSize, description } = fieldsOf(body);
  const type = readText(fileType) ?? '';
  const name = readTypedLine(fileName);
  // The name becomes a header, and lists read both of all documents at once.
  if ((name?.length ?? 0) > 255) throw badRequest('This file name is too long.');
  if ((readText(description)?.length ?? 0) > 2000) throw badRequest('This description is too long.');
  return {
    name,
    content: typeof fileData === 'string' && fileData ? Buffer.from(fileData, 'base64') : null,
    // It becomes a header of the download.
    type: /^[\w.+-]+\/[\w.+-]+$/.test(type) ? type : 'application/octet-stream',
    size: Number.isSafeInteger(fileSize) && Number(fileSize) > 0 ? Number(fileSize) : null,
    description: readText(description),
  };
}

async function storeDocument(
  client: Transaction,
  companyId: number,
  side: Side,
  uploaderId: number | null,
  { name, content, type, size, description }: Upload,
): Promise<PortalDocument> {
  // Both callers have made sure of name and content before they get here, which `content!` relies
  // on.
  const { rows } = await client.query<PortalDocument>(
    `INSERT INTO firm_portal_documents
       (company_id, uploaded_by_type, uploaded_by_id, file_name, file_type, file_size, file_data, description)
     VALUES ($1, $2, $3, $4, $5, $6, $7, $8) RETURNING ${columns}`,
    [companyId, side, uploaderId, name, type, size ?? content!.length, content, description],
  );
  return rows[0]!;
}

export async function uploadFromFirm(call: FirmCall) {
  const { companyId, localUserId, body } = call;
  const upload = readUpload(body);
  if (!upload.name || !upload.content) throw badRequest('Company ID, file name, and file data are required');
  // Writes in the transaction that `saveOnce` hands over, and what it returns becomes the answer
  // to the upload.
  const store = async (client: Transaction) => {
    const document = await storeDocument(client, companyId, 'accountant', localUserId, upload);
    return { success: true, document };
  };
  // The place among the two is taken first, so an upload that is turned away never begins to
  // store.
  return fewOfFirm(call, () => saveOnce(companyId, body, store));
}

export async function uploadFromClient(call: ClientCall) {
  const { companyId, userId, clientName } = call.firmClient;
  // Asked before the body is read, so that nothing is decoded for a portal that does not share
  // documents. Without a settings row sharing is allowed.
  if ((await findSettings(companyId))?.show_documents === false) throw forbidden('Document sharing is not enabled');
  const upload = readUpload(call.body);
  if (!upload.name || !upload.content) throw badRequest('File name and data are required');
  // Measured after decoding: exactly 10,485,760 bytes still pass, although they travel as
  // 13,981,016 characters of Base64.
  if (upload.content.length > largestFile) throw badRequest('File too large. Max 10 MB.');
  const store = async (client: Transaction) => {
    const document = await storeDocument(client, companyId, 'client', userId, upload);
    const who = { companyId, actorId: userId, actorName: clientName, ip: call.ip };
    // Waits for the commit, so that an upload that is rolled back leaves no entry in the log.
    client.afterCommit(() => logFirmPortalActivity({ ...who, action: 'document_upload', details: document.file_name }));
    return { success: true, document };
  };
  return fewOfClient(personOf(call), () => saveOnce(companyId, formOf(call), store));
}

/**
 * Shows hidden documents too and does not ask whether sharing is switched on. The id settles the
 * order of files stored at the same moment.
 */
export async function listForFirm({ companyId }: FirmCall) {
  const { rows: documents } = await query<FirmDocument>(
    `SELECT ${columns}, uploaded_by_type, is_visible_to_client FROM firm_portal_documents
     WHERE company_id = $1 ORDER BY created_at DESC, id DESC`,
    [companyId],
  );
  return { success: true, documents };
}

export async function listForClient({ firmClient: { companyId } }: ClientCall) {
  if ((await findSettings(companyId))?.show_documents === false)
    throw forbidden('Document sharing is not enabled for this portal');
  const { rows: documents } = await query<PortalDocument>(
    `SELECT ${columns} FROM firm_portal_documents
     WHERE company_id = $1 AND is_visible_to_client ORDER BY created_at DESC, id DESC`,
    [companyId],
  );
  return { success: true, documents };
}

/**
 * False: the firm may also fetch what its client does not see.
 */
export const downloadForFirm = (call: FirmCall): Promise<Buffer> =>
  fewOfFirm(call, () => download(call, call.companyId, false));

export const downloadForClient = (call: ClientCall): Promise<Buffer> =>
  fewOfClient(personOf(call), () => download(call, call.firmClient.companyId, true));

/**
 * For a client `$3` is true, so the row must be visible; for the firm it is false, and NOT makes
 * the condition hold for each row. An unreadable id is null and finds nothing.
 */
async function download(call: Call, companyId: number, isForClient: boolean): Promise<Buffer> {
  const { rows } = await query<{ name: string; type: string; content: Buffer }>(
    `SELECT file_name AS name, file_type AS type, file_data AS content FROM firm_portal_documents
     WHERE id = $1 AND company_id = $2 AND (is_visible_to_client OR NOT $3)`,
    [readId(call.params.docId), companyId, isForClient],
  );
  // Hidden, foreign and missing documents get the same answer, so a client does not learn that a
  // hidden one exists.
  if (!rows[0]) throw notFound('Document not found');
  return answerFile(call, rows[0]);
}

export async function deleteDocument(call: SignedInCall) {
  const missing = 'Document not found';
  const id = readId(call.params.id);
  // The route names only the document, so its row has to tell which company it belongs to before
  // the right to write there can be checked.
  const { rows } = await query<{ company_id: number; file_name: string }>(
    'SELECT company_id, file_name FROM firm_portal_documents WHERE id = $1',
    [id],
  );
  // Gets undefined if there is no such row, and refuses with the same words. Past this line the
  // row is known to exist.
  await requireFirmRow(call, rows[0], 'write', missing);
  const { company_id: companyId, file_name: name } = rows[0]!;
  await transaction(async (client) => {
    const { rowCount } = await client.query('DELETE FROM firm_portal_documents WHERE id = $1', [id]);
    // Somebody else may have deleted it since the check above. The refusal then ends the
    // transaction before anything is written to the audit.
    if (rowCount === 0) throw notFound(missing);
    auditPortal(client, firmAuthor(call, companyId), `Document ${name} deleted from the client portal`);
  });
  return { success: true, message: 'Document deleted' };
}
