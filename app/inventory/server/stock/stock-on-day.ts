// What lay on the shelves at the end of a day, and what it was worth in the books then. Stock rows keep only today's, so
// whatever has moved since is taken off again.

/**
 * The stock rows of the company $1 as of a day, the last parameter of such a list. Without one they are as they stand. Goods
 * that were sold before they came in had an estimated cost until then.
 */
export const stockOnDaySql = (day: string): string => `(
  SELECT company_id, product_id, location_id, reorder_point, last_movement_date, updated_at,
    quantity_on_hand - COALESCE(moved.quantity, 0) AS quantity_on_hand,
    value_on_hand - COALESCE(moved.value, 0) AS value_on_hand
  FROM inventory_stock LEFT JOIN (
    SELECT product_id, location_id, sum(quantity) AS quantity, sum(value) AS value
    FROM (
      SELECT product_id, location_id, quantity, CASE WHEN quantity > 0 THEN value ELSE 0 END AS value
      FROM inventory_movements WHERE company_id = $1 AND movement_date > ${day}
      UNION ALL
      SELECT use.product_id, use.location_id, 0, -cost
      FROM inventory_movements movement JOIN inventory_layer_uses use ON use.movement_id = movement.id
      WHERE movement.company_id = $1 AND movement_date > ${day}
      UNION ALL
      SELECT correction.product_id, correction.location_id, 0, correction.value
      FROM inventory_value_corrections correction
      JOIN transactions entry ON entry.id = correction.transaction_id
      LEFT JOIN inventory_movements sale ON sale.id = correction.movement_id
      WHERE correction.company_id = $1 AND entry.transaction_date > ${day}
        AND (correction.movement_id IS NULL OR sale.movement_date <= ${day})
    ) later GROUP BY product_id, location_id
  ) moved USING (product_id, location_id)
  WHERE company_id = $1
)`;
