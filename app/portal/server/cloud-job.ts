// All that the online service has to hear, and what it has for us.
import type { Job } from '../../frame/server/jobs.ts';
import { exchangeBookings } from './appointments/hosted-page.ts';
import { processRegistrationPortals } from './registration/poller.ts';

export const cloudJob: Job = {
  name: 'Exchange sign-up forms and bookings with the online service',
  schedule: '* * * * *',
  run: async () => {
    await processRegistrationPortals();
    await exchangeBookings();
  },
};
