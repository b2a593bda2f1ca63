/** What a location can be, by the value that is stored. */
export const locationTypes: Record<string, string> = {
  warehouse: 'Warehouse',
  store: 'Store',
  vehicle: 'Vehicle',
  other: 'Other',
};
