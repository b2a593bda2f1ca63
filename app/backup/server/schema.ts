/*
 * Declares two tables that backups and restores use for their own notes, and how each is classed
 * for transfer. IF NOT EXISTS lets the SQL run again over existing tables and leave their rows
 * alone.
 */
import type { SchemaSection } from '../../frame/server/schema.ts';

export const schema: SchemaSection[] = [
  {
    name: 'Backups and restores',
    run: `
      -- What a backup says of the installation that made it. There is a row only while one is being made.
      CREATE TABLE IF NOT EXISTS backup_origin (origin JSON NOT NULL);
      -- Companies that went with a restore, while members and sessions still name them: so nobody else gets to see the
      -- next company with such an id, and they themselves get theirs back when it returns.
      CREATE TABLE IF NOT EXISTS former_companies (id INTEGER PRIMARY KEY, created_at TIMESTAMPTZ NOT NULL);`,
    tables: {
      backup_origin: 'not transferable',
      former_companies: 'installation',
    },
  },
];
