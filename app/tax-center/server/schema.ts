// The tables of the tax center; each group has its own module.
import type { SchemaSection } from '../../frame/server/schema.ts';
import { contractorSchema } from './contractors/contractor-schema.ts';
import { packageSchema } from './package/package-schema.ts';
import { returnSchema } from './returns/return-schema.ts';

export const schema: SchemaSection[] = [returnSchema, packageSchema, contractorSchema];
