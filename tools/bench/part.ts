// One part of the benches, in a process of its own: what it sets for its servers must not reach those of the next part.
import { missedTargetCount } from './report.ts';

/** Each part says with `report` what it found. */
export const parts: Record<string, () => Promise<{ run(): Promise<void> }>> = {
  // Every entry is a function around its import, so only the chosen part is loaded and the
  // top-level code of the others does not run. The key is the name given on the command line and
  // may differ from the file's: `companyFiles` loads `company-files.ts`. A new part needs a line
  // here to be found.
  assistant: () => import('./assistant.ts'),
  'automation-templates': () => import('./automation-templates.ts'),
  'automation-revenue': () => import('./automation-revenue.ts'),
  banking: () => import('./banking.ts'),
  booking: () => import('./booking.ts'),
  cfo: () => import('./cfo.ts'),
  demo: () => import('./demo.ts'),
  checks: () => import('./checks.ts'),
  close: () => import('./close.ts'),
  backup: () => import('./backup.ts'),
  companyFiles: () => import('./company-files.ts'),
  contractors: () => import('./contractors.ts'),
  consolidation: () => import('./consolidation.ts'),
  customers: () => import('./customers.ts'),
  firmPortal: () => import('./firm-portal.ts'),
  frame: () => import('./frame.ts'),
  giving: () => import('./giving.ts'),
  government: () => import('./government.ts'),
  imports: () => import('./imports.ts'),
  jobs: () => import('./jobs.ts'),
  law: () => import('./law.ts'),
  ledger: () => import('./ledger.ts'),
  ledgerPages: () => import('./ledger-pages.ts'),
  matching: () => import('./matching.ts'),
  'matching-pages': () => import('./matching-pages.ts'),
  onboarding: () => import('./onboarding.ts'),
  pages: () => import('./pages.ts'),
  paymentRequests: () => import('./payment-requests.ts'),
  payments: () => import('./payments.ts'),
  payroll: () => import('./payroll.ts'),
  portal: () => import('./portal.ts'),
  practice: () => import('./practice.ts'),
  purchases: () => import('./purchases.ts'),
  reconcile: () => import('./reconcile.ts'),
  remote: () => import('./remote.ts'),
  repairs: () => import('./repairs.ts'),
  reports: () => import('./reports.ts'),
  sales: () => import('./sales.ts'),
  salesPages: () => import('./sales-pages.ts'),
  shops: () => import('./shops.ts'),
  statements: () => import('./statements.ts'),
  stock: () => import('./stock.ts'),
  taxCenter: () => import('./tax-center.ts'),
  time: () => import('./time.ts'),
  trades: () => import('./trades.ts'),
  travel: () => import('./travel.ts'),
  webhooks: () => import('./webhooks.ts'),
};

// Importing this module for its list must start nothing; only a direct start measures.
if (import.meta.main) {
  const name = process.argv[2]!;
  // `neighbours` stays out of the list, so whoever goes through `parts` does not run it: it fills
  // companies and deletes the users instead of measuring. An unknown name finds no entry, and the
  // call throws.
  await (name === 'neighbours' ? await import('./neighbours.ts') : await parts[name]!()).run();
  // Ends the process even if something still holds it open. The exit code 1 tells the caller that
  // at least one target was missed.
  process.exit(missedTargetCount() > 0 ? 1 : 0);
}
