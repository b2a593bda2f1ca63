// What groups and assemblies consist of. On a document a group becomes a heading with a line for each of its members.
import { fieldsOf } from '../../../frame/common/field-rules.ts';
import { quantityText, toTenThousandths } from '../../../frame/common/quantities.ts';
import { type Runner, type Transaction, transaction } from '../../../frame/server/database.ts';
import { badRequest, notFound } from '../../../frame/server/refusal.ts';
import { readId } from '../../../frame/server/routes.ts';
import { requireOwn } from '../../../frame/server/rows.ts';
import { readSwitch } from '../../../frame/server/switches.ts';
import { lockHierarchies } from '../../../ledger/server/hierarchy.ts';

export interface GroupComponents {
  group_id: number;
  name: string;
  /** Documents print the members' lines too. */
  print_group_components: boolean;
  components: GroupComponent[];
}

export interface GroupComponent {
  id: number;
  member_product_id: number;
  /**
   * Decimal text, as writeMembers stored it.
   */
  default_quantity: string;
  sort_order: number;
  name: string;
  product_type: string;
  unit_price: string;
  is_percentage: boolean;
}

const groupIsMissing = notFound('Group product not found');

export async function readGroupComponents(client: Runner, companyId: number, id: number): Promise<GroupComponents> {
  // IS NOT FALSE turns null into true: a group whose switch was never set prints its members. The
  // type is not checked here, only that the product belongs to the company.
  const { rows: groups } = await client.query<Omit<GroupComponents, 'components'>>(
    `SELECT id AS group_id, name, print_group_components IS NOT FALSE AS print_group_components
     FROM products WHERE id = $1 AND company_id = $2`,
    [id, companyId],
  );
  if (!groups[0]) throw groupIsMissing;
  // This query does not filter the group by company; it relies on the one above having found the
  // group there.
  const { rows: components } = await client.query<GroupComponent>(
    `SELECT item.id, item.member_product_id, item.default_quantity, item.sort_order,
       member.name, member.product_type, member.unit_price, member.is_percentage
     FROM product_group_items item JOIN products member ON member.id = item.member_product_id
     WHERE item.group_product_id = $1
     ORDER BY item.sort_order, item.id`,
    [id],
  );
  return { ...groups[0], components };
}

/** Replaces the group's members by `components`, in the order given, and stores whether documents print them. */
export function replaceGroupComponents(companyId: number, id: number, body: unknown): Promise<GroupComponents> {
  const fields = fieldsOf(body);
  return transaction(async (client) => {
    // Taken before the update locks the product's row. saveComponents expects the same order of
    // its callers; the reverse order in one place could let two transactions wait for each other.
    await lockHierarchies(client, companyId);
    // A null switch keeps the stored value. The update comes before the type is known, but a
    // refusal below rolls it back.
    const { rows } = await client.query<{ product_type: string }>(
      `UPDATE products SET print_group_components = COALESCE($3, print_group_components), updated_at = now()
       WHERE id = $1 AND company_id = $2 RETURNING product_type`,
      [id, companyId, readSwitch(fields, 'print_group_components')],
    );
    if (!rows[0]) throw groupIsMissing;
    if (rows[0].product_type !== 'group') throw badRequest('Only groups have members');
    await writeMembers(client, companyId, id, fields.components);
    // Read through the same client, so the answer shows the rows just written, before they are
    // committed.
    return readGroupComponents(client, companyId, id);
  });
}

/** The caller has locked the company's hierarchies: two groups could take each other in at the same moment. */
export async function writeMembers(client: Transaction, companyId: number, id: number, given: unknown): Promise<void> {
  // The whole list is read and admitted before the old members are deleted. An empty list passes
  // and leaves the group without members.
  const members = readMembers(given);
  await admitMembers(client, companyId, id, members);
  await client.query('DELETE FROM product_group_items WHERE group_product_id = $1', [id]);
  await client.query(
    `INSERT INTO product_group_items (company_id, group_product_id, member_product_id, default_quantity, sort_order)
     SELECT $1, $2, member_product_id, default_quantity, sort_order
     FROM json_to_recordset($3) AS member (member_product_id integer, default_quantity numeric, sort_order integer)
     ORDER BY sort_order`,
    [companyId, id, JSON.stringify(members)],
  );
}

/**
 * The keys must match the column names in the json_to_recordset call of writeMembers: a key
 * without its column there would arrive as null.
 */
interface Member {
  member_product_id: number;
  default_quantity: string;
  sort_order: number;
}

function readMembers(components: unknown): Member[] {
  if (!Array.isArray(components)) throw badRequest('components must be a list of products with their quantities');
  return components.map(fieldsOf).map((member, index) => {
    // An absent or null quantity counts as 1, which is 10000 ten-thousandths. Zero, negative and
    // unreadable quantities are refused.
    const quantity = toTenThousandths(member.default_quantity ?? 1);
    if (quantity === null || quantity <= 0) throw badRequest('Every member needs a quantity above zero');
    // An unreadable id becomes 0 and is left to requireOwn in admitMembers. The order comes from
    // the position in the list, starting at 0; a sort_order in the request is ignored.
    return {
      member_product_id: readId(member.member_product_id) ?? 0,
      default_quantity: quantityText(quantity),
      sort_order: index,
    };
  });
}

async function admitMembers(client: Runner, companyId: number, id: number, members: Member[]): Promise<void> {
  const memberIds = members.map((member) => member.member_product_id);
  await requireOwn(client, companyId, { products: memberIds });
  // Starts with each proposed member paired with itself and walks down through the members of
  // groups, remembering which proposed member led there. If group 7 is to take in 9, and 9 holds
  // 7, the rows are (9, 9) and (9, 7), so 9 is refused; 7 as its own member is found at once.
  // UNION drops pairs already found, so the walk ends even where paths meet again.
  const { rows } = await client.query<{ name: string; contains_group: boolean }>(
    `WITH RECURSIVE inside AS (
       SELECT id AS member_id, id FROM products WHERE id = ANY ($2)
       UNION
       SELECT member_id, item.member_product_id FROM inside JOIN product_group_items item ON item.group_product_id = inside.id
     )
     SELECT name, contains_group FROM (
       SELECT name, product_type, id IN (SELECT member_id FROM inside WHERE id = $1) AS contains_group
       FROM products WHERE id = ANY ($2)
     ) member
     WHERE contains_group OR product_type IN ('subtotal', 'discount')
     LIMIT 1`,
    [id, memberIds],
  );
  // One offender is enough for the message. A row without contains_group can only have matched by
  // its type, which is why the second refusal needs no further test.
  const [refused] = rows;
  if (refused?.contains_group) throw badRequest(`A group cannot contain itself, as it would with "${refused.name}"`);
  if (refused) throw badRequest(`"${refused.name}" is a subtotal or a discount, which cannot be a member of a group`);
}
