// Starts the API server from the settings in its environment.
import { join } from 'node:path';
import { areas } from './areas.ts';
import { handleCrashes } from './frame/server/health/crash.ts';
import { startServer } from './frame/server/server.ts';

const port = Number(process.env.PORT || 3000);
const pages = join(import.meta.dirname, '../dist/public');

handleCrashes();
try {
  const server = await startServer({ areas, port, pages });
  console.log(`Server running on ${server.url}`);
  for (const signal of ['SIGINT', 'SIGTERM'] as const)
    process.once(signal, () => server.close().then(() => process.exit(0)));
} catch (error) {
  console.error('The server could not start:', error);
  process.exit(1);
}
