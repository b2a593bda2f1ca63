import { confirmDialog } from '../../../frame/browser/dialogs.ts';
import { request, UnansweredError } from '../../../frame/browser/request.ts';
import type { UsedNumbers } from '../../common/check-numbers.ts';

/** Keeps the numbers from others, and answers who was quicker. Checks of the print queue come with their ids. */
export function claimNumbers(
  bankAccountId: number,
  numbers: readonly string[],
  checkIds?: readonly number[],
): Promise<UsedNumbers> {
  return request<UsedNumbers>('POST', '/api/checks/claim-numbers', { bankAccountId, numbers, checkIds }).catch(
    (error) => {
      // No check was sent yet, so nobody has to look whether it is there.
      throw error instanceof UnansweredError ? error.cause : error;
    },
  );
}

/** Asks before a checkbook gets a number twice: somebody may have written a check since the number was suggested. */
export async function mayUseNumbers({ taken, claimed }: UsedNumbers): Promise<boolean> {
  const count = taken.length + claimed.length;
  if (count === 0) return true;
  const [what, them] = count === 1 ? ['Check number', 'it'] : ['Check numbers', 'them'];
  const reasons = [
    ...(taken.length > 0 ? [`${nameNumbers(taken)} in your books already.`] : []),
    ...(claimed.length > 0 ? [`${nameNumbers(claimed)} just being used by somebody else.`] : []),
  ];
  return confirmDialog({
    title: `${what} used before`,
    message: `${reasons.join(' ')} Use ${them} again?`,
    confirmText: `Use ${them} again`,
    cancelText: count === 1 ? 'Take another' : 'Take others',
    danger: true,
  });
}

/** Others may use the numbers that were asked for and didn't get into the books. */
export async function releaseNumbers(bankAccountId: number): Promise<void> {
  try {
    await claimNumbers(bankAccountId, []);
  } catch (error) {
    console.warn('Check numbers are kept for half an hour:', error);
  }
}

function nameNumbers(numbers: readonly string[]): string {
  const isOne = numbers.length === 1;
  return `Check number${isOne ? '' : 's'} ${numbers.join(', ')} of this account ${isOne ? 'is' : 'are'}`;
}
