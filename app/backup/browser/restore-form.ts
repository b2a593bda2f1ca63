// Puts a backup in place of the data of all companies, after a question that also asks for its password.
import { draw, html, nothing } from '../../frame/browser/draw.ts';
import { formatMoment } from '../../frame/browser/local-dates.ts';
import { messageDialog, mountModal, openModal } from '../../frame/browser/modal.ts';
import { request } from '../../frame/browser/request.ts';
import { loadPageAnew, replaceData, withReason } from './refused-work.ts';

/**
 * `path` identifies a backup: `drawQuestion` finds it by that, and `save` sends it back to the
 * server.
 */
export interface ListedBackup {
  filename: string;
  path: string;
  created: string;
  size_mb: string;
  /**
   * When this is null or says nothing about encryption, the ending decides: "books.enc" counts as
   * encrypted. A stored false wins over the ending, since `??` passes over null and undefined
   * alone.
   */
  metadata: { company_count?: number; user_count?: number; encrypted?: boolean } | null;
}

/** What stands beside the file may be lost. */
export const isEncrypted = ({ filename, metadata }: ListedBackup) => metadata?.encrypted ?? filename.endsWith('.enc');

/**
 * What the server could not match with this installation. Both lists are empty when everything
 * found its place.
 */
interface Restored {
  unknown_users: string[];
  unknown_tables: string[];
}

/**
 * Set by `drawQuestion` and read by `save`, so it has no value before the first question was
 * drawn.
 */
let chosen: ListedBackup;
/**
 * Stays null until a restore has succeeded. That is how `onClose` tells a finished restore from a
 * question that was merely closed.
 */
let restored: Restored | null = null;

const modal = mountModal({
  id: 'restoreBackupModal',
  title: 'Restore a backup',
  size: 'small',
  body: html`<div class="stack" id="restoreQuestion"></div>`,
  footer: html`<button type="button" class="btn" data-close>Cancel</button>
    <button type="submit" class="btn btn-danger">Restore</button>`,
  onOpen: drawQuestion,
  onClose: () => void (restored && finish(restored)),
  async save() {
    // The field is drawn for encrypted backups alone. For the others the query finds nothing, and
    // null is sent.
    const password = modal.querySelector<HTMLInputElement>('[name="password"]')?.value ?? null;
    // The safety backup is not a choice here, because the question has promised it.
    const body = { backupPath: chosen.path, createSafetyBackup: true, password };
    // Null stands for the books of all companies. If the request fails, the assignment never
    // happens, so `restored` remains null and closing the dialog doesn't reload the page.
    restored = await replaceData(null, 'Restoring from backup... This may take several minutes.', () =>
      withReason('Restore failed: ', request<Restored>('POST', '/api/backups/restore', body)),
    );
  },
});

export function restoreFromBackup(backupPath: string): Promise<boolean> {
  return openModal('restoreBackupModal', backupPath);
}

/**
 * Asks the server for the list again, so a backup that was deleted since the page drew its own
 * list is noticed before anything is restored.
 */
async function drawQuestion(backupPath: string): Promise<void> {
  const { backups } = await request<{ backups: ListedBackup[] }>('GET', '/api/backups');
  const backup = backups.find(({ path }) => path === backupPath);
  if (!backup) throw new Error('This backup is gone.');
  // Not set before the backup was found, so a failed look-up leaves the earlier choice as it was.
  chosen = backup;
  draw(
    document.getElementById('restoreQuestion')!,
    html`<p>This will restore your database from the selected backup, made ${formatMoment(backup.created)}.</p>
      <ul class="bullets">
        <li>A safety backup will be created first</li>
        <li>All current data will be replaced</li>
        <li>This action cannot be undone</li>
      </ul>
      ${
        isEncrypted(backup)
          ? html`<label class="field"><span>Password of this backup</span>
              <input class="form-input" type="password" name="password" autocomplete="off" required></label>`
          : nothing
      }
      <p>Are you sure you want to continue?</p>`,
  );
}

/** The rest of the data is back, so this is no failure; but nobody else would tell. */
async function finish({ unknown_users: users, unknown_tables: tables }: Restored): Promise<void> {
  // The dialog is awaited, because the reload would take it away before it was read. With one
  // unknown user and no unknown table it shows the first paragraph alone; with neither, the page
  // reloads without a question.
  if (users.length + tables.length > 0)
    await messageDialog(
      'Database restored',
      html`${users.length > 0 ? html`<p>These people of the backup have no account here, so what they had made is yours now: ${users.join(', ')}.</p>` : nothing}
        ${tables.length > 0 ? html`<p>This version has no place for these tables of the backup, so they were left out: ${tables.join(', ')}.</p>` : nothing}`,
    );
  loadPageAnew('Database restored successfully! Reloading page...');
}
