// New versions reach a few installations first. The rollout service says which ones.

import { messageOf } from './secrets.ts';
import type { Shell } from './shell.ts';

const limitMs = 10_000;

interface RolloutAnswer {
  eligible: boolean;
  reason?: string;
  rollout_percentage?: number;
  bucket?: number;
}

/** A rollout service that can't be asked holds no update back. */
export async function askRollout({ log, settings, database }: Shell, version: string): Promise<RolloutAnswer> {
  if (!settings.rolloutAddress) return { eligible: true, reason: 'server_unavailable' };
  const config = await database.loadDatabaseConfig();
  const installationId = config?.installationId || config?.installation_id || 'unknown';
  const isBetaTester = config?.is_beta === true || config?.isBetaTester === true;
  try {
    const response = await fetch(settings.rolloutAddress, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify({ version, installationId, isBetaTester }),
      signal: AbortSignal.timeout(limitMs),
    });
    const answer = await response.json();
    if (typeof answer?.eligible === 'boolean' && answer.success !== false) return answer;
    log.write('Rollout check returned error/no eligibility data, allowing update');
    return { eligible: true, reason: 'server_unavailable' };
  } catch (error) {
    log.write(`Rollout check failed, allowing update: ${messageOf(error)}`);
    return { eligible: true, reason: 'error' };
  }
}
