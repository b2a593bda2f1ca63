// Shortcuts to bank portals and the like, which the desk shows above its requests.
import { readText } from '../../../frame/common/body-columns.ts';
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { type Author, auditChange } from '../../../frame/server/audit.ts';
import { query, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { insertRow, updateRow } from '../../../frame/server/rows.ts';
import type { QuickLink } from '../../common/requests.ts';

const missingLink = 'Quick link not found';

/**
 * Links that are switched off are listed too, with their is_active. Links of equal display_order
 * are sorted by label and then by id, which keeps the order the same from call to call.
 */
export async function listQuickLinks(companyId: number): Promise<QuickLink[]> {
  const { rows } = await query<QuickLink>(
    'SELECT * FROM tamrix_quick_links WHERE company_id = $1 ORDER BY display_order, label, id',
    [companyId],
  );
  return rows;
}

export function createQuickLink({ companyId, actor }: Author, body: unknown): Promise<QuickLink> {
  const columns = readLink(body);
  // readLink leaves out what is missing or blank, so this check belongs to creating alone. A
  // change may name just one field.
  if (!columns.label || !columns.url) throw badRequest('Label and URL are required');
  return transaction(async (client) => {
    // is_active stands after the spread, so a new link starts active even if the body says false.
    const link = await insertRow<QuickLink>(client, 'tamrix_quick_links', companyId, { ...columns, is_active: true });
    auditChange(client, companyId, actor, 'quick link', link.id, 'create', `Quick link added: ${link.label}`);
    return link;
  });
}

export function changeQuickLink({ companyId, actor }: Author, id: number, body: unknown): Promise<QuickLink> {
  const columns = readLink(body);
  return transaction(async (client) => {
    // A column has to be named, even if nothing changes.
    const link = await updateRow<QuickLink>(client, 'tamrix_quick_links', companyId, id, {
      company_id: companyId,
      ...columns,
    });
    // Thrown inside the transaction and before the audit entry, so a change that found no link
    // leaves no trace of one.
    if (!link) throw notFound(missingLink);
    auditChange(client, companyId, actor, 'quick link', id, 'update', `Quick link updated: ${link.label}`);
    return link;
  });
}

export async function deleteQuickLink({ companyId, actor }: Author, id: number): Promise<void> {
  await transaction(async (client) => {
    // The label is returned by the deletion because the audit entry names a link that no longer
    // exists by then.
    const { rows } = await client.query<{ label: string }>(
      'DELETE FROM tamrix_quick_links WHERE id = $1 AND company_id = $2 RETURNING label',
      [id, companyId],
    );
    if (!rows[0]) throw notFound(missingLink);
    auditChange(client, companyId, actor, 'quick link', id, 'delete', `Quick link deleted: ${rows[0].label}`);
  });
}

/** What says nothing is left out. An address that isn't one of the web could run something in the page of whoever clicks. */
function readLink(body: unknown): Partial<Omit<QuickLink, 'id' | 'company_id'>> {
  const fields = fieldsOf(body);
  // A blank text counts as not said. A change can therefore replace a label or an icon, but not
  // empty it.
  const [label, url, icon, color] = [fields.label, fields.url, fields.icon, fields.color].map(readText);
  if (url && !isWebAddress(url)) throw badRequest('The URL must begin with http:// or https://');
  // Six hex digits are required, in either case: #1A73E8 passes, while the short form #fff is
  // refused.
  if (color && !/^#[0-9a-f]{6}$/i.test(color)) throw badRequest('The colour must be written like #1a73e8');
  // Number(null) is 0, which would give the link a place nobody asked for, so null is turned into
  // NaN. NaN, fractions and values of a million or more either way fail the check below and leave
  // the order as it is; '3' is taken as 3.
  const order = fields.display_order === null ? Number.NaN : Number(fields.display_order);
  return {
    ...(label && { label }),
    ...(url && { url }),
    ...(icon && { icon }),
    ...(color && { color }),
    ...(Number.isInteger(order) && Math.abs(order) < 1_000_000 && { display_order: order }),
    ...(typeof fields.is_active === 'boolean' && { is_active: fields.is_active }),
  };
}

function isWebAddress(text: string): boolean {
  // The constructor throws on text that isn't an address, so canParse goes first. The parsed
  // protocol is in lower case, which lets HTTPS: through as well, while javascript: and relative
  // paths are refused.
  return URL.canParse(text) && ['http:', 'https:'].includes(new URL(text).protocol);
}
