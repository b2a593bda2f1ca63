// `npm run seed-demo`: a sample company in the database of the server, which need not run.
import { areas } from '../../app/areas.ts';
import { DEMO_COMPANY, seedSampleCompany } from '../../app/demo/server/shared-company.ts';
import { openRoutes } from '../../app/frame/server/internal/server.ts';
import { useServerDatabase } from './server-database.ts';

// Nothing that the company's story has people do may reach anybody outside.
process.env.DEMO_MODE = 'true';
const release = await useServerDatabase();
let close: (() => Promise<void>) | undefined;
try {
  close = await openRoutes(areas);
  console.log(`${DEMO_COMPANY} gets its year of business. This takes some seconds.`);
  await seedSampleCompany();
  console.log(`${DEMO_COMPANY} is ready.`);
} catch (error) {
  console.error(`${DEMO_COMPANY} could not be made:`, (error as Error).message);
  process.exitCode = 1;
}
await close?.();
await release();
process.exit();
