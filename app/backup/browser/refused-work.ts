// Work on files, and with the database as a whole: it takes long, and what refuses it lies outside of the program.
import { hideLoading, showLoading } from '../../frame/browser/loading.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { RequestError } from '../../frame/browser/request.ts';
import { whileReplacingData } from '../../frame/browser/requests/event-socket.ts';

const readingMs = 2000;

/** These routes answer the reason beside their sentence. It is what helps, so it stands behind the prefix. */
export async function withReason<Answer>(prefix: string, work: Promise<Answer>): Promise<Answer> {
  try {
    return await work;
  } catch (error) {
    if (error instanceof RequestError) error.message = `${prefix}${error.body?.details ?? error.message}`;
    throw error;
  }
}

/** Nobody can go on in books that are about to be replaced: those of the company, or without one all. */
export async function replaceData<Answer>(
  companyId: number | null,
  sentence: string,
  work: () => Promise<Answer>,
): Promise<Answer> {
  showLoading(sentence);
  try {
    return await whileReplacingData(companyId, work);
  } finally {
    hideLoading();
  }
}

/** What the page holds are ids of records that are gone. */
export function loadPageAnew(sentence: string): void {
  showNotice(sentence, 'success');
  setTimeout(() => location.reload(), readingMs);
}
