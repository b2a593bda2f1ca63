// Accounts that somebody has chosen from a suggestion reach the chart together. Those that it has already are passed over.
import { accountList } from '../../../frame/browser/lists.ts';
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

export const skippedText = ({ summary }: Creation): string =>
  summary.skipped > 0 ? ` ${summary.skipped} already existed.` : '';
