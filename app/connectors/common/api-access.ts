// What the panels of API keys and webhooks read, once for server and page.

export interface ListedKey {
  id: number;
  name: string;
  /** How the key begins, by which people tell it from others. */
  key_prefix: string;
  scopes: string;
  last_used_at: string | null;
  request_count: number | null;
  expires_at: string | null;
  revoked_at: string | null;
  created_at: string;
}

export interface ListedEndpoint {
  id: number;
  url: string;
  description: string;
  /** Types of events between commas, or '*'. */
  subscribed_events: string;
  is_active: boolean;
  consecutive_failures: number;
  disabled_reason: string | null;
  last_delivery_at: string | null;
  created_at: string;
}

export interface ListedDelivery {
  id: number;
  event_type: string;
  status: string;
  attempts: number | null;
  response_status: number | null;
  created_at: string;
}
