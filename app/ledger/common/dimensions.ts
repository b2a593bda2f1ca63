// Tracking dimensions as the API answers them.

export interface Dimension {
  id: number;
  dimension_key: string;
  label_singular: string;
  label_plural: string;
  is_built_in: boolean;
  is_enabled: boolean;
  is_required: boolean;
  display_order: number;
}

/**
 * A value may have no parent, so code that walks up through parent_id has to stop at null.
 */
export interface DimensionValue {
  id: number;
  name: string;
  parent_id: number | null;
  is_active: boolean;
  display_order: number;
  legacy_kind: string | null;
  legacy_id: number | null;
}

/**
 * Either flag may be set without the other.
 */
export interface TrackingSettings {
  track_classes: boolean;
  track_locations: boolean;
}
