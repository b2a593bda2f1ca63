/*
 * Ties the web addresses for products, group members and product categories to the functions that
 * do the work. A handler takes the company from the call, reads an id from the path where there is
 * one, and hands over the body and, for changes to products, the actor for the audit trail. Reads
 * pass the shared database in, while the writing functions are given none and open their own
 * transactions. The table holds no business rules; apart from choosing the status filter, the
 * packed form and the shape of some answers, it returns what the called function returns.
 */
import { packRows } from '../../../frame/common/packed-rows.ts';
import { actorOf } from '../../../frame/server/audit.ts';
import { database } from '../../../frame/server/database.ts';
import { type CompanyCall, created, pathId, type Route } from '../../../frame/server/routes.ts';
import { createCategory, deleteCategory, readCategories, updateCategory } from './categories.ts';
import { readGroupComponents, replaceGroupComponents } from './members.ts';
import { createProduct, deleteProduct, readProduct, readProducts, updateProduct } from './products.ts';

/**
 * The three readers differ only in the sentence they give pathId, so that a group or a category is
 * refused in its own words even though groups are read from the same product paths.
 */
const productId = (call: CompanyCall) => pathId(call, 'Product not found');
const groupId = (call: CompanyCall) => pathId(call, 'Group product not found');
const categoryId = (call: CompanyCall) => pathId(call, 'Category not found');

export const productRoutes: Route[] = [
  {
    method: 'GET',
    path: '/api/products',
    failure: 'Failed to fetch products',
    handle: async ({ companyId, query }) => {
      // A status in the query wins over active_only, so ?status=all&active_only=true lists
      // inactive products too. Without a status only the exact text 'true' narrows the list to
      // active ones; 'false' or nothing becomes 'all', which wantedState turns into null, meaning
      // no filter.
      const products = await readProducts(database, companyId, {
        type: query.type,
        categoryId: query.category_id,
        isActive: wantedState(query.status ?? (query.active_only === 'true' ? 'active' : 'all')),
      });
      // The packed form is an option the caller must ask for with the exact text 'true'; otherwise
      // the plain array of records goes out.
      return query.packed === 'true' ? packRows(products) : products;
    },
  },
  {
    method: 'GET',
    path: '/api/products/:id',
    failure: 'Failed to fetch product',
    handle: (call) => readProduct(database, call.companyId, productId(call)),
  },
  {
    method: 'POST',
    path: '/api/products',
    failure: 'Failed to create product',
    // The product is returned bare, so a new product answers 200, while a new category goes
    // through created and answers 201. The tests hold on to both.
    handle: (call) => createProduct(call.companyId, call.body, actorOf(call)),
  },
  {
    method: 'PUT',
    path: '/api/products/:id',
    failure: 'Failed to update product',
    // The id in the path decides which product changes. An id or company_id inside the body is not
    // among the writable columns and has no effect.
    handle: (call) => updateProduct(call.companyId, productId(call), call.body, actorOf(call)),
  },
  {
    method: 'DELETE',
    path: '/api/products/:id',
    failure: 'Failed to delete product',
    handle: async (call) => {
      // Awaited before the message is built, so that a refusal from deleteProduct is passed on and
      // nobody is told of a deletion that did not happen.
      await deleteProduct(call.companyId, productId(call), actorOf(call));
      return { message: 'Product deleted successfully' };
    },
  },
  {
    method: 'GET',
    path: '/api/products/:id/group-components',
    handle: (call) => readGroupComponents(database, call.companyId, groupId(call)),
  },
  {
    method: 'PUT',
    path: '/api/products/:id/group-components',
    handle: (call) => replaceGroupComponents(call.companyId, groupId(call), call.body),
  },
  {
    method: 'GET',
    path: '/api/product-categories',
    failure: 'Failed to fetch categories',
    handle: ({ companyId }) => readCategories(database, companyId),
  },
  {
    method: 'POST',
    path: '/api/product-categories',
    failure: 'Failed to create category',
    // The category must be awaited first: created wraps the finished record, not a promise of it.
    handle: async ({ companyId, body }) => created(await createCategory(companyId, body)),
  },
  {
    method: 'PATCH',
    path: '/api/product-categories/:id',
    failure: 'Failed to update category',
    handle: (call) => updateCategory(call.companyId, categoryId(call), call.body),
  },
  {
    method: 'DELETE',
    path: '/api/product-categories/:id',
    failure: 'Failed to delete category',
    // deleteCategory answers how many products lost their category, and that number goes out
    // beside the success flag; with one product filed under the category it is 1.
    handle: async (call) => ({
      success: true,
      items_uncategorized: await deleteCategory(call.companyId, categoryId(call)),
    }),
  },
];

/**
 * Three outcomes from one text: 'active' gives true, 'inactive' gives false, and anything else, an
 * unknown word or an empty text included, gives null and so lists both kinds.
 */
function wantedState(status: string): boolean | null {
  return status === 'active' ? true : status === 'inactive' ? false : null;
}
