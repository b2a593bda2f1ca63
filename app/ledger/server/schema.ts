// The ledger's tables in the order in which they refer to each other.
import type { SchemaSection } from '../../frame/server/schema.ts';
import { journalFunctions } from './journal/journal-functions.ts';
import { accountSchema, journalSchema, trustAccountSchema } from './journal/journal-schema.ts';
import { listSchema } from './list-schema.ts';

export const schema: SchemaSection[] = [
  accountSchema,
  trustAccountSchema,
  ...listSchema,
  ...journalSchema,
  journalFunctions,
];
