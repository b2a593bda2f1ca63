// The tools of an administrator whose books an import has damaged. Every GET only reports, and names the POST that mends.
import { centsToDecimal, centsToNumber, toCents } from '../../../frame/common/money.ts';
import { authorOf } from '../../../frame/server/audit.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import { type CompanyCall, type Route, readId } from '../../../frame/server/routes.ts';
import { journalFor } from '../../../ledger/server/journal/journal-view.ts';
import { findRepeatedPayments, findSharedPaymentEntries, findTwoSidedLines, readLatestMemos } from './diagnostics.ts';
import {
  findEmptyBills,
  findPrepaidLines,
  findUnpostedInvoices,
  postEmptyBills,
  postUnpostedInvoices,
  turnPrepaidLines,
} from './documents.ts';
import { addMissingDiscounts, findMissingDiscounts, findWrongCredits, turnWrongCredits } from './invoice-entries.ts';
import { repairMissingCogs } from './missing-costs.ts';

/**
 * Caps how many prepaid lines a report lists. The totals beside them are still taken over all the
 * lines found.
 */
const shownLines = 50;

/**
 * A repair's GET and POST share a path. The GET needs the company id alone, while the POST hands
 * on an author, because its changes are recorded under a user. Missing costs have no GET: there a
 * flag on the POST asks for the list.
 */
export const ledgerRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/repair/bills-missing-entries',
    handle: async ({ companyId }) => {
      const bills = await findEmptyBills(companyId);
      return {
        message: `Found ${bills.length} bills with missing journal entries`,
        bills,
        instructions: 'POST to /api/repair/bills-missing-entries to fix these bills',
      };
    },
  },
  {
    method: 'POST',
    path: '/api/repair/bills-missing-entries',
    handle: (call) => postEmptyBills(authorOf(call)),
  },
  {
    method: 'GET',
    path: '/api/repair/invoice-liability-entries',
    handle: async ({ companyId }) => {
      const entries = await findWrongCredits(companyId);
      return {
        message: `Found ${entries.length} invoice entries with liability accounts incorrectly credited`,
        entries,
        instructions: 'POST to /api/repair/invoice-liability-entries to fix these entries (swap credit to debit)',
      };
    },
  },
  {
    method: 'POST',
    path: '/api/repair/invoice-liability-entries',
    handle: (call) => turnWrongCredits(authorOf(call)),
  },
  {
    method: 'GET',
    path: '/api/repair/invoice-missing-discount-entries',
    handle: async ({ companyId }) => {
      const invoices = await findMissingDiscounts(companyId);
      return {
        message: `Found ${invoices.length} posted invoices missing their discount entry (out of balance by the discount amount)`,
        invoices,
        total_to_repost: sumOf(invoices.map((invoice) => invoice.missing_debit_usd)),
        instructions:
          'POST to /api/repair/invoice-missing-discount-entries to add the missing discount debit and re-balance these invoices',
      };
    },
  },
  {
    method: 'POST',
    path: '/api/repair/invoice-missing-discount-entries',
    handle: (call) => addMissingDiscounts(authorOf(call)),
  },
  {
    method: 'GET',
    path: '/api/repair/unposted-invoices',
    handle: async ({ companyId }) => {
      const invoices = await findUnpostedInvoices(companyId);
      return {
        count: invoices.length,
        invoices: invoices.map(({ invoice_number, total_amount, status }) => ({
          invoice_number,
          total_amount,
          status,
        })),
        instructions:
          'POST to /api/repair/unposted-invoices to book these invoices to the general ledger (A/R, income, tax, discount).',
      };
    },
  },
  {
    method: 'POST',
    path: '/api/repair/unposted-invoices',
    handle: (call) => postUnpostedInvoices(authorOf(call)),
  },
  {
    method: 'GET',
    path: '/api/repair/prepaid-rent-invoices',
    handle: async (call) => {
      // Without an accountId this passes null, which sets no limit to one account.
      const items = await findPrepaidLines(call.companyId, readAccountId(call));
      return {
        message: `Found ${items.length} invoice line items that need sign flip`,
        totalInvoiceTotalReduction: sumOf(items.map((item) => item.total_adjustment)),
        items: items.slice(0, shownLines),
        totalItems: items.length,
        instructions:
          'POST to /api/repair/prepaid-rent-invoices to fix (add ?accountId=XXXXX to target specific account)',
      };
    },
  },
  {
    method: 'POST',
    path: '/api/repair/prepaid-rent-invoices',
    // Reads the account exactly as the GET does, so the same address with the same accountId turns
    // the lines that were reported.
    handle: (call) => turnPrepaidLines(authorOf(call), readAccountId(call)),
  },
  { method: 'POST', path: '/api/repair/missing-cogs', handle: repairCosts },
  {
    method: 'GET',
    path: '/api/debug/transaction-memos/:companyId',
    // Uses the company of the call and doesn't read the id in the path itself. What journalFor
    // makes of the user's role is handed on to the query.
    handle: ({ companyId, userRole }) => readLatestMemos(companyId, journalFor(userRole)),
  },
  {
    method: 'GET',
    path: '/api/diagnostic/corrupted-entries',
    handle: async ({ companyId, userRole }) => {
      const lines = await findTwoSidedLines(companyId, journalFor(userRole));
      return { corrupted_entries: lines, count: lines.length };
    },
  },
  {
    method: 'GET',
    path: '/api/diagnostic/duplicate-bill-payments',
    // Two separate searches: payments that share one entry, and pairs of payments that look alike.
    // The same two payments can appear in both, so the counts must not be added together.
    handle: async ({ companyId }) => {
      const shared = await findSharedPaymentEntries(companyId);
      const repeated = await findRepeatedPayments(companyId);
      return {
        transactions_with_multiple_payments: shared,
        potential_duplicate_payments: repeated,
        multi_payment_count: shared.length,
        dupe_count: repeated.length,
      };
    },
  },
];

/**
 * Has to remain a function declaration: the route table above refers to it while the module is
 * still loading, when a const down here would not be set yet.
 */
async function repairCosts(call: CompanyCall) {
  // Just the query value 1 or a real true in the body asks for a preview. Anything else, such as
  // ?preview=true, posts the costs.
  const preview = call.query.preview === '1' || call.body?.preview === true;
  const result = await repairMissingCogs({ ...authorOf(call), dryRun: preview });
  // The result is spread last and would overwrite a message of its own, which is why
  // repairMissingCogs takes that field out.
  return { success: true, preview, message: describeCosts(preview, result), ...result };
}

/**
 * A preview speaks of the sales found, a real run of those repaired. When each sale found was
 * locked or failed, repaired is 0, and the answer names them under locked_skipped or errors.
 */
function describeCosts(preview: boolean, result: { documents: number; repaired: number; cogsPosted: number }): string {
  const { documents, repaired, cogsPosted } = result;
  if (preview)
    return documents > 0
      ? `${documents} sale(s) are missing their cost of goods. Run without preview to post them.`
      : 'Every sale of a tracked item already has its cost of goods recorded.';
  if (repaired === 0) return 'Nothing to repair.';
  // Goes through cents to get two decimals: 9 becomes 900 and then '9.00'.
  return `Repaired ${repaired} sale(s); ${centsToDecimal(toCents(cogsPosted)!)} of cost of goods posted.`;
}

/**
 * A missing or empty accountId means all accounts and gives null. A value that is no id, such as
 * 'rent', is refused with a 400 instead of being taken for no filter.
 */
function readAccountId({ query }: CompanyCall): number | null {
  if (!query.accountId) return null;
  const id = readId(query.accountId);
  if (id === null) throw badRequest('accountId must be the number of an account');
  return id;
}

/**
 * Adds whole cents, since sums of decimal fractions drift in floating point. '800.00' and '400.00'
 * become 80000 + 40000 and come back as 1200; an empty list gives 0.
 */
const sumOf = (amounts: (number | string)[]) =>
  centsToNumber(amounts.reduce<number>((sum, amount) => sum + toCents(amount)!, 0));
