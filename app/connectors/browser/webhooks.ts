// The addresses that hear of what happens in the company's books.
import { askAndSend } from '../../frame/browser/asked-changes.ts';
import { draw, html, nothing, type TemplateResult } from '../../frame/browser/draw.ts';
import { complainAbout, field } from '../../frame/browser/form.ts';
import { icon } from '../../frame/browser/icons.ts';
import { latest } from '../../frame/browser/latest.ts';
import { formatMoment } from '../../frame/browser/local-dates.ts';
import { mountModal, openModal } from '../../frame/browser/modal.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { once } from '../../frame/browser/records/table-rows.ts';
import { RequestError, request } from '../../frame/browser/request.ts';
import { countOf } from '../../frame/common/words.ts';
import type { ListedDelivery, ListedEndpoint } from '../common/api-access.ts';
import { deliveryBadge } from './delivery-badge.ts';
import { integrationsEmptyState, readForManagers } from './empty-state.ts';
import { creatingFooter, resultArea, showCreationForm, showSecret, tellLostSecret } from './shown-once.ts';

/**
 * Manages webhook endpoints: a panel lists them with test, history and delete, and a dialog adds
 * new ones. The panel is drawn into the container given to `showWebhooks`, from a cache that
 * `loadWebhookEndpoints` fills. Adding, testing and deleting send a request and then load the list
 * again, so that the cards show what the server holds. A new endpoint's signing secret goes from
 * the answer straight into the dialog and is not put into the cache.
 */
const path = '/api/integrations/webhooks';
/**
 * Null until `showWebhooks` has run. Before that, drawing the list and opening a history do
 * nothing.
 */
let place: HTMLElement | null = null;
let webhookEndpointsCache: ListedEndpoint[] = [];

const modal = mountModal({
  id: 'webhookModal',
  title: 'Add webhook endpoint',
  size: 'medium',
  body: html`<div class="stack" data-part="form">
      <label class="field"><span>URL</span><input class="form-input" id="webhookUrl" type="url" autocomplete="off" spellcheck="false"
        placeholder="https://example.com/books" autofocus></label>
      <label class="field"><span>Description</span><input class="form-input" id="webhookDescription" maxlength="255" autocomplete="off"></label>
      <fieldset class="field"><legend>Events</legend><div id="webhookEvents"></div></fieldset>
    </div>${resultArea}`,
  footer: creatingFooter('Add endpoint'),
  onOpen: openForm,
  save: submitWebhookEndpoint,
});

export async function showWebhooks(container: HTMLElement): Promise<void> {
  place = container;
  await loadWebhookEndpoints();
}

export async function loadWebhookEndpoints(): Promise<void> {
  const answer = await readForManagers<{ endpoints?: ListedEndpoint[] }>(place, path, {
    refused: 'Webhook endpoints are managed by an admin or manager on this company.',
    failed: 'Could not load webhooks',
  });
  // Without an answer the cache keeps its last content and nothing is drawn over the panel here.
  // `readForManagers` is given the place and both sentences for that case.
  if (!answer) return;
  // An answer that has no list counts as an empty one and leads to the empty state.
  webhookEndpointsCache = answer.endpoints ?? [];
  renderWebhookEndpoints();
}

export function renderWebhookEndpoints(): void {
  if (!place) return;
  draw(
    place,
    html`${
      webhookEndpointsCache.length === 0
        ? integrationsEmptyState(
            'mail',
            'No webhook endpoints yet',
            'Add an https:// URL and we will POST to it whenever an invoice, customer or payment changes — so your other systems find out without polling.',
          )
        : webhookEndpointsCache.map(endpointCard)
    }
      <div class="toolbar access-foot"><span class="spacer"></span>
        <button type="button" class="btn" @click=${openAddWebhookModal}>${icon('add')}Add endpoint</button></div>`,
  );
}

/**
 * The URL is part of each button's aria-label, because "Delete" alone would sound the same on
 * every card. Subscribed events arrive as one string: "*" is shown as "all", and "a,b" as "a, b".
 */
function endpointCard(endpoint: ListedEndpoint): TemplateResult {
  const { id, url, description, subscribed_events: events, last_delivery_at: last } = endpoint;
  const button = (text: string, run: () => unknown) =>
    html`<button type="button" class="btn btn-small" aria-label="${text}: ${url}" @click=${once(run)}>${text}</button>`;
  return html`<div class="setting webhook" data-endpoint=${id}>
    <div class="webhook-text"><code>${url}</code>${description ? html`<p>${description}</p>` : nothing}
      <p>Events: ${events === '*' ? 'all' : events.split(',').join(', ')}${last ? ` · last delivered ${formatMoment(last)}` : nothing}</p>
      ${stateOf(endpoint)}</div>
    <span class="toolbar">${button('Send test', () => testWebhookEndpoint(id))}${button('History', () => viewWebhookDeliveries(id))}
      ${button('Delete', () => deleteWebhookEndpoint(id))}</span>
    <div class="webhook-history" hidden></div></div>`;
}

/**
 * Being switched off goes before the count of failures, so a card shows one message at most. An
 * active endpoint with 0 failures shows none; from 1 on it carries the warning.
 */
function stateOf({ is_active, disabled_reason, consecutive_failures: failures }: ListedEndpoint) {
  if (!is_active)
    return html`<p class="message message-error"><strong>Disabled.</strong> ${disabled_reason ?? 'Turned off.'}</p>`;
  if (failures === 0) return nothing;
  return html`<p class="message message-warning">${icon('warning')} ${countOf(failures, 'consecutive failure')}. After 10 it is switched off automatically.</p>`;
}

export function openAddWebhookModal(): Promise<boolean> {
  return openModal('webhookModal');
}

async function openForm(): Promise<void> {
  for (const id of ['webhookUrl', 'webhookDescription']) field(id).value = '';
  // Runs before the events are asked for, so that a secret from an earlier opening is gone at once
  // and does not stay while the request is under way.
  showCreationForm(modal);
  const area = document.getElementById('webhookEvents')!;
  draw(area, html`<span class="text-muted">Loading events…</span>`);
  // A failure becomes null instead of an error, so the form stays usable without the list. There
  // are then no checkboxes, and `submitWebhookEndpoint` subscribes to all events.
  const answer = await request<{ events: string[] }>('GET', '/api/integrations/webhook-events').catch(() => null);
  draw(
    area,
    answer
      ? html`<label class="checkbox"><input type="checkbox" id="webhookAllEvents" checked
            @change=${({ target }: Event) => toggleAllWebhookEvents((target as HTMLInputElement).checked)}> All events (including ones we add later)</label>
          <div class="webhook-types" id="webhookEventList" inert>${answer.events.map(
            (type) =>
              html`<label class="checkbox"><input type="checkbox" data-event value=${type}> <code>${type}</code></label>`,
          )}</div>`
      : html`<span class="text-muted">Could not load the event list.</span>`,
  );
}

export function toggleAllWebhookEvents(isTicked: boolean): void {
  const list = document.getElementById('webhookEventList');
  // Inert boxes can be neither clicked nor focused but keep their ticks, so someone who switches
  // "All events" on and off again finds the earlier choice. The list is drawn inert to begin with,
  // in step with the box that starts out ticked. Without a list there is nothing to switch.
  if (list) list.inert = isTicked;
}

export async function submitWebhookEndpoint(): Promise<boolean> {
  const url = field('webhookUrl').value.trim();
  if (!url) return complainAbout(field('webhookUrl'), 'Enter the URL we should post to.');
  if (!/^https:\/\//i.test(url))
    return complainAbout(
      field('webhookUrl'),
      'The URL must start with https:// so the payload is encrypted in transit.',
    );
  const all = document.getElementById('webhookAllEvents') as HTMLInputElement | null;
  const ticked = [...modal.querySelectorAll<HTMLInputElement>('[data-event]:checked')].map(({ value }) => value);
  // Ticks below an "All events" box that is on do not count: with it on and two types ticked, "*"
  // is sent; with it off, the two are joined by a comma. If the box is not there, because the
  // events are loading or could not be loaded, the answer is also "*".
  const isAll = !all || all.checked;
  if (!isAll && ticked.length === 0) return complainAbout(all, 'Pick at least one event, or choose "All events".');
  const body = {
    url,
    description: field('webhookDescription').value.trim(),
    subscribed_events: isAll ? '*' : ticked.join(','),
  };
  // `tellLostSecret` always throws, so the lines below run only with a secret in hand. When no
  // answer came, it first loads the list again, where the endpoint may have appeared, and then
  // throws the advice given here; other errors are passed on unchanged.
  const { signing_secret: secret } = await request<{ signing_secret: string }>('POST', path, body).catch((error) =>
    tellLostSecret(
      error,
      loadWebhookEndpoints,
      'If the list has this endpoint now, nobody has seen its signing secret: delete it and add it again.',
    ),
  );
  showNotice('Webhook endpoint added', 'success');
  // Not awaited, so that the secret appears without waiting for the list to load.
  void loadWebhookEndpoints();
  const advice = 'Copy it now: it is not shown again. With it the receiver checks that a delivery comes from here.';
  return showSecret(modal, 'Signing secret', secret, advice, 'Signing secret copied');
}

/**
 * `delivery` may be missing altogether, as in the answer that `testWebhookEndpoint` makes up for a
 * refused request, and its status may be null.
 */
interface TestAnswer {
  success: boolean;
  delivery?: { response_status: number | null; response_body: string | null };
}

export async function testWebhookEndpoint(id: number): Promise<void> {
  showNotice('Sending a test delivery…', 'info');
  // A `RequestError` is turned into a failed test, so it ends in the same notice as an endpoint
  // that replied badly. Anything else is thrown on, and the list is then not loaded again.
  const { success, delivery } = await request<TestAnswer>('POST', `${path}/${id}/test`).catch((error): TestAnswer => {
    if (error instanceof RequestError) return { success: false };
    throw error;
  });
  if (success) showNotice(`Test delivered — your endpoint replied ${delivery!.response_status}.`, 'success');
  else {
    // The most telling detail is taken: status 500 gives "500"; a null status with the body "timed
    // out" gives that text; a null status with an empty body, or no delivery at all, gives "no
    // response".
    const detail = delivery?.response_status ?? (delivery?.response_body || 'no response');
    showNotice(`Test failed: ${detail}. It will be retried automatically.`, 'error');
  }
  // Runs after a failed test as well, since either outcome may alter the last delivery or the
  // count of failures on the card.
  await loadWebhookEndpoints();
}

/** Opens the history below the endpoint, and closes it again. */
export async function viewWebhookDeliveries(id: number): Promise<void> {
  const area = place?.querySelector<HTMLElement>(`[data-endpoint="${id}"] .webhook-history`);
  if (!area) return;
  // The `hidden` attribute is the only record of whether a history is open. Closing returns before
  // any request, and opening again asks anew instead of showing the earlier table.
  area.hidden = !area.hidden;
  if (area.hidden) return;
  draw(area, html`<p class="text-muted">Loading…</p>`);
  try {
    // `latest` is given the area along with the request. Where it hands back nothing, the area is
    // left as it is.
    const answer = await latest(area, request<{ deliveries: ListedDelivery[] }>('GET', `${path}/${id}/deliveries`));
    if (answer) draw(area, historyTable(answer.deliveries));
  } catch {
    // The failure is told inside the history and goes no further, so the rest of the panel is
    // untouched.
    draw(area, html`<p class="text-muted">Could not load delivery history.</p>`);
  }
}

/**
 * A null count of attempts reads 0, while a missing response status reads "—", so that it is not
 * taken for a number the endpoint sent.
 */
function historyTable(deliveries: readonly ListedDelivery[]): TemplateResult {
  if (deliveries.length === 0)
    return html`<p class="text-muted">Nothing delivered yet. Use "Send test" to check the endpoint is reachable.</p>`;
  return html`<div class="table-wrap"><table class="table"><thead><tr><th>Event</th><th class="col-status">Status</th>
    <th class="col-quantity roomy">Attempts</th><th class="col-quantity">Response</th><th>When</th></tr></thead><tbody>${deliveries.map(
      ({ event_type, status, attempts, response_status, created_at }) =>
        html`<tr><td><code>${event_type}</code></td><td>${deliveryBadge(status)}</td><td class="col-quantity roomy">${attempts ?? 0}</td>
          <td class="col-quantity">${response_status ?? '—'}</td><td>${formatMoment(created_at)}</td></tr>`,
    )}</tbody></table></div>`;
}

export async function deleteWebhookEndpoint(id: number): Promise<void> {
  const isDone = await askAndSend({
    title: 'Delete webhook endpoint',
    message:
      'Delete this webhook endpoint?\n\nWe will stop sending events to it. Any deliveries still queued for it are dropped.',
    confirmText: 'Delete',
    danger: true,
    method: 'DELETE',
    path: `${path}/${id}`,
    done: 'Webhook endpoint deleted',
  });
  // The card goes away by loading the list again, and only after a true answer; otherwise it
  // stays.
  if (isDone) await loadWebhookEndpoints();
}
