// Documents as their forms save them: in a transaction of their own, and once, however often the form is sent.
import { fieldsOf } from '../../frame/common/field-rules.ts';
import type { Author } from '../../frame/server/audit.ts';
import { holdRecord } from '../../frame/server/rows.ts';
import type { ReopenedYear } from '../../ledger/common/fiscal-years.ts';
import { journalTransaction, postOnce } from '../../ledger/server/journal/balances.ts';
import { type DocumentKind, type DocumentRow, missingSentence } from './document-kind.ts';
import { changeDocument, createDocument, deleteDocument, type SavedDocument } from './document-writer.ts';

export function createOnce<Answer extends object>(kind: DocumentKind, author: Author, body: unknown): Promise<Answer> {
  return postOnce(author.companyId, body, async (client) =>
    savedAnswer<Answer>(kind, await createDocument(client, kind, author, body)),
  );
}

export function changeOnce<Answer extends object>(
  kind: DocumentKind,
  author: Author,
  id: number,
  body: unknown,
): Promise<Answer> {
  return postOnce(author.companyId, { ...fieldsOf(body), id }, async (client) =>
    savedAnswer<Answer>(kind, await changeDocument(client, kind, author, id, body)),
  );
}

/** Deletes a document in a transaction of its own. Answers the closed years that this reopened. */
export function removeDocument(kind: DocumentKind, author: Author, id: number): Promise<ReopenedYear[]> {
  const { companyId } = author;
  return journalTransaction(async (client) =>
    deleteDocument(
      client,
      kind,
      author,
      await holdRecord<DocumentRow>(client, kind.table, companyId, id, undefined, missingSentence(kind)),
    ),
  );
}

/** What a form learns of the document that it saved: its number under the kind's own name, and what followed from it. */
export function savedAnswer<Answer extends object>(
  { number }: DocumentKind,
  { id, row, reopenedYears, inventory_warning }: SavedDocument,
): Answer {
  const { [number.column]: ownNumber, status, total_amount, updated_at } = row;
  return {
    id,
    [number.column]: ownNumber,
    status,
    total_amount,
    updated_at: updated_at.toISOString(),
    reopenedYears,
    inventory_warning,
  } as Answer & object;
}
