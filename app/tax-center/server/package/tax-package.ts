// The year's reports as one document for the accountant.
import { join } from 'node:path';
import { paperSizeOf } from '../../../documents/common/paper/parties.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { branding } from '../../../frame/server/branding.ts';
import { query } from '../../../frame/server/database.ts';
import type { ServedFile } from '../../../frame/server/downloads.ts';
import { emitProgress } from '../../../frame/server/events.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import type { CompanyCall } from '../../../frame/server/routes.ts';
import { runInWorker } from '../../../frame/server/workers.ts';
import {
  type PackageFormat,
  type PackageProgress,
  type PackageReport,
  packageProgressEvent,
  packageReports,
} from '../../common/package/package-reports.ts';
import { taxYearIn } from '../returns/tax-figures.ts';
import { taxFileName } from '../returns/tax-files.ts';
import { readPackageReports } from './package-reports.ts';
import type { drawPackage, writePackage } from './package-worker.ts';

/** For whom a package is made. */
export type PackageReader = Pick<CompanyCall, 'companyId' | 'userRole' | 'user'>;

/**
 * Checks the year first, then the selection, then settles the format, so nothing is read from the
 * books for a request that is refused. Progress goes as events to the user who asked, while the
 * file itself is the answer.
 */
export async function buildTaxPackage(reader: PackageReader, body: unknown): Promise<ServedFile> {
  const { taxYear: year, reports: sent, packageFormat } = fieldsOf(body);
  const taxYear = taxYearIn(year);
  // Filtering the known list, not the one sent, drops unknown names and duplicates and fixes the
  // order of the reports. Anything but an array selects nothing.
  const selected = packageReports.filter((report) => Array.isArray(sent) && sent.includes(report));
  if (selected.length === 0) throw badRequest('Please select at least one report to include');
  return drawFile(reader, taxYear, selected, formatOf(packageFormat), (progress) =>
    emitProgress(reader.user.id, packageProgressEvent, progress),
  );
}

/**
 * Only the exact text 'csv' gives CSV; a missing format or 'CSV' gives a PDF.
 */
export const formatOf = (format: unknown): PackageFormat => (format === 'csv' ? 'csv' : 'pdf');

/**
 * The two minutes cover the worker's drawing, not the reading of the reports, which is done before
 * it starts.
 */
const limits = {
  timeoutMs: 120_000,
  tooMuch: 'This package is too long. Leave the general ledger out, and export it from the reports.',
};

/**
 * Reads all data here and leaves only the drawing to the worker, which gets plain values and needs
 * no database.
 */
async function drawFile(
  { companyId, userRole }: PackageReader,
  taxYear: number,
  selected: readonly PackageReport[],
  format: PackageFormat,
  onProgress: (progress: PackageProgress) => void,
): Promise<ServedFile> {
  const { rows } = await query<{ name: string; tax_id: string | null; country: string | null }>(
    'SELECT name, tax_id, country FROM companies WHERE id = $1',
    [companyId],
  );
  // The company has to exist: without a row this line throws.
  const { name: company, tax_id: ein, country } = rows[0]!;
  const reports = await readPackageReports({ companyId, userRole, company, taxYear }, selected, (name, done, total) =>
    onProgress({ name, done, total }),
  );
  const paper = {
    company,
    ein: ein ?? '',
    taxYear,
    brand: branding.app.name,
    today: todayLocal(),
    size: paperSizeOf({ company_country: country }),
  };
  const file = join(import.meta.dirname, 'package-worker.ts');
  // The worker's functions are imported as types only and named by text here, so a renamed export
  // in package-worker.ts has to be renamed here as well.
  const bytes =
    format === 'pdf'
      ? await runInWorker<typeof drawPackage>(file, 'drawPackage', { paper, reports }, limits)
      : await runInWorker<typeof writePackage>(file, 'writePackage', { paper, reports }, limits);
  const type = format === 'pdf' ? 'application/pdf' : 'text/csv; charset=utf-8';
  // The format doubles as the extension: "Oak & Pine, LLC" gives
  // Oak-Pine-LLC-tax-package-2025.pdf.
  return { name: `${taxFileName(company, 'tax-package', taxYear)}.${format}`, type, content: Buffer.from(bytes) };
}
