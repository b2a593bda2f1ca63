// Class and location: the two dimensions that every company has.
import type { Runner } from '../../../frame/server/database.ts';
import { mirrorMissingEntries } from './tracking-lists.ts';

/** Class and location for this company, or for every company that lacks them. Both start switched off. */
export async function createBuiltInDimensions(client: Runner, companyId: number | null): Promise<void> {
  await client.query(
    `INSERT INTO tracking_dimensions
       (company_id, dimension_key, label_singular, label_plural, is_built_in, is_enabled, display_order)
     SELECT c.id, key, singular, plural, true,
            CASE key WHEN 'class' THEN c.track_classes ELSE c.track_locations END, position
     FROM companies c,
          (VALUES ('class', 'Class', 'Classes', 0), ('location', 'Location', 'Locations', 1))
            AS built_in (key, singular, plural, position)
     WHERE $1::integer IS NULL OR c.id = $1
     ON CONFLICT (company_id, dimension_key) DO NOTHING`,
    [companyId],
  );
}

/** For data that was written without these operations: by older versions, imports and editions. */
export async function completeBuiltInDimensions(client: Runner): Promise<void> {
  await createBuiltInDimensions(client, null);
  await mirrorMissingEntries(client);
}
