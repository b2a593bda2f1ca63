/*
 * Checks how a flat list of products becomes the sections of the catalogue, without a browser or a
 * server. Four products cover a group with a member, a sub-item from another category and an
 * orphan. `outline` turns the result into short texts, so order, depth, counts and quantities are
 * compared together.
 */
import assert from 'node:assert/strict';
import { test } from 'node:test';
import type { ListedProduct } from '../common/products.ts';
import { productSections } from './product-sections.ts';

const product = (id: number, name: string, fields: Partial<ListedProduct> = {}) =>
  ({
    id,
    name,
    parent_id: null,
    category_id: null,
    category_name: null,
    product_type: 'service',
    ...fields,
  }) as ListedProduct;
/**
 * The sort orders run against the alphabet, so sorting by title alone would fail the test.
 */
const bread = { category_id: 1, category_name: 'Bread', category_sort_order: 2 };
const cake = { category_id: 2, category_name: 'Cake', category_sort_order: 1 };
const products = [
  product(1, 'Basket', { ...bread, product_type: 'group', group_members: [{ member_product_id: 3, quantity: 2 }] }),
  product(2, 'Basket, small', { ...cake, parent_id: 1 }),
  product(3, 'Roll'),
  product(4, 'Slice', { ...cake, parent_id: 99 }),
];

/** '> Roll × 2' for a member one level down. */
const outline = (listed: ListedProduct[], folded: number[] = []) =>
  productSections(listed, new Set(folded)).map(({ title, itemCount, rows }) => [
    `${title} ${itemCount}`,
    ...rows.map(
      (row) => `${'> '.repeat(row.depth)}${row.product.name}${row.memberOf ? ` × ${row.memberOf.quantity}` : ''}`,
    ),
  ]);

test('sub-items stand with their ancestor, members below their group, and orphans on top', () => {
  const [uncategorized, cakes] = [
    ['Uncategorized 1', 'Roll'],
    ['Cake 1', 'Slice'],
  ];
  // "Basket, small" is filed under Cake but counts for Bread, where its parent is. Roll appears
  // there only as a member, which leaves the count at 2.
  assert.deepEqual(outline(products), [uncategorized, cakes, ['Bread 2', 'Basket', '> Roll × 2', '> Basket, small']]);
  assert.deepEqual(outline(products, [1])[2], ['Bread 2', 'Basket', '> Basket, small']);
  // A member that the filters leave out is neither shown nor counted.
  const withoutRoll = products.filter(({ id }) => id !== 3);
  // Without Roll there is no "Uncategorized", so index 1 is Bread.
  assert.equal(productSections(withoutRoll, new Set())[1]!.rows[0]!.memberCount, 0);
});
