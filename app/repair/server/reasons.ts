import { refusalOf } from '../../frame/server/answers.ts';

/** Why a record stays as it is, for the list of those that could not be repaired. Only the log hears of faults in the code. */
export function reasonOf(error: unknown): string {
  const refusal = refusalOf(error);
  if (refusal) return refusal.message;
  console.error('A repair failed:', error);
  return 'Something went wrong on the server. Please try again.';
}
