// Deleting an entry of a list that records may name.
import { confirmDialog } from '../dialogs.ts';
import { showNotice } from '../notice.ts';
import { RequestError, request } from '../request.ts';

interface Deletion {
  path: string;
  question: string;
  /** The notice afterwards. */
  deleted: string;
  /** What else helps while records name the entry. Left out for an entry that is out of use already. */
  instead?: { text: string; run(): Promise<unknown> };
}

/**
 * Asks, and deletes. The server keeps what is in use and says so; the user may then take it out of use instead. True when
 * the entry is gone.
 */
export async function deleteFromList({ path, question, deleted, instead }: Deletion): Promise<boolean> {
  const agrees = await confirmDialog({ title: 'Delete', message: question, confirmText: 'Delete', danger: true });
  if (!agrees) return false;
  try {
    await request('DELETE', path);
    showNotice(deleted, 'success');
    return true;
  } catch (error) {
    const isInUse = error instanceof RequestError && error.status === 400;
    if (!isInUse || !instead) throw error;
    if (await confirmDialog({ title: 'Still in use', message: error.message, confirmText: instead.text }))
      await instead.run();
    return false;
  }
}
