// What older versions left behind is mended once, at the first start that knows how.
import type { SchemaSection } from '../../frame/server/schema.ts';
import { assignTagsSql, giveEntriesSql, settleClosingsSql } from './older-books.ts';
import { reviewSchema } from './review/schema.ts';

export const schema: SchemaSection[] = [
  { name: 'classes and locations of older documents', run: assignTagsSql() },
  reviewSchema,
  { name: 'entries of older documents', run: giveEntriesSql() },
  { name: 'closings of older books', run: settleClosingsSql() },
];
