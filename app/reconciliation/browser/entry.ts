// What bank reconciliation offers to the page.
import type { AreaEntry } from '../../frame/browser/entries.ts';

export const entry: AreaEntry = {
  published: [{ names: ['checkReconciledLock', 'confirmReconciledEdit'], load: () => import('./reconciled-guard.ts') }],
};
