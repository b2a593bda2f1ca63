// A company's books as a file: out of this installation, and into one of its companies.

import { createReadStream } from 'node:fs';
import { basename, resolve } from 'node:path';
import { checkCompanyDetails } from '../../../admin/common/company-details.ts';
import { fieldsOf, textOrNull } from '../../../frame/common/field-rules.ts';
import { requireLocalPerson } from '../../../frame/server/access/guards.ts';
import { actorOf } from '../../../frame/server/audit.ts';
import { isConnectionError } from '../../../frame/server/database.ts';
import { refuseInDemo } from '../../../frame/server/demo.ts';
import { answerFile } from '../../../frame/server/downloads.ts';
import { badRequest, forbidden, Refusal } from '../../../frame/server/refusal.ts';
import { keyedRequest } from '../../../frame/server/request-keys.ts';
import { acceptedBody, type CompanyCall, type Route, type SignedInCall } from '../../../frame/server/routes.ts';
import { openBooks, readMetadata } from '../books-file/read-books.ts';
import { exportCompanyData } from './company-export.ts';
import {
  type ImportOptions,
  type ImportResult,
  importCompanyData,
  importCompanyDataFromJson,
} from './company-import.ts';
import { listExportFiles } from './export-files.ts';

export const companyFileRoutes: Route[] = [
  {
    method: 'POST',
    path: '/api/companies/:companyId/backup/export',
    writes: 'ownRule',
    handle: async (call) => {
      requireAdmin(call, 'export');
      refuseInDemo('Saving company files');
      const result = await explain('Failed to export company data', () =>
        exportCompanyData(call.companyId, call.localUserId),
      );
      return { success: true, result };
    },
  },
  {
    method: 'POST',
    path: '/api/companies/:companyId/backup/import',
    writes: 'ownRule',
    handle: async (call) => {
      requireAdmin(call, 'import');
      const { filePath, overwriteExisting } = fieldsOf(call.body);
      const path = filePath ? await findListed(String(filePath), call) : null;
      if (!path) throw badRequest('File path is required');
      const options = { ...destinationOf(call), overwriteExisting: overwriteExisting === true };
      return imported(() => importCompanyData(path, options));
    },
  },
  {
    // The file itself comes as the form's file; those that fit into memory also as the member `backupData` of a JSON body.
    method: 'POST',
    path: '/api/companies/:companyId/backup/import-data',
    access: 'upload',
    writes: 'ownRule',
    // Said here too, so that nobody else's file is received first.
    roles: ['admin'],
    roleRefusal: 'Only admins can import company data',
    fileLimit: 4 * 1024 ** 3,
    bodyLimit: 100 * 1024 ** 2,
    handle: async (call) => {
      requireAdmin(call, 'import');
      const { backupData, overwriteExisting } = fieldsOf(call.body);
      const file = call.files[0]?.path;
      if (!file && !backupData) throw badRequest('Backup data is required');
      const metadata = file ? await readMetadata(openBooks(file)).catch(() => null) : fieldsOf(backupData).metadata;
      if (!fieldsOf(metadata).company_name) throw badRequest('Invalid backup file format - missing metadata');
      const options = { ...destinationOf(call), overwriteExisting: String(overwriteExisting ?? true) === 'true' };
      return imported(() => (file ? importCompanyData(file, options) : importCompanyDataFromJson(backupData, options)));
    },
  },
  {
    method: 'GET',
    path: '/api/companies/backups/list',
    access: 'signedIn',
    handle: async (call) => ({
      success: true,
      backups: await explain('Failed to list company backups', () => listExportFiles(call)),
    }),
  },
  {
    // For whoever works on another computer than the server, and can't get at its folders.
    method: 'GET',
    path: '/api/companies/backups/download',
    access: 'signedIn',
    failure: 'Failed to read the file of the company',
    handle: async (call) => {
      const path = await findListed(call.query.path ?? '', call);
      return answerFile(call, { name: basename(path), type: 'application/json', content: createReadStream(path) });
    },
  },
];

/** The company itself, or a new one with `asNewCompany`, which is called `newCompanyName`. */
function destinationOf(call: CompanyCall): Omit<ImportOptions, 'overwriteExisting'> {
  const { asNewCompany, newCompanyName } = fieldsOf(call.body);
  const target = { targetCompanyId: call.companyId, actor: actorOf(call), newCompanyName: textOrNull(newCompanyName) };
  if (String(asNewCompany) !== 'true') return target;
  requireLocalPerson(call);
  acceptedBody(checkCompanyDetails({ name: newCompanyName ?? '' }));
  return { ...target, isNew: true, request: keyedRequest(call.companyId, call.body) };
}

async function imported(work: () => Promise<ImportResult>) {
  const result = await explain('Failed to import company data', work);
  return { success: true, message: 'Company data imported successfully', result };
}

/** Any other path could be a file of somebody else. */
async function findListed(asked: string, call: SignedInCall): Promise<string> {
  const isAsked = (path: string) => resolve(path).toLowerCase() === resolve(asked).toLowerCase();
  const file = (await listExportFiles(call)).find(({ path }) => isAsked(path));
  if (!file) throw forbidden('That file is not one of the company backups available to you.');
  return file.path;
}

/** The file holds pay, bank details and credentials, so not even a membership without a role will do. */
function requireAdmin({ company }: CompanyCall, work: 'export' | 'import'): void {
  if (company.role_name !== 'admin') throw forbidden(`Only admins can ${work} company data`);
}

/** Files and folders fail in ways that only whoever reads the reason can help. */
async function explain<Result>(sentence: string, work: () => Promise<Result>): Promise<Result> {
  try {
    return await work();
  } catch (error) {
    // Those have a better sentence of their own.
    if (isConnectionError(error) || (error as { code?: string }).code === 'ENOSPC') throw error;
    if (!(error instanceof Refusal)) console.error(`${sentence}:`, error);
    throw new Refusal(500, sentence, { details: (error as Error).message });
  }
}
