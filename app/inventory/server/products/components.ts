// What an item consists of, saved together with it.
import type { Transaction } from '../../../frame/server/database.ts';
import { badRequest } from '../../../frame/server/refusal.ts';
import type { Product } from '../../common/products.ts';
import { writeRecipe } from '../assemblies/recipes.ts';
import { writeMembers } from './members.ts';

/** The caller has locked the company's hierarchies before the item. */
export async function saveComponents(
  client: Transaction,
  { id, company_id: companyId, product_type: type }: Product,
  components: unknown,
): Promise<void> {
  if (type === 'group') await writeMembers(client, companyId, id, components);
  else if (type === 'inventory_assembly') await writeRecipe(client, companyId, id, components);
  else if (!Array.isArray(components) || components.length > 0)
    throw badRequest('Only groups and assemblies consist of other items');
}
