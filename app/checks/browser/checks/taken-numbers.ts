import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { request } from '../../../frame/browser/request.ts';

/** Asks before a checkbook gets a number twice: somebody may have written a check since the number was suggested. */
export async function mayUseNumbers(bankAccountId: number, numbers: readonly string[]): Promise<boolean> {
  const query = new URLSearchParams({ bankAccountId: String(bankAccountId), numbers: numbers.join() });
  const { taken } = await request<{ taken: string[] }>('GET', `/api/checks/taken-numbers?${query}`);
  if (taken.length === 0) return true;
  const [what, them] = taken.length === 1 ? ['Check number', 'it'] : ['Check numbers', 'them'];
  return confirmDialog({
    title: `${what} used before`,
    message: `${what} ${taken.join(', ')} of this account ${taken.length === 1 ? 'is' : 'are'} in your books already. Use ${them} again?`,
    confirmText: `Use ${them} again`,
  });
}
