// Sales reps from a file, before a history that names them arrives.
import { join } from 'node:path';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { database, isConnectionError, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { Answer, created, type UploadCall } from '../../../frame/server/routes.ts';
import { runInWorker } from '../../../frame/server/workers.ts';
import { vendorKind } from '../../../parties/common/party-kinds.ts';
import type { SalesRep } from '../../../parties/common/sales-rep.ts';
import { announceParty, type PartyRow } from '../../../parties/server/parties.ts';
import type { CommittedContacts } from '../../common/list-imports.ts';
import type { DetectedReps, ImportedRep } from '../../common/sales-rep-rows.ts';
import type { parseSalesRepImportFile } from './contact-file-worker.ts';
import { readingLimits, textOf } from './contact-lists.ts';

/**
 * Brings in sales reps in two requests that share no state on the server. The preview has a worker
 * parse the uploaded file, compares the names with the company's stored reps and writes nothing.
 * The commit takes its rows from the request body, not from the preview, so it checks names again
 * and lets the database decide which exist already. It inserts row by row in one transaction, on
 * request with a vendor for each new rep, and answers with counts and the rows that were refused.
 */
const reader = join(import.meta.dirname, 'contact-file-worker.ts');

export async function previewReps({ companyId, files }: UploadCall) {
  const [file] = files;
  if (!file) throw badRequest('No file uploaded');
  const asked = { path: file.path, filename: file.filename };
  const read = await runInWorker<typeof parseSalesRepImportFile>(
    reader,
    'parseSalesRepImportFile',
    asked,
    readingLimits,
  );
  const { reps, detected } = read;
  // Answered and not thrown, so that the client gets `detected` along with the reason.
  if (reps.length === 0) return new Answer(400, { error: whyNone(detected), detected });
  const { rows } = await database.query<Pick<SalesRep, 'id' | 'name' | 'initials'>>(
    'SELECT id, name, initials FROM sales_reps WHERE company_id = $1',
    [companyId],
  );
  // Keyed in lower case, so "ann lee" in the file meets a stored "Ann Lee". Of stored names that
  // differ only in case, the last one read stays in the map.
  const known = new Map(rows.map((row) => [row.name.toLowerCase(), row]));
  const to_create: ImportedRep[] = [];
  const already_exists: (ImportedRep & { existing_id: number })[] = [];
  const conflicts: (ImportedRep & { existing_id: number; existing_initials: string })[] = [];
  // The map is not extended here: a name that `reps` holds twice and that is not stored goes into
  // `to_create` twice.
  for (const rep of reps) {
    const same = known.get(rep.name.toLowerCase());
    // Initials conflict only when both sides have some. "JS" against a stored "JD" is a conflict;
    // "js" against "JS", or initials missing on either side, counts as existing.
    if (!same) to_create.push(rep);
    else if (rep.initials && same.initials && rep.initials.toLowerCase() !== same.initials.toLowerCase())
      conflicts.push({ ...rep, existing_id: same.id, existing_initials: same.initials });
    else already_exists.push({ ...rep, existing_id: same.id });
  }
  return {
    success: true,
    total_in_file: reps.length,
    to_create_count: to_create.length,
    already_exists_count: already_exists.length,
    conflict_count: conflicts.length,
    ...{ to_create, already_exists, conflicts, detected },
  };
}

/**
 * The checks run from coarse to fine: format, header, data rows, name column. Each message relies
 * on the earlier checks having passed, so their order matters.
 */
function whyNone(detected: DetectedReps): string {
  const none = 'No sales reps found in file. ';
  const { format, all_iif_headers_seen: headers, salesrep_data_lines: lines } = detected;
  if (format !== 'iif')
    return `${none}Expected CSV columns: Sales Rep / Name (required), Initials, optional Type / Email / Commission %.`;
  if (!detected.salesrep_header_found) {
    const seen = headers.length > 0 ? `Headers I did see: ${headers.slice(0, 10).join(', ')}. ` : '';
    return `${none}The file looks like IIF but no \`!SALESREP\` header line was found. ${seen}In QuickBooks Desktop use File → Utilities → Export → Lists to IIF Files → check Sales Rep List → Export.`;
  }
  if (lines === 0)
    return `${none}Found the !SALESREP header block but no SALESREP data rows after it — the list is empty in QuickBooks.`;
  const columns = detected.salesrep_header_columns.join(', ');
  return `${none}Found ${lines} SALESREP row(s) but couldn't extract names — column "NAME" may be missing from the header. Header columns seen: ${columns}.`;
}

export async function commitReps({ companyId, actor }: Author, body: unknown): Promise<Answer> {
  const { to_create: asked, create_matching_vendors: withVendors } = fieldsOf(body);
  if (!Array.isArray(asked) || asked.length === 0) throw badRequest('to_create[] is required');
  // One transaction holds all rows, with a savepoint around each insert. A refused row is undone
  // alone, while an error that leaves this callback undoes the whole import.
  const answer = await transaction(async (client): Promise<Required<CommittedContacts>> => {
    const counts = { created: 0, vendors_created: 0, skipped: 0 };
    const errors: CommittedContacts['errors'] = [];
    /** Null when it was refused, which keeps nobody else from being created. */
    const attempt = async <Result>(rep: string, complaint: string, work: () => Promise<Result>) => {
      try {
        // PostgreSQL refuses further statements in a transaction after one has failed, until it is
        // rolled back to a savepoint. Without this, one bad row would fail all that follow it.
        return await client.savepoint(work);
      } catch (error) {
        // With the connection lost no further row can be written, so this must not be recorded as
        // a fault of one rep.
        if (isConnectionError(error)) throw error;
        errors.push({ rep, error: complaint + (error as Error).message });
        return null;
      }
    };
    for (const fields of asked.map(fieldsOf)) {
      const name = textOf(fields.name).trim();
      // Three outcomes: null was refused and is in `errors` already, an empty array means no name
      // or a name that exists and counts as skipped, and one row is a new rep.
      const reps = name ? await attempt(name, '', () => insertRep(client, companyId, name, fields)) : [];
      if (!reps) continue;
      const [rep] = reps;
      if (!rep) {
        counts.skipped += 1;
        continue;
      }
      counts.created += 1;
      if (withVendors !== true) continue;
      // Has a savepoint of its own, after the rep's: when the vendor is refused, the rep stays and
      // stays counted. A vendor name that is taken gives undefined, which is neither counted nor
      // reported.
      const vendor = await attempt(name, 'Vendor create failed: ', () => insertVendorOf(client, rep));
      if (vendor) counts.vendors_created += 1;
    }
    const { created: reps, vendors_created: vendors, skipped } = counts;
    const summary = `Imported ${reps} sales reps (${vendors} matching vendors, ${skipped} already existed)`;
    auditChange(client, companyId, actor, 'sales_rep_bulk_import', 0, 'imported', summary);
    return { success: true, ...counts, errors };
  });
  return created(answer);
}

async function insertRep(
  client: Transaction,
  companyId: number,
  name: string,
  fields: Record<string, unknown>,
): Promise<SalesRep[]> {
  // The order of these columns must match $3 to $6 of the insert. Blank texts are stored as null.
  const texts = ['initials', 'rep_type', 'email', 'phone'].map((column) => textOf(fields[column]).trim() || null);
  // parseFloat reads the leading number, so "7.5%" gives 7.5. Text without one gives NaN, which is
  // stored as null.
  const percent = Number.parseFloat(textOf(fields.default_commission_percent));
  const { rows } = await client.query<SalesRep>(
    `INSERT INTO sales_reps (company_id, name, initials, rep_type, email, phone, default_commission_percent, is_active)
     VALUES ($1, $2, $3, $4, $5, $6, $7, $8)
     ON CONFLICT (company_id, name) DO NOTHING RETURNING *`,
    [companyId, name, ...texts, Number.isNaN(percent) ? null : percent, fields.is_active !== false],
  );
  return rows;
}

/** Commissions are paid to vendors. One that has the name already is linked by people, who know whether it is the same. */
async function insertVendorOf(client: Transaction, rep: SalesRep): Promise<PartyRow | undefined> {
  // Copies from the stored rep and not from the request, so the vendor gets the trimmed values.
  // This works before the commit because both statements run in the same transaction.
  const { rows } = await client.query<PartyRow>(
    `INSERT INTO vendors (company_id, vendor_name, email, phone, is_active, is_1099_eligible, vendor_1099_type)
     SELECT company_id, name, email, phone, TRUE, TRUE, 'NEC' FROM sales_reps WHERE id = $1
     ON CONFLICT (company_id, vendor_name) DO NOTHING RETURNING *`,
    [rep.id],
  );
  const [vendor] = rows;
  if (!vendor) return undefined;
  await client.query('UPDATE sales_reps SET vendor_id = $2, updated_at = now() WHERE id = $1', [rep.id, vendor.id]);
  // Waits for the commit, so that nobody is told of a vendor that a later failure in this
  // transaction takes back.
  client.afterCommit(() => announceParty(vendorKind, vendor, 'created'));
  return vendor;
}
