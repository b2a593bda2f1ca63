// What the screen says when the server refuses something for which it has a sentence of its own.
import { showFailure, showNotice } from '../../frame/browser/notice.ts';
import { RequestError } from '../../frame/browser/request.ts';

/** Other failures, such as a server that doesn't answer, are told as everywhere. */
export function sayRefused(error: unknown, sentence: string): void {
  if (error instanceof RequestError && !error.endedSession) showNotice(sentence, 'error');
  else showFailure(error);
}

/** Answers whether the work was done; the user knows it if not. */
export async function tryTo(sentence: string, work: () => Promise<unknown>): Promise<boolean> {
  try {
    await work();
    return true;
  } catch (error) {
    sayRefused(error, sentence);
    return false;
  }
}
