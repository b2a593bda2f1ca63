// Preferences that users keep for themselves, whichever company they work in.
import { query } from '../../frame/server/database.ts';

/** What holds until a user chooses otherwise. These are also all the fields that may be changed. */
const usualSettings = {
  changelog_notifications_enabled: true,
  changelog_last_seen_id: 0,
  changelog_intro_acknowledged: false,
  changelog_welcome_modal_shown: false,
  backup_reminder_dismissed: false,
  home_screen: null,
  home_prompt_dismissed_at: null,
  hide_ez_switch: false,
};

export type UserSettings = Record<keyof typeof usualSettings, unknown>;

export async function readSettings(userId: number): Promise<UserSettings> {
  const { rows } = await query<UserSettings>('SELECT * FROM user_app_settings WHERE user_id = $1', [userId]);
  return withUsual(rows[0] ?? {});
}

/** Changes the fields that are given, and nothing when none of them is a setting. */
export async function changeSettings(
  userId: number,
  fields: Record<string, unknown>,
): Promise<UserSettings | undefined> {
  const columns = Object.keys(usualSettings).filter((column) => column in fields);
  if (columns.length === 0) return undefined;
  const { rows } = await query<UserSettings>(
    `INSERT INTO user_app_settings (user_id, ${columns.join(', ')})
     VALUES ($1, ${columns.map((_column, index) => `$${index + 2}`).join(', ')})
     ON CONFLICT (user_id) DO UPDATE SET
       ${columns.map((column) => `${column} = EXCLUDED.${column}`).join(', ')}, updated_at = now()
     RETURNING *`,
    [userId, ...columns.map((column) => fields[column])],
  );
  return withUsual(rows[0] ?? {});
}

function withUsual(row: Partial<UserSettings>): UserSettings {
  const chosen = Object.entries(row).filter(([, value]) => value !== null);
  return { ...usualSettings, ...Object.fromEntries(chosen) };
}
