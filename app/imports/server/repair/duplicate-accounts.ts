// Files of another product that name accounts by the last part of their path: people say which are meant, and get files back
// that can be imported. The books stay as they are.
import { join } from 'node:path';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import type { UploadCall } from '../../../frame/server/routes.ts';
import type { FileRules } from '../../../frame/server/uploads.ts';
import { runInWorker } from '../../../frame/server/workers.ts';
import type { Decisions } from '../../common/duplicate-accounts.ts';
import type { DuplicateChildren } from '../../common/duplicate-children.ts';
import type { fixDuplicateChildren } from './duplicate-accounts-worker.ts';

export const filesToMend: FileRules = { most: 5 };

const worker = join(import.meta.dirname, 'duplicate-accounts-worker.ts');
const limits = { timeoutMs: 120_000, tooMuch: 'These files are too large or damaged.' };

export async function mendDuplicateAccounts({ files, body }: UploadCall): Promise<DuplicateChildren> {
  const find = (field: string) => {
    const file = files.find((each) => each.field === field);
    return file ? { path: file.path, filename: file.filename } : null;
  };
  const [hierarchy, chart, transactions] = [
    find('hierarchyFile'),
    find('chartOfAccountsFile'),
    find('transactionsFile'),
  ];
  if (!hierarchy || !chart || !transactions)
    throw badRequest('Choose the account hierarchy, the chart of accounts and the list of all transactions.');
  return runInWorker<typeof fixDuplicateChildren>(
    worker,
    'fixDuplicateChildren',
    {
      ...{ hierarchy, chart, transactions },
      customers: find('customerTransFile'),
      vendors: find('vendorTransFile'),
      decisions: readDecisions(fieldsOf(body)),
    },
    limits,
  );
}

/** Null for the first request, which only asks what has to be decided. */
function readDecisions({ autoDumpTypes, confirmedMappings }: Record<string, unknown>): Decisions | null {
  if (autoDumpTypes === undefined && confirmedMappings === undefined) return null;
  const types = parse(autoDumpTypes ?? '[]');
  const mappings = parse(confirmedMappings ?? '{}');
  if (!Array.isArray(types)) throw badRequest('autoDumpTypes must be a list');
  return { autoDumpTypes: types.map(String), confirmedMappings: fieldsOf(mappings) };
}

function parse(text: unknown): unknown {
  try {
    return JSON.parse(String(text));
  } catch {
    throw badRequest('The decisions could not be read.');
  }
}
