// What other programs may want to hear of the books. Areas raise an event once their change is committed; the area that
// keeps the listeners' addresses takes it from here, so that nobody has to import it.
import { setTimeout as delay } from 'node:timers/promises';

export interface WebhookEvent {
  companyId: number;
  /** The kind of record and what became of it: 'invoice.created'. */
  type: string;
  payload: object;
}

/** Takes many events at once: an import raises thousands. */
export type WebhookListener = (events: readonly WebhookEvent[]) => Promise<void>;

const mostAtOnce = 5000;
/** So many postings share one look for listeners, of which most companies have none. */
const gatheringMs = 50;

let listener: WebhookListener | null = null;
let waiting: WebhookEvent[] = [];
let handingOver: Promise<void> | null = null;

/**
 * Raises an event; called in `afterCommit`. It returns at once, no failure reaches the caller, and types that nobody can
 * subscribe to are dropped. Names of a `customer_id`, `vendor_id` or `entity_id` are added on the way.
 */
export function emitWebhook(companyId: number, eventType: string, payload: object): void {
  if (!listener) return;
  waiting.push({ companyId, type: eventType, payload });
  handingOver ??= handOver(listener);
}

/** Answers the function that ends this, when all that was raised has been taken. */
export function listenToWebhooks(take: WebhookListener): () => Promise<void> {
  listener = take;
  return async () => {
    await handingOver;
    listener = null;
  };
}

async function handOver(take: WebhookListener): Promise<void> {
  while (waiting.length > 0) {
    await delay(gatheringMs);
    const events = waiting.slice(0, mostAtOnce);
    waiting = waiting.slice(mostAtOnce);
    await take(events).catch((error) => console.error('[Webhooks] Could not queue event:', error.message));
  }
  handingOver = null;
}
