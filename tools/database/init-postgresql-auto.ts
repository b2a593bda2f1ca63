// `npm run init-postgresql-auto -- PASSWORD`: creates the tables without a question.
import { createBaseSchema } from './base-schema.ts';

await createBaseSchema({
  readPassword: async () => process.argv[2] ?? process.env.DB_PASSWORD,
  reminder: 'Next step: Update config/database with your password',
  showsStack: true,
});
