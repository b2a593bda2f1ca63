import type { Runner } from '../../../frame/server/database.ts';

/** What the hosted pages of the company's links show has changed: the next pass of the sync tells the cloud service. */
export async function noteLinkChanges(client: Runner, companyId: number): Promise<void> {
  await client.query(
    "UPDATE time_clock_pins SET cloud_state = 'outdated' WHERE company_id = $1 AND cloud_state IS NOT NULL",
    [companyId],
  );
}
