// The last resort for an exception that nothing caught: it is recorded and reported, and the process ends. The desktop
// shell then says that the server has stopped.
import { logError } from './error-log.ts';

const reportTimeoutMs = 2000;

export function handleCrashes(): void {
  // Lines that nobody can read any more, since the disk is full or the reader gone, are no reason to end.
  for (const output of [process.stdout, process.stderr]) output.on('error', () => {});
  process.once('uncaughtException', async (error) => {
    console.error('❌ Uncaught Exception:', error);
    logError(error, { component: 'uncaught-exception' });
    await reportCrash(error);
    process.exit(1);
  });
}

/** Tells the crash-report service that the setting CRASH_REPORT_URL names; without one nothing leaves this computer. */
async function reportCrash({ name, message, stack }: Error): Promise<void> {
  const address = process.env.CRASH_REPORT_URL;
  if (!address) return;
  const report = {
    level: 'fatal',
    tags: { component: 'uncaught-exception', critical: true },
    error: { name, message, stack },
  };
  try {
    await fetch(address, {
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: JSON.stringify(report),
      signal: AbortSignal.timeout(reportTimeoutMs),
    });
  } catch (failure) {
    console.error('The crash could not be reported:', (failure as Error).message);
  }
}
