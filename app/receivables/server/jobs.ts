import type { Job } from '../../frame/server/jobs.ts';
import { processPaymentReminders } from './reminders/reminders.ts';

export const jobs: Job[] = [
  {
    name: 'Payment reminders',
    schedule: '0 8 * * *',
    timeZone: 'America/New_York',
    run: () => processPaymentReminders(),
  },
];
