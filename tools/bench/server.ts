// The server as `npm start` runs it, on any free port.
import { join } from 'node:path';
import { areas } from '../../app/areas.ts';
import { startServer } from '../../app/frame/server/internal/server.ts';

const pages = join(import.meta.dirname, '../../dist/public');
const server = await startServer({ areas, port: 0, pages });
process.send?.({ url: server.url });
process.once('SIGTERM', () => process.exit());
