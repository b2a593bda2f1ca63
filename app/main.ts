// Starts the API server from the settings in its environment.
import { join } from 'node:path';
import { areas } from './areas.ts';
import { handleCrashes } from './frame/server/health/crash.ts';
import { reportStartProblem } from './frame/server/health/start-problems.ts';
import { waitForDatabase } from './frame/server/internal/database-wait.ts';
import { startServer } from './frame/server/internal/server.ts';

const port = process.env.PORT || '3000';
const securePort = Number(process.env.HTTPS_PORT || '3443');
const pages = join(import.meta.dirname, '../dist/public');

handleCrashes();
try {
  await waitForDatabase();
  const server = await startServer({ areas, port: Number(port), securePort, pages });
  console.log(`Server running on ${server.url}`);
  for (const signal of ['SIGINT', 'SIGTERM'] as const)
    process.once(signal, () => server.close().then(() => process.exit(0)));
} catch (error) {
  reportStartProblem(error, port);
  process.exit(1);
}
