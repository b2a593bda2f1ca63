// Removing whoever gives. The server keeps those with a history, and says so.
import { askAndSend } from '../../../frame/browser/asked-changes.ts';
import { givingChanged } from '../changes.ts';

export async function removeDonor(id: number, title: string): Promise<void> {
  const isDone = await askAndSend({
    title,
    message: 'Whoever has a giving history is put aside instead, so that it stays whole.',
    confirmText: 'Remove',
    danger: true,
    method: 'DELETE',
    path: `/api/donors/${id}`,
    done: ({ message }) => message ?? 'Donor removed',
  });
  if (isDone) await givingChanged();
}
