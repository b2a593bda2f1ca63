// The server with its pages, for measuring them.
import { join } from 'node:path';
import { areas } from '../../app/areas.ts';
import { startServer } from '../../app/frame/server/server.ts';

const pages = join(import.meta.dirname, '..', '..', 'dist', 'public');
const { url } = await startServer({ areas, port: 0, pages });
process.send?.({ url });
process.once('SIGTERM', () => process.exit());
