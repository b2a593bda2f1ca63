// The block of the settings in which a company connects shops and other services, and looks after them.
import { ago } from '../../banking/common/feed-rows.ts';
import { askAndSend } from '../../frame/browser/asked-changes.ts';
import { confirmDialog } from '../../frame/browser/dialogs.ts';
import { addStyles, draw, html, nothing, type TemplateResult } from '../../frame/browser/draw.ts';
import { type IconName, icon } from '../../frame/browser/icons.ts';
import { latest } from '../../frame/browser/latest.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { type MenuItem, openRowMenu } from '../../frame/browser/records/row-menu.ts';
import { once } from '../../frame/browser/records/table-rows.ts';
import { RequestError, request } from '../../frame/browser/request.ts';
import { isManager } from '../../frame/browser/state.ts';
import { countOf } from '../../frame/common/words.ts';
import {
  type CatalogEntry,
  type ListedConnection,
  MARKETPLACE_INSTALL,
  type SkippedItem,
  type SyncCounts,
} from '../common/integrations.ts';
import { integrationsChanged, onIntegrationsChanged } from './changes.ts';
import { integrationsEmptyState } from './empty-state.ts';
import styles from './integrations.css' with { type: 'text' };

addStyles(styles);

/**
 * Element that the list is drawn into, null until the settings have been shown once. It stays set
 * after the page is left, which is why loading also asks whether it is still connected.
 */
let place: HTMLElement | null = null;
/**
 * The list as last loaded. Drawing reads it from here and needs no request; a failed load leaves
 * it unchanged.
 */
let catalog: CatalogEntry[] = [];
/** What was asked of each connected service. One that didn't answer is missing, which means neither zero nor unmapped. */
const skippedCounts = new Map<string, number>();
/**
 * Has three states: true, false and missing. Only false brings the warning and the button to
 * choose accounts, so a service that didn't answer is treated as mapped.
 */
const mapped = new Map<string, boolean>();
const contactCounts = new Map<string, number>();
/** Pages on which connections wait to be allowed, for a browser that has kept the window from opening. */
const approvalPages = new Map<string, string>();

/**
 * The place is set first, since loading returns at once without one that is connected.
 */
export async function showIntegrations(container: HTMLElement): Promise<void> {
  place = container;
  await loadIntegrationCatalog();
}

// Registered once when the module loads, so it can also run while the settings are closed; the
// check at the start of loading then ends it without a request.
onIntegrationsChanged(() => loadIntegrationCatalog());

/**
 * Loads in two rounds, first the catalog and then the details of each provider with an active
 * connection, and draws once after both. The rows therefore don't appear first without their
 * counts and then jump.
 */
export async function loadIntegrationCatalog(): Promise<void> {
  if (!place?.isConnected) return;
  try {
    // The promise handed over covers both rounds, and the function itself serves as the key that
    // ties its calls together. An empty answer ends this call before the list is touched.
    const answer = await latest(
      loadIntegrationCatalog,
      request<{ integrations: CatalogEntry[] }>('GET', '/api/integrations/catalog').then(async ({ integrations }) => {
        // Providers without an active connection are not asked. Because askAbout settles failed
        // requests itself, one service that gives no answer doesn't keep the others from being
        // drawn.
        await Promise.all(integrations.filter(activeConnection).map(askAbout));
        return integrations;
      }),
    );
    if (!answer) return;
    catalog = answer;
    renderIntegrationCatalog();
  } catch (error) {
    // Only a failed request becomes a message in the page. Other errors are passed on, so a
    // mistake in the code isn't shown as a loading problem.
    if (!(error instanceof RequestError)) throw error;
    draw(place, integrationsEmptyState('warning', 'Could not load integrations', 'Refresh the page to try again.'));
  }
}

/**
 * Gives the first active connection or undefined, so it serves both as a lookup and as the test in
 * a filter.
 */
const activeConnection = (provider: CatalogEntry): ListedConnection | undefined =>
  provider.connections.find((connection) => connection.status === 'active');

/** A count that can't be had leaves the others, and the list, as they are. */
async function askAbout({ slug }: CatalogEntry): Promise<void> {
  const path = `/api/integrations/${slug}`;
  // The three requests run side by side and are judged one by one below, in the same order as they
  // are listed here.
  const [issues, mapping, contacts] = await Promise.allSettled([
    request<{ count: number; issues: SkippedItem[] }>('GET', `${path}/issues`),
    request<{ mapping: object | null }>('GET', `${path}/mapping`),
    request<{ count: number }>('GET', `${path}/client-matches`),
  ]);
  // A failed request removes the earlier count, so an old number is not shown as if it were
  // current.
  if (issues.status === 'fulfilled') skippedCounts.set(slug, issues.value.count);
  else skippedCounts.delete(slug);
  // A null mapping in a good answer is stored as false, which differs from having no answer at
  // all.
  if (mapping.status === 'fulfilled') mapped.set(slug, mapping.value.mapping !== null);
  else mapped.delete(slug);
  if (contacts.status === 'fulfilled') contactCounts.set(slug, contacts.value.count);
  else contactCounts.delete(slug);
}

/**
 * Draws from the module's state alone. An empty catalog is told as a fault of the setup, since
 * even services not yet connected are listed in it.
 */
export function renderIntegrationCatalog(): void {
  if (!place) return;
  if (catalog.length === 0) {
    const text = 'This looks like a setup problem — please contact support.';
    draw(place, integrationsEmptyState('link', 'No integrations found', text));
    return;
  }
  // This is the status of the provider, not that of a connection. A provider with a status other
  // than the two asked for here gets no row.
  const of = (status: string) => catalog.filter((provider) => provider.status === status);
  const coming = of('coming_soon');
  draw(
    place,
    html`<h4 class="integration-group">Working today</h4>${of('available').map(providerRow)}
      ${
        coming.length > 0
          ? html`<h4 class="integration-group">Coming soon <span>— not available yet</span></h4>${coming.map(providerRow)}`
          : nothing
      }`,
  );
}

/**
 * An empty setup hint falls back to the short description, while the icon falls back only when it
 * is null or undefined.
 */
function providerRow(provider: CatalogEntry): TemplateResult {
  const { name, short_description, setup_hint, connections } = provider;
  return html`<div class="setting integration">
    ${icon((provider.icon ?? 'link') as IconName)}
    <div class="integration-text"><strong>${name}</strong><p>${setup_hint || short_description}</p>
      ${latestOf(connections).map((connection) => connectionLine(provider, connection))}</div>
    <span class="toolbar writes">${actionsOf(provider)}</span></div>`;
}

/** What was disconnected is only told while nothing else is connected. */
function latestOf(connections: readonly ListedConnection[]): readonly ListedConnection[] {
  // Everything but disconnected counts as living, including pending and failed connections. With A
  // disconnected and B active only B is told; with both disconnected only the last in the list, B;
  // with no connections the result is empty.
  const living = connections.filter((connection) => connection.status !== 'disconnected');
  return living.length > 0 ? living : connections.slice(-1);
}

/**
 * Tells one connection by its status: pending first, then whatever isn't active, and the counts
 * only for an active one.
 */
function connectionLine({ slug, name }: CatalogEntry, connection: ListedConnection): TemplateResult {
  const { status, display_name: account, last_synced_at, last_error } = connection;
  if (status === 'pending') {
    // The address is known only if the connection was begun since this page was loaded. After a
    // reload the line appears without its link.
    const page = approvalPages.get(slug);
    return html`<p class="status status-soon">Waiting for your approval at ${name}${
      page ? html` · <a href=${page} target="_blank" rel="noopener noreferrer">open that page</a>` : nothing
    }</p>`;
  }
  // Reached by each status other than pending and active. The error is shown if there is one;
  // otherwise the line says that the account, or the service if it has no name, is disconnected.
  if (status !== 'active')
    return html`<p class="status ${last_error ? 'status-soon' : 'status-void'}">${last_error ?? `${account ?? name} is disconnected`}</p>`;
  // A missing count is read as 0 and hides its line. Counts are kept by service and not by
  // connection, so two active accounts of one service show the same numbers.
  const skipped = skippedCounts.get(slug) ?? 0;
  const contacts = contactCounts.get(slug) ?? 0;
  return html`<p class="status status-paid">${account ?? 'Connected'} · ${last_synced_at ? `synced ${ago(last_synced_at)}` : 'not synced yet'}</p>
    ${
      mapped.get(slug) === false
        ? html`<p class="status status-soon">Nothing is recorded until you choose accounts for it</p>`
        : nothing
    }
    ${
      contacts > 0
        ? html`<p class="status status-soon"><button type="button" class="btn-link"
            @click=${() => openContacts(slug, name)}>${countOf(contacts, 'contact')} to confirm</button></p>`
        : nothing
    }
    ${
      skipped > 0
        ? html`<p class="status status-overdue"><button type="button" class="btn-link"
            @click=${() => openSkipped(slug, name)}>${countOf(skipped, 'skipped item')}</button></p>`
        : nothing
    }`;
}

/**
 * These three load their module on the first click, which keeps the dialogs out of the first load
 * of the list.
 */
const openSkipped = async (slug: string, name: string) =>
  (await import('./skipped-items.ts')).viewIntegrationIssues(slug, name);
const openContacts = async (slug: string, name: string) =>
  (await import('./waiting-contacts.ts')).viewClientMatches(slug, name);
const openMapping = async (slug: string, name: string) =>
  (await import('./account-mapping.ts')).openIntegrationMapping(slug, name);

/**
 * Chooses one main button, and the order of the cases decides which. A connection that waits comes
 * first, then an active one, then the offer to connect.
 */
function actionsOf(provider: CatalogEntry): TemplateResult | typeof nothing {
  const { slug, name, connectable, connections } = provider;
  const connect = () => connectIntegration(slug, name);
  // One pending connection is enough, even beside an active one: while a second account waits for
  // approval, the row offers to finish it, and syncing comes back afterwards.
  if (connections.some((connection) => connection.status === 'pending'))
    return html`<button type="button" class="btn" aria-label="Finish connecting ${name}"
      @click=${once(finishIntegrationConnections)}>Finish connecting</button>${menuOf(provider)}`;
  if (activeConnection(provider)) {
    // Compared with false so that an unanswered question leaves the sync button in place.
    const isMapped = mapped.get(slug) !== false;
    return html`${
      isMapped
        ? html`<button type="button" class="btn" aria-label="Sync ${name} now"
            @click=${once(() => syncIntegrationNow(name))}>${icon('repeat')}Sync now</button>`
        : html`<button type="button" class="btn" aria-label="Choose accounts for ${name}"
            @click=${() => openMapping(slug, name)}>Choose accounts</button>`
    }${menuOf(provider)}`;
  }
  // From here on nothing is pending or active. Whoever can't connect still gets the menu if there
  // were connections, because their activity can be read there.
  if (!connectable || !isManager()) return connections.length > 0 ? menuOf(provider) : nothing;
  const isAgain = connections.length > 0;
  return html`<button type="button" class="btn" aria-label="${isAgain ? 'Reconnect' : 'Connect'} ${name}"
    @click=${once(connect)}>${isAgain ? 'Reconnect' : 'Connect'}</button>${isAgain ? menuOf(provider) : nothing}`;
}

/**
 * The items are put together at the click and not when the row is drawn, so they follow the role
 * and the connections that hold then.
 */
function menuOf(provider: CatalogEntry): TemplateResult {
  const open = ({ currentTarget }: Event) => openRowMenu(currentTarget as HTMLElement, menuItems(provider));
  return html`<button type="button" class="btn btn-quiet" title="More" aria-label="More for ${provider.name}"
    aria-haspopup="menu" @click=${open}>${icon('more')}</button>`;
}

/** Their clients become customers here. */
const withContacts = ['jobber', 'clio'];

/**
 * Builds the menu in two parts: entries for the service, which need an active connection, and
 * entries for each connection that the row tells about.
 */
function menuItems({ slug, name, connectable, connections }: CatalogEntry): MenuItem[] {
  const items: MenuItem[] = [];
  const living = connections.filter((connection) => connection.status !== 'disconnected');
  if (living.some((connection) => connection.status === 'active'))
    items.push(
      { text: 'Accounts', icon: 'accounts', run: () => openMapping(slug, name) },
      { text: 'Skipped items', icon: 'warning', run: () => openSkipped(slug, name) },
      ...(withContacts.includes(slug)
        ? [{ text: 'Contacts', icon: 'people' as const, run: () => openContacts(slug, name) }]
        : []),
    );
  // Names are added only if there are several connections, and disconnected ones count. Two
  // accounts give entries such as Activity of Pier 4, a single one just Activity.
  const isNamed = connections.length > 1;
  for (const { id, display_name, status } of latestOf(connections)) {
    const which = isNamed && display_name ? ` of ${display_name}` : '';
    // A pending connection has no activity to show but can be disconnected; for a disconnected one
    // it is the other way round.
    if (status !== 'pending')
      items.push({
        text: `Activity${which}`,
        icon: 'clock',
        run: async () => (await import('./sync-activity.ts')).viewIntegrationSyncLog(id),
      });
    if (status !== 'disconnected' && isManager())
      items.push({
        text: isNamed && display_name ? `Disconnect ${display_name}` : 'Disconnect',
        icon: 'close',
        // Takes the id of the connection, since a slug would not tell two accounts of one service
        // apart.
        run: () => disconnectIntegration(id, name),
      });
  }
  // Without a living connection the row already has its own button to connect again, so this entry
  // would repeat it.
  if (living.length > 0 && connectable && isManager())
    items.push({ text: 'Connect another account', icon: 'add', run: () => connectIntegration(slug, name) });
  return items;
}

/** Begins a connection: at the provider's own page, or with a code of its marketplace. */
export async function connectIntegration(slug: string, name: string): Promise<void> {
  // Asked before anything is begun, so a refusal leaves no pending connection behind.
  if (!(await resolveIntegrationConflicts(slug, name))) return;
  // Services listed in this table are connected with a code, and the rest of this function, with
  // its approval page, is not for them.
  const marketplace = MARKETPLACE_INSTALL[slug];
  if (marketplace) {
    await (await import('./claim-code.ts')).connectWithCode(slug, name, marketplace);
    return;
  }
  showNotice(`Starting the ${name} connection…`, 'info');
  const { authorize_url: page } = await request<{ authorize_url?: string }>(
    'POST',
    `/api/integrations/connect/${slug}`,
    {},
  );
  if (!page) throw new Error(`Could not start the ${name} connection`);
  // Kept before the window is opened. With noopener the call returns null whether or not the
  // browser blocked it, so the code can't tell, and the row shows the link in both cases.
  approvalPages.set(slug, page);
  window.open(page, '_blank', 'noopener,noreferrer');
  showNotice('Approve the connection in the window that opened, then come back and click "Finish connecting".', 'info');
  // Comes last so that the redrawn row finds the address of the approval page already stored.
  await integrationsChanged();
}

interface Conflict {
  kind: string;
  headline: string;
  detail: string;
}

/** Another module may have to stand back for what this one brings. Without its consent nothing is connected. */
async function resolveIntegrationConflicts(slug: string, name: string): Promise<boolean> {
  const answer = await request<{ conflicts?: Conflict[] }>('GET', `/api/integrations/${slug}/conflicts`).catch(
    () => null,
  );
  // Just one kind of conflict needs an answer here; if no entry of that kind is found, connecting
  // goes on without a question.
  const conflict = answer?.conflicts?.find(({ kind }) => kind === 'dovari');
  if (!conflict) return true;
  const message = `${conflict.headline}\n\n${conflict.detail}\n\nOK — put Dovari in read-only mode and connect ${name}.\nCancel — don't connect ${name} yet.`;
  if (!(await confirmDialog({ title: `Connect ${name}`, message }))) {
    showNotice(`${name} was not connected. Dovari is unchanged.`, 'info');
    return false;
  }
  // Awaited before the consent is reported. If this request fails, the error also ends
  // connectIntegration, and the connection isn't begun beside a module that can still write.
  await request('POST', '/api/dovari/read-only', { read_only: true, provider_slug: slug });
  showNotice(`Dovari is now read-only — your calendar still works, invoicing comes from ${name}.`, 'success');
  return true;
}

interface Refreshed {
  completed: unknown[];
  sync: SyncCounts;
  /** Services that could not be asked for all they have. */
  unfinished: string[];
}

/**
 * Uses the same request as a sync but reads only the completed connections from the answer.
 * Finding none is no error, as an approval may take a moment to arrive.
 */
export async function finishIntegrationConnections(): Promise<void> {
  showNotice('Checking for completed connections…', 'info');
  const { completed } = await request<Refreshed>('POST', '/api/integrations/connections/refresh');
  if (completed.length > 0) showNotice(`${countOf(completed.length, 'connection')} completed.`, 'success');
  else
    showNotice('No completed connections found yet. If you just approved one, give it a moment and try again.', 'info');
  await integrationsChanged();
}

/**
 * The name is used for the wording of the notices alone; the request carries no service.
 */
export async function syncIntegrationNow(name: string): Promise<void> {
  showNotice(`Checking ${name} for new activity…`, 'info');
  const { sync, unfinished } = await request<Refreshed>('POST', '/api/integrations/connections/refresh');
  // Counts of zero are dropped. With 1 posted, 1 skipped and 0 failed the parts read 1 recorded, 1
  // skipped.
  const parts = [
    [sync.posted, 'recorded'],
    [sync.skipped, 'skipped'],
    [sync.failed, 'failed'],
  ].flatMap(([count, word]) => (count ? [`${count} ${word}`] : []));
  const told = [
    parts.length > 0 && `${name}: ${parts.join(', ')}.`,
    unfinished.length > 0 &&
      `Not everything could be fetched from ${unfinished.join(', ')} just now. The rest comes with a later sync.`,
  ].filter(Boolean);
  // If neither counts nor unfinished services are left to tell, the joined text is empty and the
  // message that all is up to date takes its place.
  const text = told.join(' ') || `${name} is up to date — nothing new to record.`;
  // The sum is formed before the comparison, so one failed entry or one unfinished service is
  // enough for an error. Skipped items alone still count as success.
  showNotice(text, sync.failed + unfinished.length > 0 ? 'error' : 'success');
  await integrationsChanged();
}

/**
 * The question, the request and the closing notice are handed over together; the list is loaded
 * again only if the answer says that the connection is gone.
 */
export async function disconnectIntegration(connectionId: number, name: string): Promise<void> {
  const isGone = await askAndSend({
    title: `Disconnect ${name}`,
    message: `Disconnect ${name}?\n\nWe will stop syncing from it. Data already brought into your books stays exactly as it is.`,
    confirmText: 'Disconnect',
    method: 'DELETE',
    path: `/api/integrations/connections/${connectionId}`,
    done: `${name} disconnected`,
  });
  if (isGone) await integrationsChanged();
}
