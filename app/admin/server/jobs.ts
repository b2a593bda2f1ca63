/*
 * Defines one job, run hourly at minute 20, that clears expired attempt counters and then expired
 * reset codes.
 */
import type { Job } from '../../frame/server/jobs.ts';
import { removeExpiredCounters } from './attempts.ts';
import { removeExpiredCodes } from './reset-codes.ts';

export const jobs: Job[] = [
  {
    name: 'Remove expired reset codes and counters of attempts',
    schedule: '20 * * * *',
    run: async () => {
      await removeExpiredCounters();
      await removeExpiredCodes();
    },
  },
];
