// The block of the settings that says whether the company has a live connection with its payroll provider.
import { draw, html } from '../../../frame/browser/draw.ts';
import { capitalize } from '../../../frame/browser/format.ts';
import { formatMoment } from '../../../frame/browser/local-dates.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';

/**
 * Draws two alternative blocks into the settings and lets the server's answer decide which of them
 * shows. showPayrollConnection draws both, with the connected one hidden, then calls
 * loadPayrollConnection to fetch the connection, switch the blocks and fill in the facts. They
 * meet only through element ids, so the drawing has to come first. The connect buttons send
 * nothing to the server; they show a notice.
 */
interface Connection {
  connected: boolean;
  provider?: string | null;
  external_company_id?: string | null;
  last_synced_at?: string | null;
}

export async function showPayrollConnection(container: HTMLElement): Promise<void> {
  draw(
    container,
    html`<div class="toolbar" id="payrollDisconnectedSection"><span class="text-muted">Payroll comes in as a file: export the
        register at your provider, and import it here.</span><span class="spacer"></span>
        ${['gusto', 'adp'].map(
          (provider) => html`<button type="button" class="btn writes" @click=${() => connectPayrollProvider(provider)}>
            Connect ${provider === 'adp' ? 'ADP' : capitalize(provider)}</button>`,
        )}</div>
      <dl class="facts hidden" id="payrollConnectedSection">
        <div><dt>Provider</dt><dd id="payrollProviderName"></dd></div>
        <div><dt>Company there</dt><dd id="payrollCompanyId"></dd></div>
        <div><dt>Last sync</dt><dd id="payrollLastSync"></dd></div></dl>`,
  );
  await loadPayrollConnection();
}

/** What can't be read leaves the block as it is. */
export async function loadPayrollConnection(): Promise<void> {
  // The handler logs and returns undefined, so a failed request doesn't reject here but ends at
  // the check below.
  const connection = await request<Connection>('GET', '/api/payroll/connection').catch((error) => {
    console.warn('The payroll connection could not be read:', error);
  });
  if (!connection) return;
  const { connected, provider, external_company_id: companyId, last_synced_at: syncedAt } = connection;
  // With a second argument toggle sets the class instead of flipping it, so loading twice with the
  // same answer changes nothing, and one block shows while the other is hidden.
  document.getElementById('payrollDisconnectedSection')?.classList.toggle('hidden', connected);
  document.getElementById('payrollConnectedSection')?.classList.toggle('hidden', !connected);
  // replaceChildren inserts the string as a text node, so markup in a value from the server would
  // show as plain characters.
  const show = (id: string, text: string) => document.getElementById(id)?.replaceChildren(text);
  show('payrollProviderName', provider ? capitalize(provider) : 'N/A');
  show('payrollCompanyId', companyId ?? 'N/A');
  show('payrollLastSync', syncedAt ? formatMoment(syncedAt) : 'Never');
}

export function connectPayrollProvider(provider: string): void {
  showNotice(`Embedded ${capitalize(provider)} payroll is under construction. Use CSV Import in the meantime!`, 'info');
}
