// Who the users of a file are in this installation. Their ids alone mean somebody else on another computer.
import type { Runner } from '../../../frame/server/database.ts';
import type { Metadata } from '../books-file/read-books.ts';
import type { CatalogColumn } from '../tables/catalog.ts';
import { incomingName } from './incoming.ts';

/**
 * Fills the temporary table `incoming_people`: whoever registered here at the same moment under the same id is the same
 * person, and whoever has exported the file is taken for whoever imports it.
 */
export async function recognizePeople(client: Runner, metadata: Metadata, userId: number | null): Promise<void> {
  const people = incomingName('people');
  await client.query(`CREATE TEMP TABLE ${people} (id INTEGER PRIMARY KEY, new_id INTEGER) ON COMMIT DROP`);
  await client.query(
    `INSERT INTO ${people}
     SELECT users.id, users.id FROM users JOIN json_each_text($1) person ON person.key = users.id::text
     WHERE to_json(users.created_at) #>> '{}' = person.value`,
    [JSON.stringify(metadata.people ?? {})],
  );
  await client.query(
    `INSERT INTO ${people} SELECT $1::integer, $2::integer WHERE $1 > 0 AND $2 > 0 ON CONFLICT DO NOTHING`,
    [Number(metadata.exported_by) || 0, userId],
  );
}

/** Whoever made a record, or owns it, is replaced by whoever brings it. Whom it is about, such as an employee, is nobody else. */
export const tellsMaker = ({ name }: CatalogColumn) => /(_by(_user_id)?|^owner_user_id)$/.test(name);
