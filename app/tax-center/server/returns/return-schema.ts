import type { SchemaSection } from '../../../frame/server/schema.ts';

/** The line of each account is a column of `accounts`. */
export const returnSchema: SchemaSection = {
  name: 'Tax return of a company',
  run: 'ALTER TABLE companies ADD COLUMN IF NOT EXISTS tax_form TEXT;',
};
