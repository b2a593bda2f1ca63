import { rollBackMigrationsBy } from '../../banking/server/files/import-history.ts';
import type { Area } from '../../frame/server/area.ts';
import { beforeImportedEntryChanges } from '../../ledger/server/journal/entries-that-change.ts';
import { beforeEntriesGo } from '../../ledger/server/journal/entries-that-go.ts';
import { batchRoutes } from './batches/batch-routes.ts';
import { removeBatch } from './batches/undo.ts';
import { contactRoutes } from './contacts/contact-routes.ts';
import { followEditedEntry, takeLineDocumentsAlong } from './documents/charges.ts';
import { fileJob } from './history/transaction-files.ts';
import { importRoutes } from './import-routes.ts';
import { schema } from './schema.ts';

export const area: Area = {
  name: 'imports',
  schema,
  routes: [...batchRoutes, ...importRoutes, ...contactRoutes],
  jobs: [fileJob],
  connect: () => {
    beforeEntriesGo(takeLineDocumentsAlong);
    beforeImportedEntryChanges(followEditedEntry);
    rollBackMigrationsBy(removeBatch);
  },
};
