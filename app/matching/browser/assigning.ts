// What a person decides about a waiting line: its account and its payee. The row shows a choice at once; whoever accepts the
// line waits for the server to have it.
import { capitalize } from '../../frame/browser/format.ts';
import { openQuickCreate, type PartyType } from '../../frame/browser/inputs/party-field.ts';
import { customerList, vendorList } from '../../frame/browser/lists.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { isAborted, RequestError, request } from '../../frame/browser/request.ts';
import type { BankLineInReview } from '../common/bank-review.ts';
import { changeLine, redrawLines, rowOf } from './review-list.ts';
import { findLine, review } from './review-state.ts';
import {
  createAccount,
  createCustomer,
  createVendor,
  employeeMemo,
  employeeName,
  populateMatchingDropdowns,
} from './row-pickers.ts';

export type Assignment = Partial<
  Pick<BankLineInReview, 'assigned_account_id' | 'assigned_vendor_id' | 'assigned_customer_id' | 'assigned_memo'>
>;

const saves = new Map<number, Promise<unknown>>();

/** Resolves once nothing that was chosen for the line is still on its way. */
export const assignmentsSaved = (id: number): Promise<unknown> => saves.get(id) ?? Promise.resolve();

/** Assigns something to a line. False when the server refuses; the line is then as it was. */
export async function assignLine(line: BankLineInReview, assignment: Assignment): Promise<boolean> {
  const before = { ...line };
  changeLine(line, { ...assignment, ...(assignment.assigned_account_id && placedByHand(line)) });
  redrawLines();
  const save = assignmentsSaved(line.id).then(() =>
    request('PATCH', `/api/transaction-matching/pending/${line.id}`, assignment),
  );
  const settled = save.catch(() => {});
  saves.set(line.id, settled);
  try {
    await save;
    return true;
  } catch (error) {
    if (!(error instanceof RequestError) && !isAborted(error)) console.error('An assignment was not saved:', error);
    changeLine(line, before);
    redrawLines();
    return false;
  } finally {
    if (saves.get(line.id) === settled) saves.delete(line.id);
  }
}

/** An account takes the place of a rule's shares, and of documents that use up the whole line. */
function placedByHand(line: BankLineInReview): Partial<BankLineInReview> {
  const isUsedUp = Math.abs(Number(line.source_amount)) <= Number(line.linked_amount ?? 0);
  return {
    assigned_split_allocations: null,
    is_assigned_by_hand: true,
    ...(line.link_type && isUsedUp && { link_type: null, linked_documents: null, linked_amount: null }),
  };
}

/** The chosen entry of a row's account select: an account, or the command to make one. */
export async function updateTransactionAccount(id: number | string, value: string | number): Promise<void> {
  const line = findLine(id);
  if (!line || value === '') return;
  if (value === createAccount) return createAccountFor(line);
  const proposed = line.match_stage === 'ai_suggested' ? line.assigned_account_id : null;
  if (!(await assignLine(line, { assigned_account_id: Number(value) }))) {
    showNotice('Failed to save account assignment. Please try again.', 'error');
    return;
  }
  if (proposed && proposed !== Number(value)) teachModel(line);
  offerSimilar(line);
}

/** The model does better next time; nobody waits for that. */
function teachModel(line: BankLineInReview): void {
  const correction = {
    transaction_id: line.id,
    correct_account_id: line.assigned_account_id,
    correct_vendor_id: line.assigned_vendor_id,
    correct_customer_id: line.assigned_customer_id,
  };
  request('POST', '/api/transaction-matching/ai-feedback', correction).catch((error) =>
    console.warn('The correction was not noted:', error),
  );
}

async function createAccountFor(line: BankLineInReview): Promise<void> {
  const typed = typedIn(line.id, 'account');
  await populateMatchingDropdowns();
  const { openNewAccountModal } = await import('../../ledger/browser/accounts/account-form.ts');
  await openNewAccountModal({
    name: typed,
    onCreated: (accountId) => void updateTransactionAccount(line.id, accountId),
  });
}

/** The chosen entry of a row's payee select: nobody, a customer or vendor, or the command to add one. */
export async function updateTransactionEntitySelect(id: number | string): Promise<void> {
  const line = findLine(id);
  const value = rowOf(Number(id))?.querySelector<HTMLSelectElement>('.matching-entity-select')?.value;
  if (!line || value === undefined) return;
  if (value === createCustomer || value === createVendor)
    return createPayeeFor(line, value === createVendor ? 'vendor' : 'customer');
  if (value !== '') return updateTransactionEntity(id, value);
  // An emptied field must not leave a payee behind that nobody sees.
  const nobody = line.assigned_memo?.startsWith(employeeMemo) ? { assigned_memo: null } : {};
  if (!(await assignLine(line, { assigned_vendor_id: null, assigned_customer_id: null, ...nobody })))
    showNotice('Failed to update entity', 'error');
}

async function createPayeeFor(line: BankLineInReview, type: PartyType): Promise<void> {
  const typed = typedIn(line.id, 'payee');
  await populateMatchingDropdowns();
  const party = await openQuickCreate(type, typed);
  if (!party) return;
  await (party.type === 'vendor' ? vendorList : customerList).load();
  await updateTransactionEntity(line.id, `${party.type}:${party.id}`);
}

const typedIn = (id: number, kind: 'account' | 'payee') =>
  rowOf(id)?.querySelector<HTMLInputElement>(`[data-kind="${kind}"]`)?.value.trim() ?? '';

/** A payee such as 'customer:7', or a bare id with its type. A line has a vendor, a customer or an employee. */
export async function updateTransactionEntity(id: number | string, payee: string, givenType = 'vendor'): Promise<void> {
  const line = findLine(id);
  if (!line || !payee) return;
  const [type, partyId] = String(payee).includes(':') ? String(payee).split(':') : [givenType, payee];
  const employee = type === 'employee' ? await employeeName(`employee:${partyId}`) : null;
  const assignment = {
    assigned_vendor_id: type === 'vendor' ? Number(partyId) : null,
    assigned_customer_id: type === 'customer' ? Number(partyId) : null,
    ...(employee
      ? { assigned_memo: `${employeeMemo}${employee}` }
      : line.assigned_memo?.startsWith(employeeMemo) && { assigned_memo: null }),
  };
  if (!(await assignLine(line, assignment))) {
    showNotice('Failed to update entity', 'error');
    return;
  }
  showNotice(`${capitalize(type!)} assigned`, 'success');
  offerSimilar(line);
}

/** The bar below the list offers the same for the merchant's other lines. */
function offerSimilar(line: BankLineInReview): void {
  review.offeredId = line.id;
  redrawLines();
}
