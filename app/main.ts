// Starts the API server from the settings in its environment.
import { areas } from './areas.ts';
import { startServer } from './frame/server/server.ts';

const port = Number(process.env.PORT) || 3000;

try {
  const server = await startServer({ areas, port });
  console.log(`Listening on ${server.url}`);
  for (const signal of ['SIGINT', 'SIGTERM'] as const)
    process.once(signal, () => server.close().then(() => process.exit(0)));
} catch (error) {
  console.error('The server could not start:', error);
  process.exit(1);
}
