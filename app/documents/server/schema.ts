// What all kinds of documents share. All rows belong to a company.
import type { SchemaSection } from '../../frame/server/schema.ts';

export const schema: SchemaSection[] = [
  {
    name: 'document numbers',
    run: `
      CREATE TABLE IF NOT EXISTS document_series (
        company_id INTEGER NOT NULL REFERENCES companies ON DELETE CASCADE,
        document_type TEXT NOT NULL,
        last_number BIGINT NOT NULL, -- the largest that any document of the type ends with
        PRIMARY KEY (company_id, document_type)
      );`,
  },
];
