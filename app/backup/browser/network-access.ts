// Lets other computers of the own network reach the database, and says what they need for it.
import { whileBusy } from '../../frame/browser/busy-button.ts';
import { draw, html, type TemplateResult } from '../../frame/browser/draw.ts';
import { type IconName, icon } from '../../frame/browser/icons.ts';
import { RequestError, request } from '../../frame/browser/request.ts';
import { showMessage } from '../../frame/browser/screens.ts';

/**
 * The keys are those of `configStatus` and of `details` in the server's answers, the values are
 * what people read. `drawInfo` walks through this object, so a component that the answer leaves
 * out still gets its row.
 */
const components = { postgresqlConf: 'postgresql.conf', pgHbaConf: 'pg_hba.conf', firewall: 'Firewall' };
/**
 * Spreading keeps the order, so failed steps are listed as files, firewall, restart. The restart
 * has no configured state, and so it stands here but not among the components.
 */
const steps = { ...components, serviceRestart: 'Service restart' };

type ConfigStatus = Partial<Record<keyof typeof components, { configured: boolean }>>;

/**
 * Nullable fields get a substitute text in `drawInfo`. The status goes by `networkEnabled` first
 * and looks at `configStatus` after that.
 */
interface NetworkInfo {
  localIP: string | null;
  tailscaleIP: string | null;
  port: string | number | null;
  database: string | null;
  username: string | null;
  configStatus?: ConfigStatus;
  networkEnabled: boolean;
}

/**
 * The answer to the POST request. The body of a refused request is read in this shape, too.
 */
interface Enabled {
  success: boolean;
  error?: string;
  /**
   * A step counts as failed when its `success` is exactly false. One that is missing here is not
   * listed.
   */
  details?: Partial<Record<keyof typeof steps, { success: boolean; message?: string }>>;
}

interface Status {
  text: string;
  kind: 'success' | 'warning' | 'info' | 'error';
  /**
   * Without it the button keeps the label it has, as when the information could not be loaded.
   */
  button?: string;
}

/**
 * As a record over all kinds it makes the type check fail when a new kind has no icon.
 */
const icons: Record<Status['kind'], IconName> = {
  success: 'complete',
  warning: 'warning',
  info: 'lock',
  error: 'close',
};

/**
 * The ids are where the functions below draw, so this has to be in the document before
 * `loadNetworkAccessInfo` or `enableNetworkAccess` runs. The button's label is a first one, which
 * `showStatus` replaces.
 */
export function networkTemplate(): TemplateResult {
  return html`<p class="text-muted">The program on other computers of your network can work in the same books.</p>
    <div id="networkStatus" role="status"></div>
    <div id="networkInfo"></div>
    <div class="toolbar"><button type="button" class="btn btn-primary" id="enableNetworkBtn"
      @click=${enableNetworkAccess}>Enable Network Access</button></div>
    <div id="enableNetworkResult"></div>
    <details><summary>Setting it up by hand</summary>
      <ol class="bullets">
        <li>In postgresql.conf, let the database listen: <code>listen_addresses = '*'</code></li>
        <li>In pg_hba.conf, admit this database and this user from the addresses of your network, with <code>scram-sha-256</code>.</li>
        <li>In the firewall of this computer, allow the port above for your own network only.</li>
        <li>Restart the PostgreSQL service.</li>
      </ol></details>`;
}

/**
 * Failures end here as a status, so callers need not catch them. After a failed request the facts
 * drawn earlier stay, because `drawInfo` was not reached.
 */
export async function loadNetworkAccessInfo(): Promise<void> {
  try {
    const info = await request<NetworkInfo>('GET', '/api/admin/network-info');
    drawInfo(info);
    showStatus(statusOf(info));
  } catch (error) {
    // A refused request gets a fixed sentence. Anything else, even an error thrown while drawing,
    // shows its own message.
    const text =
      error instanceof RequestError ? 'Failed to load network information' : `Error: ${(error as Error).message}`;
    showStatus({ text, kind: 'error' });
  }
}

/**
 * The outcome goes to `enableNetworkResult` and the state to `networkStatus`, so loading the
 * information again at the end doesn't wipe out what was just told.
 */
export async function enableNetworkAccess(): Promise<void> {
  showMessage('enableNetworkResult', 'Configuring network access...');
  try {
    // A function and not a promise: the request has not been sent yet when `whileBusy` takes over.
    const enabling = () => request<Enabled>('POST', '/api/admin/enable-network-access');
    tellResult(await whileBusy(enableButton(), 'Enabling...', enabling));
  } catch (error) {
    // The body is spread last, so its `error` and `details` reach `tellResult`. Without a body
    // just `success: false` is left, which gives the general sentence.
    if (error instanceof RequestError) tellResult({ success: false, ...error.body });
    else tellUnanswered(error as Error);
  }
  // Needed after a failure as well, since some of the steps may have been done. It waits until
  // `whileBusy` has settled, as `showStatus` writes to the same button.
  await loadNetworkAccessInfo();
}

function tellResult({ success, error, details }: Enabled): void {
  if (success) {
    const sentence = html`<strong>Network access enabled!</strong> Other computers can now connect.`;
    showMessage('enableNetworkResult', sentence, 'success');
    return;
  }
  // If `details` holds a successful `pgHbaConf` and a `firewall` that failed with the message "no
  // rights", the list has one line, "Firewall: no rights". Without `details` it is empty, and
  // `sentence` leaves it out.
  const failed = Object.entries(steps).filter(([step]) => details?.[step as keyof typeof steps]?.success === false);
  const list = html`<p><strong>Failed steps:</strong></p>
    <ul class="bullets">${failed.map(
      ([step, name]) => html`<li>${name}: ${details?.[step as keyof typeof steps]?.message ?? 'failed'}</li>`,
    )}</ul>`;
  const sentence = html`<p>${error ?? 'Failed to enable network access'}</p>${failed.length > 0 ? list : ''}`;
  showMessage('enableNetworkResult', sentence, 'error');
}

function tellUnanswered({ message }: Error): void {
  // Ignores case: "EPERM" and "Access is denied" both lead to the advice, while "Failed to fetch"
  // is shown as it is.
  const isForbidden = /eperm|access|denied/i.test(message);
  const advice = 'Run as Administrator for automatic setup, or see manual instructions below.';
  const sentence = html`<strong>Some steps failed.</strong> ${isForbidden ? advice : message}`;
  showMessage('enableNetworkResult', sentence, 'warning');
}

/**
 * The order of the cases matters: an enabled network wins over single components. Not enabled but
 * with a configured firewall gives the warning; not enabled and without `configStatus` gives the
 * plain invitation to enable it.
 */
function statusOf({ networkEnabled, configStatus = {} }: NetworkInfo): Status {
  const isAnyConfigured = Object.values(configStatus).some(({ configured }) => configured);
  if (networkEnabled)
    return {
      text: 'Network access is fully enabled - other computers can connect',
      kind: 'success',
      button: 'Update Configuration',
    };
  if (isAnyConfigured)
    return {
      text: 'Partially configured - complete the steps below',
      kind: 'warning',
      button: 'Retry Enable (as Admin)',
    };
  return {
    text: 'Network access is disabled - click Enable to allow other computers',
    kind: 'info',
    button: 'Enable Network Access',
  };
}

/**
 * The kind becomes part of a class name, so "error" gives `message-error`. The kind "info" is the
 * plain look and gets no class of its own.
 */
function showStatus({ text, kind, button }: Status): void {
  const look = kind === 'info' ? '' : `message-${kind}`;
  draw(
    document.getElementById('networkStatus')!,
    html`<div class="message ${look}">${icon(icons[kind])} ${text}</div>`,
  );
  if (button) enableButton().textContent = button;
}

/** The password never comes here: administrators know it from their own records. */
function drawInfo({ localIP, tailscaleIP, port, database, username, configStatus }: NetworkInfo): void {
  // The keys are the titles, and the rows follow their order. Only null or undefined is replaced,
  // so an empty string would be shown empty. The password is a fixed row of dots, whatever its
  // length.
  const facts = {
    'Address in this network': localIP ?? 'Not detected',
    'Address in the private network': tailscaleIP ?? 'Not available',
    Port: port ?? '5432',
    Database: database ?? 'corvanta_pro_db',
    User: username ?? 'corvanta_pro_user',
    Password: '••••••••••••',
  };
  // Comparing with true turns a missing `configStatus` or a missing component into "Not
  // configured".
  const isConfigured = (component: string) => configStatus?.[component as keyof typeof components]?.configured === true;
  draw(
    document.getElementById('networkInfo')!,
    html`<dl class="facts network-facts">
      ${Object.entries(facts).map(([title, value]) => html`<div><dt>${title}</dt><dd class="selectable">${value}</dd></div>`)}
      ${Object.entries(components).map(
        ([component, title]) => html`<div><dt>${title}</dt>
          <dd><span class="status ${isConfigured(component) ? 'status-paid' : ''}">${isConfigured(component) ? 'Configured' : 'Not configured'}</span></dd></div>`,
      )}</dl>`,
  );
}

/**
 * Looked up at each use. The cast hides a null, so the template has to be in the document by then.
 */
function enableButton(): HTMLButtonElement {
  return document.getElementById('enableNetworkBtn') as HTMLButtonElement;
}
