// Backups that the page asks for: at the click of a button, and before an update.
import { request } from '../../frame/browser/request.ts';
import { withReason } from './refused-work.ts';

export interface CreatedBackup {
  backup: { path: string; size_mb: string };
  used_fallback_dir: boolean;
  requested_dir: string | null;
  used_json_fallback: boolean;
}

export function createBackup(options: { type?: 'pre_update'; version?: string } = {}): Promise<CreatedBackup> {
  const body = { ...options, compress: true, password: null };
  return withReason('', request<CreatedBackup>('POST', '/api/backups/create', body));
}

/** Never rejects: without a backup there is no update, and the reason is told there. */
export async function createPreUpdateBackup(version: string) {
  try {
    const { backup } = await createBackup({ type: 'pre_update', version });
    return { success: true as const, backup };
  } catch (error) {
    return { success: false as const, error: (error as Error).message };
  }
}
