// `npm run init-company-data -- 7`: gives the company with that id, or the first one, the accounts and dimensions of a new
// company, as far as it lacks them.
import { areas } from '../../app/areas.ts';
import { closeDatabase, transaction } from '../../app/frame/server/database.ts';
import { readId } from '../../app/frame/server/routes.ts';
import { type ChartOwner, chartFor, insertChart } from '../../app/ledger/server/accounts/default-chart.ts';
import { createBuiltInDimensions } from '../../app/ledger/server/dimensions/built-in-dimensions.ts';
import { useServerDatabase } from './server-database.ts';

/** Null for what is no number, of which the first digits may be another company's. */
const companyId = readId(process.argv[2] ?? '1');
/**
 * Has to come before the first query, as it may set the connection's settings. An unreadable id is
 * reported only within the try below, so that the database is released in that case too.
 */
const release = await useServerDatabase();
for (const area of areas) area.connect?.();
try {
  if (companyId === null) throw new Error(`"${process.argv[2]}" is no id of a company`);
  const added = await transaction(async (client) => {
    // FOR UPDATE locks the company's row until the transaction ends, so a second run for the same
    // company waits here and doesn't add the same accounts at the same time.
    const { rows } = await client.query<ChartOwner & { name: string }>(
      'SELECT name, reporting_standard, fund_type FROM companies WHERE id = $1 FOR UPDATE',
      [companyId],
    );
    const company = rows[0];
    if (!company) throw new Error(`There is no company ${companyId}`);
    await createBuiltInDimensions(client, companyId);
    const { rows: accounts } = await client.query<{ number: string; name: string; system: string | null }>(
      `SELECT account_number AS number, lower(account_name) AS name, system_account_type AS system
       FROM accounts WHERE company_id = $1`,
      [companyId],
    );
    // An entry counts as present if one account shares its number, its name in upper or lower
    // case, or its system type. So an account "cash" numbered 1234 stands in for an entry "Cash"
    // numbered 1000. Without the test for null, an account that has no system type would match
    // each entry whose type is null.
    const missing = chartFor(company).filter(
      (entry) =>
        !accounts.some(
          ({ number, name, system }) =>
            number === entry.number ||
            name === entry.name.toLowerCase() ||
            (system !== null && system === entry.systemAccountType),
        ),
    );
    if (missing.length > 0) await insertChart(client, companyId, missing);
    // Raised even if no account was missing, as the dimensions may have changed.
    await client.query('UPDATE companies SET data_version = data_version + 1 WHERE id = $1', [companyId]);
    return { name: company.name, count: missing.length };
  });
  console.log(`✓ ${added.name} has its accounts and dimensions; ${added.count} accounts were missing.`);
} catch (error) {
  console.error('✗ The company could not be initialised:', (error as Error).message);
  process.exitCode = 1;
}
await closeDatabase();
await release();
