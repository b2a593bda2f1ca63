// Which product updates the user has not seen yet, and whether they want to hear of any.
import { request } from '../../frame/browser/request.ts';
import { type ProductUpdate, productUpdates } from '../common/product-updates.ts';

interface ChangelogSettings {
  changelog_notifications_enabled: boolean;
  /** The newest entry that the user has seen; 0 for whoever has never looked. */
  changelog_last_seen_id: number;
  changelog_intro_acknowledged: boolean;
}

export const changelogState = {
  settings: null as ChangelogSettings | null,
  entries: productUpdates,
  unreadCount: 0,
  loaded: false,
};

/** Null when the settings could not be read: what was known stays. */
export async function loadChangelogState(): Promise<typeof changelogState | null> {
  const settings = await request<ChangelogSettings>('GET', '/api/user-app-settings').catch(() => null);
  if (!settings) return null;
  takeSettings(settings);
  const newest = productUpdates[0]?.id ?? 0;
  // Whoever is new here has missed nothing.
  if (!settings.changelog_last_seen_id && newest > 0)
    await patchSettings({ changelog_last_seen_id: newest, changelog_welcome_modal_shown: true });
  return changelogState;
}

/** Null when nothing was changed. */
export async function patchSettings(updates: Record<string, unknown>): Promise<ChangelogSettings | null> {
  const answer = await request<{ settings: ChangelogSettings }>('PATCH', '/api/user-app-settings', updates).catch(
    () => null,
  );
  if (!answer) return null;
  takeSettings(answer.settings);
  return answer.settings;
}

export function isUnread(update: ProductUpdate): boolean {
  return update.id > (changelogState.settings?.changelog_last_seen_id ?? 0);
}

/** The newest ones, for those who want to hear of them. */
export function shownUpdates(): readonly ProductUpdate[] {
  return changelogState.settings?.changelog_notifications_enabled ? changelogState.entries.slice(0, 10) : [];
}

export function formatChangelogFooterTimestamp(isoTime: string | null | undefined): string {
  const time = new Date(isoTime ?? '');
  if (Number.isNaN(time.getTime())) return '';
  const clock = time.toLocaleTimeString(undefined, { hour: 'numeric', minute: '2-digit' });
  const yesterday = new Date();
  yesterday.setDate(yesterday.getDate() - 1);
  const day = time.toDateString();
  if (day === new Date().toDateString()) return `Today at ${clock}`;
  if (day === yesterday.toDateString()) return `Yesterday at ${clock}`;
  return `${time.toLocaleDateString(undefined, { month: 'short', day: 'numeric', year: 'numeric' })} at ${clock}`;
}

function takeSettings(settings: ChangelogSettings): void {
  const isOn = settings.changelog_notifications_enabled;
  changelogState.settings = settings;
  changelogState.unreadCount = isOn ? productUpdates.filter(isUnread).length : 0;
  changelogState.loaded = true;
}
