// What repeats or comes due. All rows belong to a company.
import type { SchemaSection } from '../../frame/server/schema.ts';
import { accrualSchema } from './accruals/accrual-schema.ts';
import { assetSchema } from './assets/asset-schema.ts';
import { jobSchema } from './jobs/job-schema.ts';
import { loanSchema } from './loans/loan-schema.ts';
import { revenueSchema } from './revenue/schema.ts';
import { taskSchema } from './tasks/task-schema.ts';
import { templateSchema } from './templates/schema.ts';

/**
 * A section belongs to this area's schema only once it is listed here. PostgreSQL checks
 * references when a table is created, so the tables a section refers to must exist before its
 * statements run.
 */
export const schema: SchemaSection[] = [
  accrualSchema,
  loanSchema,
  assetSchema,
  taskSchema,
  jobSchema,
  templateSchema,
  revenueSchema,
];
