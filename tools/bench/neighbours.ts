// Other companies of the same installation. PostgreSQL plans by all rows of a table, so a figure that holds for a company by
// itself says little.
import { closeDatabase, query } from '../../app/frame/server/database.ts';
import { scanBooks } from '../../app/repair/server/review/scan.ts';
import { register } from '../testing/session.ts';
import { fillBooks } from './books.ts';
import { prepareCompany } from './filled-company.ts';
import { startProcess } from './processes.ts';
import { fillReportBooks } from './report-books.ts';
import { fillSales } from './sales-books.ts';

export async function run(): Promise<void> {
  const { addresses, stop } = await startProcess<{ url: string }>('tools/bench/server.ts');
  const owner = await register(addresses.url);
  for (const fill of [fillBooks, fillReportBooks, fillSales]) {
    const company = await owner.createCompany();
    await prepareCompany<unknown>(company, fill);
    // Otherwise the server of each part would review them again.
    await scanBooks({ companyId: company.companyId, userId: null, actor: { id: 0, ip: '' } });
  }
  await stop();
  // So that the first user of a part is the installation's.
  await query('DELETE FROM users');
  await query('VACUUM ANALYZE');
  await closeDatabase();
}
