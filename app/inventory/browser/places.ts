// What later areas add to products and stock.
import { placeFor } from '../../frame/browser/places.ts';

/** What products cost when they are sold alone: a column of the catalogue, and a dialog for each product. */
export const sellingPrices = placeFor<{ fillColumn(): unknown; open(productId: number): unknown }>();

/** Fills the tab "Reports" of the workspace. */
export const showStockReports = placeFor<(container: HTMLElement) => unknown>();
