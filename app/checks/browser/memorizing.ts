// Handing an unfinished check or deposit to the dialog that keeps entries as templates. Nothing is posted.
import { type Content, html } from '../../frame/browser/draw.ts';
import { icon } from '../../frame/browser/icons.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { placeFor } from '../../frame/browser/places.ts';
import { centsToNumber } from '../../frame/common/money.ts';
import type { EntryLine } from '../../ledger/browser/journal/journal-lines.ts';

/** In the shape of a stored entry. */
export interface MemorizedEntry {
  transaction_type: 'Check' | 'Deposit';
  description: string;
  /** What its paper says, where something was typed. The description only tells one check from the others. */
  check_memo?: string;
  reference: string | null;
  /** Of a check. Those of a deposit stand in its lines. */
  entity_type?: string | null;
  entity_id?: number | null;
  payee_address?: string | null;
  /** As the form's pickers of class, location and dimensions say it. */
  class_id?: number | null;
  location_id?: number | null;
  tracking_assignments?: readonly { dimension_id: number; value_id: number | null }[];
  entries: MemorizedLine[];
}

interface MemorizedLine {
  account_id: number;
  debit: number;
  credit: number;
  memo: string;
  entity_type?: string | null;
  entity_id?: number | null;
  entity_name?: string | null;
  class_id?: number | null;
  location_id?: number | null;
}

/** The dialog that keeps templates belongs to a later area. */
export const memorizeDraft = placeFor<(entry: MemorizedEntry) => unknown>();

/** The button of a form, where there is something that keeps templates. */
export function memorizeButton(memorize: () => unknown): Content {
  if (!memorizeDraft.content) return '';
  return html`<button type="button" class="btn btn-quiet writes" @click=${memorize}>${icon('repeat')}Memorize</button>`;
}

export async function memorize(entry: MemorizedEntry): Promise<void> {
  await memorizeDraft.content?.(entry);
}

/** True after telling the user what the form lacks for a template. */
export function lacksSomething(needs: Record<string, boolean>): boolean {
  const missing = Object.keys(needs).filter((name) => !needs[name]);
  if (missing.length > 0) showNotice(`To memorize, please fill in: ${missing.join(', ')}`, 'error');
  return missing.length > 0;
}

export function memorizedLine(
  account: number | string,
  side: 'debit' | 'credit',
  cents: number,
  memo: string,
  { entityType, entityId, entityName, classId, locationId }: Partial<EntryLine> = {},
): MemorizedLine {
  const party = entityName ? { entity_type: entityType, entity_id: entityId, entity_name: entityName } : {};
  const tags = { ...(classId && { class_id: classId }), ...(locationId && { location_id: locationId }) };
  return { account_id: Number(account), debit: 0, credit: 0, [side]: centsToNumber(cents), memo, ...party, ...tags };
}
