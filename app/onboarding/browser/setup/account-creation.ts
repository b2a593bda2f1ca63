// Accounts that somebody has chosen from a suggestion reach the chart together. Those that it has already are passed over.
import { accountList } from '../../../frame/browser/lists.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import type { SuggestedAccount } from '../../common/plan.ts';

export interface Creation {
  summary: { created: number; skipped: number; errors: number };
  errors: { name: string; reason: string }[];
}

export async function createSuggested(accounts: readonly SuggestedAccount[]): Promise<Creation> {
  const creation = await request<Creation>('POST', '/api/accounts/bulk-create', { accounts });
  // They are in the books: a list that can't be read now is read when it is next needed.
  await accountList.reload().catch(() => {});
  return creation;
}

/** What became of them. Those that could not be created are named, or nobody would miss them until they are needed. */
export function tellCreation(done: string, { summary, errors }: Creation): void {
  const skipped = summary.skipped > 0 ? ` ${summary.skipped} already existed.` : '';
  const failed =
    summary.errors > 0 ? ` ${summary.errors} failed: ${errors.map(({ reason }) => reason).join('; ')}` : '';
  showNotice(done + skipped + failed, failed ? 'warning' : 'success');
}
