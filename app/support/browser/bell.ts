// The count at the header's bell, and what the page may ask or tell by itself once somebody has begun to work.
import { checkBackupHealth, checkBackupLocationReminder } from '../../backup/browser/backup-notices.ts';
import { checkAutoBugReportPrompt } from '../../frame/browser/health/error-capture.ts';
import { openDialogs } from '../../frame/browser/modal-stack.ts';
import { greet } from '../../frame/browser/places.ts';
import { onSignedOut, state } from '../../frame/browser/state.ts';
import { readStored } from '../../frame/browser/storage.ts';
import { changelogState, loadChangelogState } from './product-updates.ts';
import { askSupportService, supportEmail } from './support-service.ts';

const checkEveryMs = 5 * 60_000;

let lastTicketUnreadCount = 0;
let startedFor: number | null = null;
let timer: ReturnType<typeof setInterval> | undefined;

onSignedOut(() => {
  clearInterval(timer);
  startedFor = null;
});

/** Runs when the first view is there, once for each time that somebody signs in. */
export async function startSupport(): Promise<void> {
  if (!state.user || startedFor === state.user.id) return;
  startedFor = state.user.id;
  lastTicketUnreadCount = 0;
  document.getElementById('supportNotificationBell')!.hidden = false;
  clearInterval(timer);
  timer = setInterval(checkSupportNotifications, checkEveryMs);
  if (readStored('logViewerGlobalEnabled') === 'true' && readStored('floatingLogVisible') === 'true')
    void import('./logs/floating-logs.ts').then((logs) => logs.initFloatingLogViewer());
  void import('./community.ts').then((community) => community.checkDiscordStatus());
  await checkSupportNotifications();
  await askOneThing();
  await checkBackupHealth();
}

/** Asks the service for unread answers. Without one the count stays. */
export async function checkSupportNotifications(): Promise<void> {
  if (!state.user) return;
  await loadChangelogState();
  const email = supportEmail();
  const answer = email ? await askSupportService(`/unread-count?email=${encodeURIComponent(email)}`) : null;
  if (answer?.ok && email === supportEmail()) lastTicketUnreadCount = Number(answer.body.unread_count) || 0;
  refreshBellBadge();
}

export function refreshBellBadge(): void {
  updateNotificationBadge(lastTicketUnreadCount + changelogState.unreadCount);
}

export function updateNotificationBadge(count: number): void {
  const badge = document.getElementById('supportNotificationBadge');
  const bell = document.getElementById('supportNotificationBell');
  if (!badge || !bell) return;
  badge.textContent = count > 9 ? '9+' : String(count);
  badge.style.display = count > 0 ? 'block' : 'none';
  bell.classList.toggle('has-news', count > 0);
  bell.ariaLabel = count > 0 ? `Notifications: ${count} new` : 'Notifications';
}

/** Nobody is asked several things at once, and nobody who is still being set up. */
async function askOneThing(): Promise<void> {
  if (openDialogs().length > 0 || document.getElementById('ezChooserOverlay')) return;
  if (await greet.content?.()) return;
  if (!checkAutoBugReportPrompt()) await checkBackupLocationReminder();
}
