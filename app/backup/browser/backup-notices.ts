// What the page says about backups by itself: that they fail, and once that they lie on the drive of the books. Only the
// primary administrator can do something about it. A notice that can't be shown never disturbs the page.

import { addStyles, type Content, drawInto, html } from '../../frame/browser/draw.ts';
import { icon } from '../../frame/browser/icons.ts';
import { formatMoment } from '../../frame/browser/local-dates.ts';
import { openDialogs } from '../../frame/browser/modal-stack.ts';
import { request } from '../../frame/browser/request.ts';
import { state } from '../../frame/browser/state.ts';
import { readStored, writeStored } from '../../frame/browser/storage.ts';
import { showContent } from '../../frame/browser/view.ts';
import { friendlyBackupError } from '../common/backup-errors.ts';
import styles from './backup-notices.css' with { type: 'text' };

// Runs once, when the module is first loaded, so the styles are there before either notice is
// drawn.
addStyles(styles);

interface Incident {
  at: string;
  context: string;
  dir: string | null;
}

interface BackupHealth {
  healthy: boolean;
  severity: 'ok' | 'warning' | 'error';
  last_failure: (Incident & { error: string }) | null;
  mirror_failure: (Incident & { error: string | null }) | null;
  degraded: (Incident & { reason: string }) | null;
  newest_backup_at: string | null;
  days_since_backup: number | null;
}

/**
 * Holds the signature of the problem that was dismissed, not a mere yes, so that a different
 * problem is shown again.
 */
const dismissedKey = 'backupAlertDismissed';
/**
 * The limit itself is still fine: 3 days are not stale, 4 are.
 */
const staleAfterDays = 3;

/**
 * A request that fails counts as no answer and changes nothing on the page. Good health also
 * forgets an earlier dismissal. Bad health without any backup or failure so far stays silent.
 */
export async function checkBackupHealth(): Promise<void> {
  if (!state.user?.isPrimaryAdmin) return;
  const health = await request<BackupHealth>('GET', '/api/backups/health').catch(() => null);
  if (!health) return;
  if (health.healthy) forgetBackupAlert();
  // A new installation makes its first backup within the hour.
  else if (health.newest_backup_at || health.last_failure) showBackupHealthBanner(health);
}

/** The next problem shows again, even if it is the same one. */
export function forgetBackupAlert(): void {
  document.getElementById('backupHealthBanner')?.remove();
  writeStored(dismissedKey, null);
}

function showBackupHealthBanner(health: BackupHealth): void {
  const signature = signatureOf(health);
  if (readStored(dismissedKey) === signature) return;
  // Each check draws anew, so the former banner has to go first or two would stand above each
  // other with the same id.
  document.getElementById('backupHealthBanner')?.remove();
  // Uses the banner that is only declared below. That works because it runs on a click, when the
  // banner has long been drawn.
  const dismiss = () => {
    banner.remove();
    writeStored(dismissedKey, signature);
  };
  const kind = health.severity === 'error' ? 'message-error' : 'message-warning';
  const banner = drawInto(
    document.getElementById('mainApp')!,
    html`<div id="backupHealthBanner" class="message ${kind} backup-banner" role="alert">
      ${icon('warning')}
      <div>${problemsOf(health).map((sentence) => html`<p>${sentence}</p>`)}</div>
      <button type="button" class="btn btn-small" @click=${() => {
        dismiss();
        openBackups();
      }}>Open backups</button>
      <button type="button" class="btn btn-small btn-quiet" @click=${dismiss}>Dismiss</button>
    </div>`,
  );
  // Prepending an element that is already in the page moves it, which brings the banner to the top
  // of its parent.
  banner.parentElement!.prepend(banner);
}

/**
 * Several problems can hold at once, and each adds its own sentence. That there is no backup at
 * all takes the place of its age.
 */
function problemsOf({ last_failure: failure, mirror_failure: mirror, degraded, ...health }: BackupHealth): Content[] {
  const { newest_backup_at: newest, days_since_backup: days } = health;
  const problems: Content[] = [];
  if (failure)
    problems.push(
      html`<strong>The ${failure.context} of ${formatMoment(failure.at)} failed.</strong> ${friendlyBackupError(failure.error)}`,
    );
  if (!newest) problems.push('There is no backup of your books.');
  else if (isStale(days)) problems.push(`Your newest backup is ${days} days old.`);
  if (mirror)
    problems.push(html`<strong>The last backup has no second copy.</strong> ${friendlyBackupError(mirror.error)}`);
  if (degraded) problems.push(degraded.reason);
  return problems;
}

/** A substitute that stands in every night for the same reason is one problem, a failure of its own night a new one. */
function signatureOf({ last_failure: failure, mirror_failure: mirror, degraded, ...health }: BackupHealth): string {
  // Uses the moment of the newest backup and not its age. The age grows from 5 to 6 overnight and
  // would bring back a banner that was dismissed the day before.
  const stale = isStale(health.days_since_backup) ? health.newest_backup_at : null;
  // The substitute counts by its reason, the failures by their moment. What is absent becomes null
  // in the JSON, so each part keeps its place.
  return JSON.stringify([failure?.at, mirror?.at, degraded?.reason, stale]);
}

const isStale = (days: number | null) => days !== null && days > staleAfterDays;

/** Comes once, and not on top of another question. */
export async function checkBackupLocationReminder(): Promise<void> {
  if (!state.user?.isPrimaryAdmin) return;
  const answer = await request<{ show: boolean }>('GET', '/api/backup-reminder').catch(() => null);
  // Dialogs are looked at after the answer has come, since one may have opened in the meantime.
  if (answer?.show && openDialogs().length === 0) showBackupLocationReminder();
}

function showBackupLocationReminder(): void {
  // A second check while the card is still open must not draw another.
  if (document.getElementById('backupReminderCard')) return;
  const dismiss = () => {
    card.remove();
    // The card goes away at once, whether or not the server can note it; an error here is not
    // worth a message.
    request('PATCH', '/api/user-app-settings', { backup_reminder_dismissed: true }).catch(() => {});
  };
  const card = drawInto(
    document.body,
    html`<section id="backupReminderCard" class="card stack backup-reminder" aria-label="Protect your backups">
      <strong>Protect your backups</strong>
      <p>Your backups are currently stored on the same drive as your data. For extra safety, you can point them at a
        separate drive, network share, or cloud-synced folder.</p>
      <div class="toolbar">
        <button type="button" class="btn btn-primary" @click=${() => {
          dismiss();
          openBackups();
        }}>Choose Backup Location</button>
        <button type="button" class="btn btn-quiet" @click=${dismiss}>Dismiss</button>
      </div>
    </section>`,
  );
}

function openBackups(): void {
  void showContent('systemadmin', 'backuprestore');
}
