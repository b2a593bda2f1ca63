// Documents that go straight to a printer of their own, in the desktop program: a printer whose usual paper lies in the wanted
// tray. Everywhere else, and when the printer fails, documents are printed by the usual dialog.
import type { PrintAnswer, Printer, PrintJob } from '../../../../desktop/bridge.ts';
import { askDesktop, callDesktop, hasDesktopOperation } from '../../../frame/browser/desktop-bridge.ts';
import { draw, html } from '../../../frame/browser/draw.ts';
import { field, lockWhile } from '../../../frame/browser/form.ts';
import { capitalize } from '../../../frame/browser/format.ts';
import { showNotice } from '../../../frame/browser/notice.ts';
import { request } from '../../../frame/browser/request.ts';
import { onCompanyChanged } from '../../../frame/browser/state.ts';
import { markup } from '../../../frame/common/markup.ts';
import {
  type PrintAction,
  type PrintRoute,
  type PrintRoutes,
  ROUTABLE_PRINT_ACTIONS,
} from '../../common/print-routes.ts';

const path = '/api/print-routing-settings';

/** Of the open company, read when they are first needed. */
let currentRoutes: Promise<PrintRoutes> | null = null;

// The routes belong to one company. Dropping the promise makes the next document ask for those of
// the company that is open then.
onCompanyChanged(() => {
  currentRoutes = null;
});

/**
 * Asked at each use and not stored when the module loads.
 */
const isDesktop = () => hasDesktopOperation('getPrinters');

/** True when the document is dealt with: it was printed, or the user has cancelled the dialog. The page has no script. */
export async function printViaRoute(action: PrintAction, page: string): Promise<boolean> {
  // In a browser this is false before any request is made. In the desktop program it is undefined
  // when the action has no printer. Both end below without a notice, and the caller prints in its
  // usual way.
  const route = isDesktop() && (await readRoutes())[action];
  if (!route) return false;
  try {
    const answer = await print(route, page);
    // A cancelled dialog counts as dealt with. With false the caller would open a second dialog
    // for a document that the user has just decided not to print.
    if (answer.success || answer.cancelled) return true;
    showNotice(`Could not print to "${route.printer}" — opening the normal print dialog instead.`, 'error');
  } catch (error) {
    const reason = (error as Error).message;
    showNotice(`Routed printing failed — using the normal print dialog. (${reason})`, 'error');
  }
  // Reached after either notice. For checks, openCheckPaper then opens a window for the same page.
  return false;
}

/**
 * Draws the controls first and fills them afterwards, since loadPrintRoutingSettings finds them by
 * their ids. Both the note for browsers and the desktop part are drawn, and loading hides one of
 * them.
 */
export async function showPrintRouting(container: HTMLElement): Promise<void> {
  draw(container, [
    html`<p id="printRoutingBrowserNote" class="setting">The desktop program can send invoices and checks straight to
      printers of their own, each with the right paper. In a browser you choose the printer in its print dialog.</p>`,
    html`<div id="printRoutingDesktop">${ROUTABLE_PRINT_ACTIONS.map((action) => {
      const [id, name] = [selectId(action), `${capitalize(action)}s`];
      return html`<div class="setting"><span><strong>${name}</strong></span><span class="toolbar">
        <select class="form-select" id=${id} aria-label="Printer for ${name.toLowerCase()}"></select>
        <label class="checkbox"><input type="checkbox" id="${id}Silent"> Without a dialog</label>
        <button type="button" class="btn btn-small" @click=${() => testPrintRoute(action)}>Test</button></span></div>`;
    })}
    <div class="save-bar writes"><button type="button" class="btn" @click=${savePrintRoutingSettings}>Save printers</button></div></div>`,
  ]);
  await lockWhile(container, loadPrintRoutingSettings());
}

/**
 * Shows the note in a browser and the controls in the desktop program. In a browser it stops
 * there, so neither routes nor printers are asked for.
 */
export async function loadPrintRoutingSettings(): Promise<void> {
  document.getElementById('printRoutingBrowserNote')!.classList.toggle('hidden', isDesktop());
  document.getElementById('printRoutingDesktop')!.classList.toggle('hidden', !isDesktop());
  if (!isDesktop()) return;
  // Another computer may have changed them.
  const [routes, found] = await Promise.all([
    readRoutes({ anew: true }),
    callDesktop<{ printers?: Printer[] }>('getPrinters'),
  ]);
  // Each action is filled, also one without a route. If no printers came back, the list is empty
  // and a saved printer is shown as not detected.
  for (const action of ROUTABLE_PRINT_ACTIONS) fillPrinters(action, found?.printers ?? [], routes[action]);
}

export async function savePrintRoutingSettings(): Promise<void> {
  if (!isDesktop()) return;
  // Takes what the controls show now, not what was read before.
  const chosen = ROUTABLE_PRINT_ACTIONS.map((action) => [action, liveRoute(action)] as const);
  // An empty printer stands for the normal dialog, and such an action is left out. With a printer
  // for one action and the normal dialog for the other, the request holds a route for the first
  // alone.
  const routes = Object.fromEntries(chosen.filter(([, route]) => route.printer !== ''));
  try {
    const saved = await request<{ routes: PrintRoutes }>('PUT', path, { routes });
    // Keeps the routes that the server answered, wrapped in a promise because readRoutes awaits
    // one. The next document uses them without another request. After a failure the former routes
    // stay.
    currentRoutes = Promise.resolve(saved.routes);
    showNotice('Printer routing saved', 'success');
  } catch (error) {
    showNotice(`Could not save printer routing: ${(error as Error).message}`, 'error');
  }
}

/** Takes the printer as it is chosen, saved or not. */
export async function testPrintRoute(action: PrintAction): Promise<void> {
  if (!isDesktop()) return;
  const route = liveRoute(action);
  if (!route.printer) {
    showNotice(`Pick a printer for ${action} first`, 'info');
    return;
  }
  // Turns a rejected call into the same shape as a refused print, so that one place words both. A
  // cancelled dialog gets no notice, as the user knows of it.
  const answer = await print(route, testPage(action, route.printer)).catch(
    (error: Error): PrintAnswer => ({ success: false, error: error.message }),
  );
  if (answer.success) showNotice(`Test page sent to ${route.printer}`, 'success');
  else if (!answer.cancelled) showNotice(`Test print failed: ${answer.error || 'unknown error'}`, 'error');
}

/** Without an answer those that were read before stay, if any, and the next document asks again. */
async function readRoutes({ anew = false } = {}): Promise<PrintRoutes> {
  // Kept just for a forced reading, so that a failure can fall back on it. Without anew, routes
  // that are already there are used instead of being asked for again.
  const former = anew ? currentRoutes : null;
  currentRoutes =
    (!anew && currentRoutes) || request<{ routes: PrintRoutes }>('GET', path).then(({ routes }) => routes);
  // A change of company or a newer reading may replace currentRoutes during the await. This local
  // reference lets the catch tell whether the failed request is still the current one; otherwise
  // it would overwrite newer routes with older ones.
  const asked = currentRoutes;
  try {
    return await asked;
  } catch (error) {
    console.warn('The printers of documents could not be read:', error);
    // Another company may be open by now.
    if (currentRoutes === asked) currentRoutes = former;
    // Without former routes the result is an empty object. No action then has a printer, and
    // documents go to the normal dialog.
    return former ?? {};
  }
}

/**
 * Serves documents and test pages alike, so a test takes the same way to the printer as a real
 * document.
 */
function print({ printer, silent }: PrintRoute, page: string): Promise<PrintAnswer> {
  const job: PrintJob = { html: page, deviceName: printer, silent };
  return askDesktop<PrintAnswer>('silentPrint', job);
}

function fillPrinters(action: PrintAction, printers: readonly Printer[], route: PrintRoute | undefined): void {
  const select = document.getElementById(selectId(action)) as HTMLSelectElement;
  // A printer that is switched off keeps its documents.
  const isMissing = route && !printers.some(({ name }) => name === route.printer);
  // The options have to be there before the value is set, because a select can't take a value that
  // has no option. For the same reason a saved printer that wasn't found gets an option: the
  // select would otherwise end up without it, and the next saving would drop its route.
  draw(select, [
    html`<option value="">Use the normal print dialog (no routing)</option>`,
    printers.map(
      ({ name, displayName, isDefault }) =>
        html`<option value=${name}>${displayName}${isDefault ? '  (Windows default)' : ''}</option>`,
    ),
    isMissing ? html`<option value=${route.printer}>${route.printer}  (not detected)</option>` : '',
  ]);
  select.value = route?.printer ?? '';
  // Ticked unless the route says false, so an action without a route starts without a dialog.
  field(`${select.id}Silent`).checked = route?.silent !== false;
}

/**
 * Reads the controls as they stand, for saving and for testing. It relies on the ids that
 * showPrintRouting gives them, the checkbox having that of its select with Silent added.
 */
function liveRoute(action: PrintAction): PrintRoute {
  const id = selectId(action);
  return { printer: field(id).value.trim(), silent: field(`${id}Silent`).checked };
}

/**
 * For 'check' this gives printRouteCheck. Drawing, filling and reading the controls all go through
 * it, so they keep finding the same elements.
 */
const selectId = (action: PrintAction) => `printRoute${capitalize(action)}`;

/**
 * Names the action and the printer on the paper itself, so that sheets from several tests can be
 * told apart. A print job takes plain text, hence the text of the markup at the end.
 */
function testPage(action: PrintAction, printer: string): string {
  return markup`<!doctype html><html lang="en"><head><meta charset="utf-8"><title>Tray test</title></head>
<body style="font: 12pt/1.5 Helvetica, Arial, sans-serif"><div style="border: 1pt solid #000; padding: 0.4in">
<h1 style="font-size: 16pt">Corvanta Pro — Tray Routing Test</h1>
<p>Document type: <b>${capitalize(action)}</b><br>Printer: <b>${printer}</b></p>
<p>If this page came out of the tray you expected, routing is set up correctly.</p>
<p>If not, adjust the printer's default paper source in Windows Printing Preferences.</p>
<p style="font-size: 9pt">Printed ${new Date().toLocaleString()}</p></div></body></html>`.text;
}
