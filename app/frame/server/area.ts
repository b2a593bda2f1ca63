import type { AreaEdition } from './internal/editions.ts';
import type { Job } from './jobs.ts';
import type { CallerRules, Route } from './routes.ts';
import type { SchemaSection } from './schema.ts';
import type { WebhookListener } from './webhooks.ts';

/** What an area gives the server. */
export interface Area {
  name: string;
  schema?: readonly SchemaSection[];
  routes?: readonly Route[];
  jobs?: readonly Job[];
  callers?: CallerRules;
  /** For an area that one trade uses, or several. */
  edition?: AreaEdition | AreaEdition[];
  /** Takes the events that other programs may hear of; one area does. */
  webhooks?: WebhookListener;
  /** Tells areas that this one builds on what they are to call here. */
  connect?(): void;
  /** Begins what works as long as the server does, which listens at that port by now. Answers how it ends. */
  accompany?(port: number): () => void;
}
