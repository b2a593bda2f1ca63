// What a remote accountant may reach on this installation, by the kind of the grant. Whatever is not listed is
// closed: sign-in, users, connections to banks and services, backups and the installation's own settings stay with
// the people who work here.
import { comparablePath, isPathWithin } from '../../frame/server/path-rules.ts';

const api = (names: string) => names.split(/\s+/).map((name) => `/api/${name}`);

/** The books of one company, as the accountant's screens call them. */
const books = api(
  `companies/current company/invoice-payment-block settings/lock-date audit-log currencies exchange-rates
  accounts account-subtypes transactions transaction-entries register-transactions memorized-transactions
  tracking-dimensions tracking-locations tracking-settings classes custom-fields sales-reps date-presets
  fiscal-year-close year-end repair review-repair diagnostic file-health accrual-schedules fixed-assets loans
  customers customer-payments customer-statements invoices invoice-items invoice-payments invoice-templates
  invoice-template-fields invoice-branding estimates sales-receipts payment-terms payment-schedule payment-plans
  payments refunds email-templates revenue-recognition subscription-plans subscriptions projects time-entries
  billing-rates mileage vendors vendor-credits bills bill-payments checks check-print-settings purchase-orders
  other-payees receipts approvals tamrix bank-accounts bank-deposits bank-transfers bank-feeds bank-import
  linked-bank-accounts staged-transactions transaction-matching matching-rules suggested-rules reconciliation
  reconciliation-history reconciliation-sessions products product-categories items inventory assembly-components
  reports memorized-reports dashboard export budgets forecasts forecast-scenarios forecast-adjustments
  consolidation consolidation-groups consolidation-runs cfo boardroom tax tax-codes 1099
  employees payroll/overview payroll/paycheck payroll/liabilities payroll/employee-ytd payroll/import`,
);

/** The accountant's tools beside the books; the practice's own staff is managed at the practice. */
const accountantTools = api(
  `accountant/audit-trail accountant/bank-rec-review accountant/dashboard accountant/fixed-assets
  accountant/je-review accountant/je-review-queue accountant/messages accountant/notes accountant/statement-review
  accountant/tasks accountant/tax-planning accountant/templates accountant/time-entries accountant/trial-balance
  accountant/working-paper-folders accountant/working-papers`,
);

const editions = api(
  `funds donors donor-restrictions contributions contribution-statements nonprofit-programs church/batches
  church/funds church/gifts church/housing church/pledges church/reports matters retainers trust
  contingency-recoveries conflict-checks travel construction realestate preschool`,
);

/** The migration wizard and the routes of the operator who migrates the books for the customer. */
const migration = api(
  `companies/current accounts customers vendors qb-import qb-import-batches rollback-import fiscal-year-close
  reports/trial-balance reports/balance-sheet reports/income-statement reports/ar-aging reports/ap-aging
  white-glove/pair white-glove/operator white-glove/job/start white-glove/job/preflight white-glove/job/baseline
  white-glove/job/tieout`,
);

/** Called before a pairing exists; the invitation's code is their proof. */
const pairing = api('accountant-access/accept-from-accountant accountant-access/ping');

const allowList: Record<string, string[]> = {
  accountant: [...pairing, ...books, ...accountantTools, ...editions],
  'white-glove': [...pairing, ...migration],
};
const everAllowed = Object.values(allowList).flat();

export function isRemoteEndpointAllowed(endpoint: unknown, grantKind: string): boolean {
  return isWithinOneOf(endpoint, Object.hasOwn(allowList, grantKind) ? allowList[grantKind] : []);
}

/** Whether any kind of grant could reach the endpoint; relays drop everything else before they pass it on. */
export function isRemoteEndpointEverAllowed(endpoint: unknown): boolean {
  return isWithinOneOf(endpoint, everAllowed);
}

/** The path of a site-relative request target. Two dots in a row are refused anywhere in it, the query included. */
export function normalizeEndpoint(endpoint: unknown): string | null {
  return typeof endpoint === 'string' && !endpoint.includes('..') ? comparablePath(endpoint) : null;
}

function isWithinOneOf(endpoint: unknown, prefixes: readonly string[] = []): boolean {
  const path = normalizeEndpoint(endpoint);
  return path !== null && prefixes.some((prefix) => isPathWithin(path, prefix));
}
