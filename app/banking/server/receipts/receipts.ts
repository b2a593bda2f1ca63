// Receipts and vendor invoices that people have filed: each may belong to a vendor, and document one bill or one entry.
import { readFile } from 'node:fs/promises';
import { fileTypeFromBuffer } from 'file-type';
import { type BodyColumns, readColumns, readDate, readDecimal, readText } from '../../../frame/common/body-columns.ts';
import { isCalendarDate } from '../../../frame/common/dates.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import type { Pagination } from '../../../frame/common/pagination.ts';
import { type Actor, auditChange } from '../../../frame/server/audit.ts';
import { query, transaction } from '../../../frame/server/database.ts';
import type { ServedFile } from '../../../frame/server/downloads.ts';
import { paginationOf } from '../../../frame/server/paging.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { decimalColumn, readId } from '../../../frame/server/routes.ts';
import { holdRecord, insertRow, requireOwn, updateRow } from '../../../frame/server/rows.ts';
import type { UploadedFile } from '../../../frame/server/uploads.ts';
import type { Receipt, UnlinkedReceipt, UploadedReceipt, VendorReceipt } from '../../common/receipts/receipts.ts';
import { extractReceiptData, pictureOfHeic, type ReceiptFile } from './receipt-reader.ts';

const missing = 'Receipt not found';
/** The type of documents that other records keep, which lists of receipts leave out. */
export const proof = 'proof';
/**
 * Whatever isn't a vendor invoice becomes a plain receipt, "proof" included. So a request can't
 * set that type: it enters through the parameter of `storeDocument`.
 */
const readType = (value: unknown) => (value === 'vendor_invoice' ? 'vendor_invoice' : 'receipt');

/** Files a document first and reads it then: whatever happens meanwhile, it is there. */
export async function fileReceipt(
  companyId: number,
  actor: Actor,
  upload: UploadedFile | undefined,
  body: unknown,
): Promise<UploadedReceipt> {
  if (!upload) throw badRequest('No file uploaded');
  const fields = fieldsOf(body);
  const receipt_type = readType(fields.receipt_type);
  const file = await openUpload(upload);
  // The transaction inside has ended before the extraction starts, so no database work stays open
  // during the long wait for the model.
  const id = await storeDocument(companyId, actor, upload.filename, file, receipt_type, readId(fields.vendor_id));
  const extracted = await extractReceiptData(file, receipt_type);
  // `extraction` keeps the whole result as it was read, while the columns take checked values: a
  // date like 2015-24-01 stays in the JSON and is stored as null in its column. If the receipt was
  // deleted meanwhile, this changes no row and raises no error.
  await query(
    `UPDATE receipts SET extraction = $3, extracted_vendor = $4, extracted_amount = $5, extracted_date = $6,
       extraction_confidence = $7
     WHERE id = $1 AND company_id = $2`,
    [
      id,
      companyId,
      JSON.stringify(extracted),
      extracted.vendor,
      readDecimal(extracted.amount),
      isCalendarDate(extracted.date) ? extracted.date : null,
      extracted.confidence,
    ],
  );
  return { receipt_id: id, extracted };
}

/** Keeps a document. One of the type `proof` belongs to another record, and waits for no bill. */
export function storeDocument(
  companyId: number,
  actor: Actor,
  filename: string,
  file: ReceiptFile,
  receipt_type: string,
  assigned_vendor_id: number | null = null,
): Promise<number> {
  // Both inserts share one transaction, so a receipt without its file can't be left behind. The
  // vendor is checked first; null, for no vendor, passes.
  return transaction(async (client) => {
    await requireOwn(client, companyId, { vendors: [assigned_vendor_id] });
    const receipt = await insertRow<Receipt>(client, 'receipts', companyId, {
      original_filename: readText(filename),
      file_type: file.type,
      file_size: file.content.length,
      receipt_type,
      status: receipt_type === proof ? 'reviewed' : 'pending',
      assigned_vendor_id,
    });
    // The bytes have a table of their own, so queries that select `receipt.*` don't load them.
    await insertRow(client, 'receipt_files', companyId, { receipt_id: receipt.id, file_data: file.content });
    auditChange(client, companyId, actor, 'filed receipt', receipt.id, 'create', `Receipt filed: ${filename}`);
    return receipt.id;
  });
}

/**
 * The same types that `documentFor` accepts. Everything else but HEIC is stored as a plain
 * download, for which the model isn't asked.
 */
const shownTypes = ['image/jpeg', 'image/png', 'image/gif', 'image/webp', 'application/pdf'];

/** A file is what it holds, whatever its name says. What is no receipt can be fetched again, but is never shown. */
export async function openUpload({ path }: UploadedFile): Promise<ReceiptFile> {
  const content = await readFile(path);
  // The start of the file is enough to find its signature. A failing detection counts as an
  // unknown type and doesn't fail the upload.
  const found = (await fileTypeFromBuffer(content.subarray(0, 4100)).catch(() => undefined))?.mime ?? '';
  if (/^image\/hei[cf]/.test(found)) {
    const picture = await pictureOfHeic(path);
    // After a conversion `content` is the JPEG, but `path` still leads to the original HEIC file,
    // so whoever needs the picture must use `content`.
    return picture ? { path, type: 'image/jpeg', content: picture } : { path, type: 'image/heic', content };
  }
  return { path, type: shownTypes.includes(found) ? found : 'application/octet-stream', content };
}

/**
 * Callers append further conditions with AND, so the company must stay the first parameter. The
 * left joins keep receipts that have no vendor or account yet.
 */
const receiptSql = `
  SELECT receipt.*, vendor.vendor_name, account.account_name
  FROM receipts receipt
    LEFT JOIN vendors vendor ON vendor.id = assigned_vendor_id
    LEFT JOIN accounts account ON account.id = assigned_account_id
  WHERE receipt.company_id = $1`;

export async function listReceipts(
  companyId: number,
  { status, receipt_type: type, limit, page }: Record<string, string | undefined>,
): Promise<{ receipts: Receipt[]; pagination: Pagination }> {
  // What isn't an id falls back to page 1 and 50 rows. Page 3 with 50 rows skips 2 * 50 = 100.
  const paging = { page: readId(page) ?? 1, pageSize: readId(limit) ?? 50 };
  const filters = [companyId, status || null, type || null];
  // Without a type, the third parameter is null and each row's type is compared with itself,
  // except that `proof` turns into null and so doesn't match. With a type, rows of just that type
  // match, so proofs can be asked for by name. The id in the order settles ties, so rows filed at
  // the same moment don't change places between pages.
  const { rows: receipts } = await query<Receipt>(
    `${receiptSql} AND ($2::text IS NULL OR status = $2) AND receipt_type IS NOT DISTINCT FROM COALESCE($3, NULLIF(receipt_type, '${proof}'))
     ORDER BY receipt.created_at DESC, receipt.id DESC LIMIT $4 OFFSET $5::bigint * $4`,
    [...filters, paging.pageSize, paging.page - 1],
  );
  // The condition repeats that of the list with the same three parameters. Change both together,
  // or the page count won't fit the rows.
  const { rows } = await query<{ count: number }>(
    `SELECT count(*)::integer AS count FROM receipts
     WHERE company_id = $1 AND ($2::text IS NULL OR status = $2) AND receipt_type IS NOT DISTINCT FROM COALESCE($3, NULLIF(receipt_type, '${proof}'))`,
    filters,
  );
  return { receipts, pagination: paginationOf(paging, rows[0]!.count) };
}

export async function readReceipt(companyId: number, id: number): Promise<Receipt> {
  const { rows } = await query<Receipt>(`${receiptSql} AND receipt.id = $2`, [companyId, id]);
  if (!rows[0]) throw notFound(missing);
  return rows[0];
}

export async function listUnlinkedReceipts(companyId: number): Promise<UnlinkedReceipt[]> {
  // Only the link to a bill counts here: a receipt that documents an entry is still listed. The
  // newest 100 are returned, without paging.
  const { rows } = await query<UnlinkedReceipt>(
    `SELECT id, original_filename, file_type, file_size, receipt_type, extracted_vendor, extracted_amount, created_at
     FROM receipts
     WHERE company_id = $1 AND linked_bill_id IS NULL AND status <> 'deleted' AND receipt_type <> '${proof}'
     ORDER BY created_at DESC, id DESC LIMIT 100`,
    [companyId],
  );
  return rows;
}

export async function listVendorReceipts(companyId: number, vendorId: number): Promise<VendorReceipt[]> {
  // Neither status nor type narrows this list, so receipts that are already attached to bills
  // appear too.
  const { rows } = await query<VendorReceipt>(
    `SELECT id, original_filename, file_type, file_size, receipt_type, status, extracted_vendor, extracted_amount,
       extracted_date, extraction_confidence, linked_transaction_id, linked_bill_id, created_at
     FROM receipts WHERE company_id = $1 AND assigned_vendor_id = $2 ORDER BY created_at DESC, id DESC`,
    [companyId, vendorId],
  );
  return rows;
}

export async function readReceiptFile(companyId: number, id: number): Promise<ServedFile> {
  // The inner join means that a receipt whose file row is absent is reported as not found too.
  const { rows } = await query<{ name: string | null; type: string; content: Buffer }>(
    `SELECT original_filename AS name, COALESCE(file_type, 'application/octet-stream') AS type, file_data AS content
     FROM receipts JOIN receipt_files ON receipt_id = receipts.id
     WHERE receipts.id = $1 AND receipts.company_id = $2`,
    [id, companyId],
  );
  if (!rows[0]) throw notFound(missing);
  // The name can be null in the table, while a download needs one: receipt 7 becomes "receipt-7".
  return { ...rows[0], name: rows[0].name ?? `receipt-${id}` };
}

/**
 * The columns that a correction may set. `linked_bill_id` isn't among them, because `linkReceipt`
 * sets it with its own check and audit text.
 */
const corrections: BodyColumns = {
  receipt_type: [readType],
  extracted_vendor: [readText],
  extracted_amount: [decimalColumn('The amount', { digits: 15, decimals: 2 })],
  extracted_date: [readDate],
  assigned_vendor_id: [readId],
  assigned_account_id: [readId],
  linked_transaction_id: [readId],
};

/** What people correct counts as reviewed. */
export function correctReceipt(companyId: number, actor: Actor, id: number, body: unknown): Promise<Receipt> {
  const fields = fieldsOf(body);
  const columns = readColumns(fields, corrections);
  return transaction(async (client) => {
    // The body's `updated_at` goes along and may be left out. Corrections and changes of the bill
    // both store a new one.
    await holdRecord<Receipt & { updated_at: Date }>(client, 'receipts', companyId, id, fields.updated_at, missing);
    // The ids come from the request, so each must belong to this company before it is stored.
    // Columns that weren't sent are undefined and pass.
    await requireOwn(client, companyId, {
      vendors: [columns.assigned_vendor_id],
      accounts: [columns.assigned_account_id],
      transactions: [columns.linked_transaction_id],
    });
    // The status comes after the spread, so no corrected column can replace it.
    const changed = { ...columns, status: 'reviewed', updated_at: new Date() };
    auditChange(client, companyId, actor, 'filed receipt', id, 'update', 'Receipt reviewed');
    return (await updateRow<Receipt>(client, 'receipts', companyId, id, changed))!;
  });
}

/** A receipt documents one bill: linked again, it moves there. */
export async function linkReceipt(companyId: number, actor: Actor, id: number, billId: number | null): Promise<void> {
  await transaction(async (client) => {
    // A bill of another company is refused before the receipt is touched; null, for detaching,
    // passes.
    await requireOwn(client, companyId, { bills: [billId] });
    // One column holds the link, so a new bill replaces the old one without a separate detaching
    // step.
    const columns = { linked_bill_id: billId, updated_at: new Date() };
    // The update itself tells whether the company has this receipt. Throwing inside the
    // transaction also keeps the audit entry from being written.
    if (!(await updateRow(client, 'receipts', companyId, id, columns))) throw notFound(missing);
    const summary = billId === null ? 'Receipt removed from its bill' : 'Receipt attached to a bill';
    auditChange(client, companyId, actor, 'filed receipt', id, 'update', summary);
  });
}

export async function deleteReceipt(companyId: number, actor: Actor, id: number): Promise<void> {
  await transaction(async (client) => {
    // RETURNING serves twice: no row means that this company has no such receipt, and the name is
    // still needed for the audit text once the row is gone.
    const { rows } = await client.query<{ original_filename: string | null }>(
      'DELETE FROM receipts WHERE id = $1 AND company_id = $2 RETURNING original_filename',
      [id, companyId],
    );
    if (!rows[0]) throw notFound(missing);
    auditChange(
      client,
      companyId,
      actor,
      'filed receipt',
      id,
      'delete',
      `Receipt deleted: ${rows[0].original_filename}`,
    );
  });
}
