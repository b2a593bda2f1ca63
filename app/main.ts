// Starts the API server from the settings in its environment.
import { enableCompileCache, flushCompileCache } from 'node:module';
import { join } from 'node:path';
import { handleCrashes } from './frame/server/health/crash.ts';
import { reportStartProblem } from './frame/server/health/start-problems.ts';
import { waitForDatabase } from './frame/server/internal/database-wait.ts';

const port = process.env.PORT || '3000';
const securePort = Number(process.env.HTTPS_PORT || '3443');
const pages = join(import.meta.dirname, '../dist/public');

handleCrashes();
// Ahead of the areas, which are most of the program. Where nothing can be written, each start compiles them anew.
enableCompileCache(join(import.meta.dirname, '../data/compiled'));
try {
  const [{ areas }, { startServer }] = await Promise.all([
    import('./areas.ts'),
    import('./frame/server/internal/server.ts'),
    waitForDatabase(),
  ]);
  // Node.js would write them at the end, but whoever kills the server leaves it no time.
  flushCompileCache();
  const server = await startServer({ areas, port: Number(port), securePort, pages });
  console.log(`Server running on ${server.url}`);
  for (const signal of ['SIGINT', 'SIGTERM'] as const)
    process.once(signal, () => server.close().then(() => process.exit(0)));
} catch (error) {
  reportStartProblem(error, port);
  process.exit(1);
}
