// Joins this server with automation tools, which can't call a computer behind a router. Both sides meet at the relay: it learns which
// keys there are, passes events on to hooks, and keeps commands until they are fetched.

import { countOf } from '../../../frame/common/words.ts';
import { database } from '../../../frame/server/database.ts';
import type { Job } from '../../../frame/server/jobs.ts';
import { Refusal } from '../../../frame/server/refusal.ts';
import { isDemoMode } from '../../../frame/server/settings.ts';
import { runCommands } from './commands.ts';
import { noteSync, syncKeys, syncSubscriptions } from './subscriptions.ts';

let ownAddress: string | null = null;

/** Told by the server once it listens: commands are sent to itself and to nobody else. */
export function noteOwnPort(port: number): void {
  ownAddress = `http://localhost:${port}`;
}

let trigger = 'launch';

export const bridgeJob: Job = {
  name: 'Automation bridge',
  schedule: '*/5 * * * *',
  run: async () => {
    const reason = trigger;
    trigger = 'auto';
    if (!isDemoMode()) await runPass(reason);
  },
};

/** An installation without keys asks the relay for nothing. */
export async function runPass(reason: string): Promise<void> {
  const { rowCount } = await database.query('SELECT FROM api_keys LIMIT 1');
  if (rowCount === 0 || !ownAddress) return;
  if (!(await syncKeys().catch(complainOf('key mirror')))) return;
  const synced = await syncSubscriptions().catch(complainOf('subscription sync'));
  if (synced) noteSync();
  const done = await runCommands(ownAddress).catch(complainOf('command run'));
  if (done && done.ran + done.failed > 0)
    console.log(
      `🔗 Automation bridge (${reason}): ${countOf(done.ran, 'command')} run, ${done.failed} failed, ${countOf(synced?.endpoints ?? 0, 'trigger endpoint')}`,
    );
}

/** An installation that isn't registered at the relay has nobody to tell: that is no failure. */
const complainOf = (what: string) => (error: Error) => {
  if (!(error instanceof Refusal)) console.warn(`[Bridge] ${what} failed:`, error.message);
  return null;
};

/** For whoever has changed the keys: nobody waits for the relay. */
export function tellKeysChanged(): void {
  void syncKeys().catch(complainOf('key mirror'));
}
