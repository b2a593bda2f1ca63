/*
 * Adds to the users table the columns that tie an account to Discord, in a statement that can run
 * again because it skips columns already there.
 */
import type { SchemaSection } from '../../frame/server/schema.ts';

export const schema: SchemaSection[] = [
  {
    name: 'Links to the community',
    run: `
      ALTER TABLE users ADD COLUMN IF NOT EXISTS discord_id TEXT; -- empty: not linked
      ALTER TABLE users ADD COLUMN IF NOT EXISTS discord_username TEXT;
      ALTER TABLE users ADD COLUMN IF NOT EXISTS discord_linked_at TIMESTAMPTZ;`,
    tables: { users: { ids: { discord_id: null } } },
  },
];
