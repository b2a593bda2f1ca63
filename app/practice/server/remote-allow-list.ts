// What a remote accountant may reach on this installation, by the kind of the grant. Whatever is not listed is
// closed: sign-in, users, connections to banks and services, backups and the installation's own settings stay with
// the people who work here.
import { comparablePath, isWithinOneOf } from '../../frame/server/access/path-rules.ts';

const api = (names: string) => names.split(/\s+/).map((name) => `/api/${name}`);

/** The books of one company, as the accountant's screens call them. */
const books = [
  // The company and what is common to all of its books.
  ...api('companies/current company/invoice-payment-block settings/lock-date audit-log currencies exchange-rates'),
  ...api('custom-fields date-presets entities sales-reps classes tracking-dimensions tracking-locations'),
  ...api('tracking-settings'),
  // The ledger.
  ...api('accounting accounts account-subtypes transactions transaction-entries register-transactions'),
  ...api('memorized-transactions fiscal-year-close year-end repair review-repair diagnostic file-health'),
  ...api('accrual-schedules fixed-assets loans scheduled-tasks'),
  // Sales.
  ...api(
    'customers customer-credits customer-payments customer-refunds customer-statements invoices invoice-items invoice-payments invoice-templates',
  ),
  ...api('acceptance-settings print-routing-settings rollback-import'),
  ...api('invoice-template-fields invoice-branding estimates sales-receipts payment-terms payment-schedule'),
  ...api('payment-plans payments refunds email-templates revenue-recognition subscription-plans subscriptions'),
  ...api('projects time-entries billing-rates mileage'),
  // Purchases.
  ...api('vendors vendor-credits bills bill-payments checks check-print-settings purchase-orders other-payees'),
  ...api('receipts approvals approval-settings tamrix products product-categories items inventory assembly-components'),
  // Banking.
  ...api('bank-accounts bank-deposits bank-transfers bank-feeds bank-import linked-bank-accounts'),
  ...api('staged-transactions transaction-matching matching-rules suggested-rules reconciliation'),
  ...api('reconciliation-history reconciliation-sessions'),
  // Payroll, without the connection to its provider.
  ...api(
    'employees payroll/overview payroll/paycheck payroll/liabilities payroll/employee-ytd payroll/import payroll/provider',
  ),
  ...api('time-clock/export-csv time-clock/payroll-files'),
  // What the accountant's own assistant may read there. All else of it stays on their installation.
  ...api('ai/agent-tool'),
  // Reports and planning.
  ...api('reports memorized-reports dashboard export budgets forecasts forecast-scenarios forecast-adjustments'),
  ...api('consolidation consolidation-groups consolidation-runs cfo boardroom tax tax-codes 1099 wizard/tax-mapping'),
];

/** The accountant's reviews of the books. Notes, tasks and hours are the practice's own, and stay there. */
const accountantTools = api(
  `accountant/audit-trail accountant/bank-rec-review accountant/fixed-assets accountant/je-review
  accountant/je-review-queue accountant/statement-review accountant/tax-planning accountant/trial-balance`,
);

const editions = api(
  `funds donors donor-restrictions contributions contribution-statements nonprofit-programs church/batches
  church/members church/funds church/gifts church/housing church/pledges church/reports matters law-firm retainers trust
  contingency-recoveries conflict-checks travel construction realestate pm preschool verticals/visibility`,
);

/** The migration wizard and the routes of the operator who migrates the books for the customer. */
const migration = api(
  `companies/current accounts customers vendors qb-import qb-import-batches rollback-import fiscal-year-close
  reports/trial-balance reports/balance-sheet reports/income-statement reports/ar-aging reports/ap-aging
  white-glove/pair white-glove/operator white-glove/job/start white-glove/job/preflight white-glove/job/baseline
  white-glove/job/tieout white-glove/job/deliver`,
);

/** Called before a pairing exists; the invitation's code is their proof. */
const pairing = api('accountant-access/accept-from-accountant accountant-access/ping');

const allowList: Record<string, string[]> = {
  accountant: [...pairing, ...books, ...accountantTools, ...editions],
  'white-glove': [...pairing, ...migration],
};
const everAllowed = Object.values(allowList).flat();

export function isRemoteEndpointAllowed(endpoint: unknown, grantKind: string): boolean {
  return isListed(endpoint, Object.hasOwn(allowList, grantKind) ? allowList[grantKind] : []);
}

/** Whether any kind of grant could reach the endpoint; relays drop everything else before they pass it on. */
export function isRemoteEndpointEverAllowed(endpoint: unknown): boolean {
  return isListed(endpoint, everAllowed);
}

/** The path of a site-relative request target. Two dots in a row are refused anywhere in it, the query included. */
export function normalizeEndpoint(endpoint: unknown): string | null {
  return typeof endpoint === 'string' && !endpoint.includes('..') ? comparablePath(endpoint) : null;
}

function isListed(endpoint: unknown, prefixes: readonly string[] = []): boolean {
  return normalizeEndpoint(endpoint) !== null && isWithinOneOf(endpoint, prefixes);
}
