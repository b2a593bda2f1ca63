// `npm run bench [-- parts…]`: how fast the system is, beside the same work done by hand in the same run. It runs on a
// PostgreSQL of its own with the usual, crash-safe settings.
import { rmSync } from 'node:fs';
import { availableParallelism } from 'node:os';
import { startPostgres } from '../postgres.ts';
import { makeTestFolder, removeAbandonedFolders } from '../testing/folder.ts';
import { missedTargetCount } from './report.ts';

/** Each part says with `report` what it found. */
const parts: Record<string, () => Promise<{ run(): Promise<void> }>> = {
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

const wanted = process.argv.slice(2);
const unknown = wanted.filter((name) => !(name in parts));
if (unknown.length > 0) {
  console.error(`There is no part ${unknown.join(', ')}. Parts: ${Object.keys(parts).join(', ')}`);
  process.exit(1);
}

removeAbandonedFolders();
const folder = makeTestFolder();
const postgres = await startPostgres(folder);
Object.assign(process.env, postgres.environment, {
  DB_POOL_MAX: String(availableParallelism()),
  // Filling the books is slow and nobody's fault.
  SLOW_QUERY_THRESHOLD_MS: '600000',
});
try {
  for (const name of wanted.length > 0 ? wanted : Object.keys(parts)) await (await parts[name]!()).run();
} finally {
  await postgres.stop();
  rmSync(folder, { recursive: true, force: true });
}
process.exit(missedTargetCount() > 0 ? 1 : 0);
