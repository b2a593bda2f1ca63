/*
 * Connects the import of contact lists and sales reps to HTTP. Customers and vendors get the same
 * three routes each, made from `contactLists`: a template, a preview of an uploaded file and a
 * commit. Sales reps have a preview and a commit only.
 */
import { authorOf } from '../../../frame/server/audit.ts';
import { answerFile } from '../../../frame/server/downloads.ts';
import type { Route, UploadCall } from '../../../frame/server/routes.ts';
import { oneFile } from '../import-routes.ts';
import { commitContacts, contactImportTemplate, contactLists, previewContacts } from './contact-lists.ts';
import { commitReps, previewReps } from './sales-reps.ts';

/**
 * Ten MiB, because a commit carries the contacts themselves as JSON, not the file.
 */
const longList = 10 * 1024 * 1024;
const upload = { method: 'POST', access: 'upload', accepts: oneFile } as const;

export const contactRoutes: Route[] = [
  ...contactLists.flatMap((list): Route[] => {
    // The table name is part of the path, so renaming a table would move its routes.
    const path = `/api/${list.kind.table}/import-bulk`;
    return [
      {
        method: 'GET',
        path: `${path}/template`,
        handle: (call) => answerFile(call, contactImportTemplate(list)),
      },
      { ...upload, path: `${path}/preview`, handle: (call: UploadCall) => previewContacts(list, call) },
      {
        method: 'POST',
        path: `${path}/commit`,
        bodyLimit: longList,
        handle: (call) => commitContacts(list, authorOf(call), call.body),
      },
    ];
  }),
  { ...upload, path: '/api/sales-reps/import-bulk/preview', handle: previewReps },
  {
    method: 'POST',
    path: '/api/sales-reps/import-bulk/commit',
    bodyLimit: longList,
    handle: (call) => commitReps(authorOf(call), call.body),
  },
];
