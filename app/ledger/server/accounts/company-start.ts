// What every company finds in its books at first: the dimensions, and the default accounts unless it brings its own.
import { openBooksWith } from '../../../admin/server/companies.ts';
import type { Runner } from '../../../frame/server/database.ts';
import { createBuiltInDimensions } from '../dimensions/built-in-dimensions.ts';
import { createDefaultChart } from './default-chart.ts';
import { createMandatorySystemAccounts } from './posting-accounts.ts';

export const openNewBooks = (): void => openBooksWith(openBooks);

async function openBooks(client: Runner, companyId: number, withDefaultChart: boolean): Promise<void> {
  await createBuiltInDimensions(client, companyId);
  if (withDefaultChart) await createDefaultChart(client, companyId);
  else await createMandatorySystemAccounts(client, companyId);
}
