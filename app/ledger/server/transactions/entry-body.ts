// The body of POST and PUT /api/transactions. Pages write its fields in camelCase, other callers as columns are named.
import { type BodyColumns, pickField, readColumns, readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf, validateDate } from '../../../frame/common/field-rules.ts';
import { todayLocal } from '../../../frame/common/local-dates.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { unbalancedSentence, validateTransactionBalance } from '../../common/journal-balance.ts';
import { type EntryLine, findImbalance } from '../journal/journal-lines.ts';
import type { EntryHeader } from '../journal/posting.ts';

export interface EntryBody {
  /** Holds only the columns that the body says something of. */
  header: Omit<EntryHeader, 'owner'>;
  lines: EntryLine[];
  /** The form's pairs of dimension and value; undefined from callers that know nothing of dimensions. */
  trackingAssignments: unknown;
  /** Names one of these dimensions by itself. */
  donorRestrictionId: unknown;
  /** When the entry had last been changed as its form read it; undefined from callers that don't say. */
  updatedAt: unknown;
}

/**
 * Balance is checked twice: first on the raw amounts, before any account or date is read, then on
 * the finished lines. A body with several faults is therefore refused for its amounts first.
 */
export function readEntryBody(body: unknown): EntryBody {
  const fields = fieldsOf(body);
  // An empty `entries` still wins over `lines`, which counts only when `entries` is null or
  // missing.
  const given = fields.entries ?? fields.lines;
  // Anything but an array is treated as no lines, so the check below gets an empty list.
  const lines = (Array.isArray(given) ? given : []).map(fieldsOf);
  const check = validateTransactionBalance(
    lines.map((line) => ({ debitAmount: pickField(line, debitNames), creditAmount: pickField(line, creditNames) })),
  );
  if (!check.valid) throw badRequest(check.error);
  const entry = {
    header: readHeader(fields),
    lines: lines.map(readLine),
    trackingAssignments: fields.tracking_assignments,
    donorRestrictionId: fields.donor_restriction_id,
    updatedAt: fields.updated_at,
  };
  // Works on the lines as they will be handed on, and names both totals in the refusal.
  const imbalance = findImbalance(entry.lines);
  if (imbalance) throw badRequest(unbalancedSentence(imbalance.debits, imbalance.credits));
  return entry;
}

/**
 * The balance check and readLine share these spellings; if they differed, the amounts checked
 * might not be the amounts returned.
 */
const debitNames = ['debitAmount', 'debit_amount', 'debit'];
const creditNames = ['creditAmount', 'credit_amount', 'credit'];

const sharedColumns: BodyColumns = {
  entity_type: [readText, 'entityType', 'entity_type'],
  entity_id: [readId, 'entityId', 'entity_id'],
  class_id: [readId, 'classId', 'class_id'],
  location_id: [readId, 'locationId', 'location_id'],
};

/**
 * For print_later only a literal true counts: 'true' or 1 gives false.
 */
const headerColumns: BodyColumns = {
  ...sharedColumns,
  description: [readText, 'description'],
  reference_number: [readText, 'reference', 'referenceNumber', 'reference_number'],
  transaction_type: [readText, 'transactionType', 'transaction_type'],
  print_later: [(value) => value === true, 'printLater', 'print_later'],
  payee_address: [readText, 'payeeAddress', 'payee_address'],
};

/**
 * On a line, `description` is another spelling of the memo, while on the header it fills a column
 * of its own.
 */
const lineColumns: BodyColumns = {
  ...sharedColumns,
  id: [readId, 'id'],
  memo: [readText, 'memo', 'description'],
  entity_name: [readText, 'entityName', 'entity_name'],
};

function readHeader(fields: Record<string, unknown>): EntryBody['header'] {
  const date = pickField(fields, ['transactionDate', 'transaction_date', 'date']);
  if (!validateDate(date, todayLocal())) throw badRequest('A valid transaction date is required');
  // Keeps the day alone: '2025-03-04T09:30' would become '2025-03-04'. The columns spread after it
  // hold no date, so they can't replace it.
  const header: EntryBody['header'] = {
    transaction_date: String(date).slice(0, 10),
    ...readColumns(fields, headerColumns),
  };
  // A missing or null reference counts as empty and passes; 100 characters pass, 101 don't.
  if ((header.reference_number ?? '').length > 100) throw badRequest('A reference can have at most 100 characters');
  return header;
}

function readLine(fields: Record<string, unknown>): EntryLine {
  const accountId = readId(pickField(fields, ['accountId', 'account_id']));
  if (accountId === null) throw badRequest('Every line needs an account');
  // The cast changes only the type. Amounts go on exactly as the body gave them, be they numbers
  // or text.
  const [debit, credit] = [pickField(fields, debitNames), pickField(fields, creditNames)] as [
    EntryLine['debit'],
    EntryLine['credit'],
  ];
  return { account_id: accountId, debit, credit, ...readColumns(fields, lineColumns) };
}
