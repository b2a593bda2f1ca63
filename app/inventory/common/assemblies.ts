// Recipes of assemblies, what building them takes, and recipes read from a file, as server and page know them.

/** One line of a recipe. */
export interface AssemblyComponent {
  id: number;
  component_product_id: number;
  quantity_per_unit: string;
  /** The share of the component that ends in the product; null means all of it. */
  yield_percent: string | null;
  sort_order: number;
  name: string;
  product_type: string;
  unit_price: string;
  cost: string | null;
  track_inventory: boolean;
}

export interface AssemblyComponents {
  assembly_id: number;
  name: string;
  components: AssemblyComponent[];
}

/** What one line of the recipe takes out of stock. */
export interface BuildLine {
  component_product_id: number;
  name: string;
  /** Without it there is never any on hand. */
  track_inventory: boolean;
  quantity_per_unit: number;
  quantity_needed: number;
  on_hand: number;
  unit_cost: number;
  line_cost: number;
  is_short: boolean;
  shortage_qty: number;
}

/** Costs are expected ones. What the parts really cost turns out when they leave the shelf. */
export interface BuildPreview {
  assembly_id: number;
  assembly_name: string;
  build_quantity: number;
  lines: BuildLine[];
  unit_cost: number;
  total_cost: number;
  can_build: boolean;
  shortages: BuildLine[];
}

export interface RecordedBuild {
  id: number;
  reference_number: string;
  quantity_built: number;
  /** What one built unit really cost. */
  unit_cost: number;
  total_cost: number;
  transaction_id: number;
}

/** A build as it is read again, with the parts that it took. */
export interface StoredBuild {
  id: number;
  build_number: string;
  build_date: string;
  assembly_product_id: number;
  assembly_name: string;
  quantity: string;
  total_cost: string;
  notes: string | null;
  created_by_name: string | null;
  parts: { name: string; location_name: string; quantity: string; cost: string }[];
}

export interface BuildHistoryEntry {
  /** The journal entry. */
  id: number;
  /** None for builds that came with imported books. */
  build_id: number | null;
  transaction_date: string;
  transaction_type: string;
  description: string | null;
  reference_number: string | null;
  created_at: string;
  notes: string | null;
}

/** One row of a file with recipes, as it stands there. */
export interface RecipeRow {
  assembly: string;
  component: string;
  quantity: string;
  yield_percent: string | null;
}

export interface RecipeImport {
  assemblies: ImportedRecipe[];
  summary: { assemblies: number; assemblies_ready: number; lines: number };
  /** Recipes were written. */
  imported: boolean;
  /** Why none was. */
  error?: string;
}

export interface ImportedRecipe {
  /** As the file calls the assembly. */
  label: string;
  assembly_id: number | null;
  name: string | null;
  ready: boolean;
  problem: string | null;
  lines: ImportedRecipeLine[];
}

export interface ImportedRecipeLine {
  /** As the file calls the component. */
  label: string;
  component_id: number | null;
  name: string | null;
  quantity: string;
  yield_percent: string | null;
  problem: string | null;
}
