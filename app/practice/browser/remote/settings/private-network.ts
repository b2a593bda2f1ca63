// Whether this computer is in a private network, over which an accountant reaches it without the relay.
import { whileBusy } from '../../../../frame/browser/busy-button.ts';
import { draw, html } from '../../../../frame/browser/draw.ts';
import { field } from '../../../../frame/browser/form.ts';
import { labelled } from '../../../../frame/browser/form-fields.ts';
import { showFailure, showNotice } from '../../../../frame/browser/notice.ts';
import { RequestError, request } from '../../../../frame/browser/request.ts';
import { state } from '../../../../frame/browser/state.ts';
import { withButton } from './rows.ts';

/**
 * Asks the server whether Tailscale runs on this computer, shows the answer, and lets the primary
 * admin invite an accountant by e-mail. showPrivateNetwork draws the whole block once with its
 * optional parts hidden; checkTailscaleStatus then reveals what fits the answer by toggling the
 * hidden class. The helpers find elements by id, so the markup has to be in the page before they
 * run. The answer is also kept in exported variables, from which remote-database.ts takes the
 * address for its link, its file and new profiles.
 */
interface TailscaleStatus {
  installed: boolean;
  connected: boolean;
  ip: string | null;
}

/**
 * Until the first answer this reads as not installed. Each answered check replaces the whole
 * object; a failed request leaves the former one in place.
 */
export let tailscaleStatus: TailscaleStatus = { installed: false, connected: false, ip: null };
/** This computer's address in the private network; null until it is known. */
export let tailscaleIP: string | null = null;

/**
 * The container must already be in the document: the check at the end looks for the light by id
 * and gives up if it finds none.
 */
export async function showPrivateNetwork(container: HTMLElement): Promise<void> {
  container.classList.add('stack');
  draw(
    container,
    html`<div class="toolbar"><span id="tailscaleStatusLight" class="network-light"></span><strong id="tailscaleStatusText">Checking…</strong></div>
      <p id="tailscaleAddress" class="hidden"></p>
      <p id="tailscaleMissing" class="hidden">A private network is the more private way to your accountant: direct, encrypted, and past the maker's services.
        <a href="https://tailscale.com/download" target="_blank" rel="noopener">Download Tailscale</a></p>
      <p id="tailscaleWaiting" class="text-muted hidden">As soon as Tailscale is connected, you can share this computer with your accountant here.</p>
      <form id="tailscaleShareForm" class="stack hidden" novalidate @submit=${runTailscaleShare}>
        ${labelled(
          "Your accountant's Tailscale e-mail",
          withButton(
            html`<input class="form-input" id="tailscaleShareEmail" autocomplete="off">`,
            html`<button type="submit" class="btn" id="tailscaleShareButton">Share this computer</button>`,
          ),
        )}
        <div id="tailscaleShareResult" role="status"></div>
      </form>`,
  );
  await checkTailscaleStatus();
}

export async function checkTailscaleStatus(): Promise<void> {
  // The function is exported and may run while the block is not on the page. No request is sent
  // then, and the exported values stay as they were.
  if (!document.getElementById('tailscaleStatusLight')) return;
  try {
    const { installed, connected, ip_address: ip } = await request('GET', '/api/system/tailscale-status');
    tailscaleStatus = { installed, connected, ip };
    tailscaleIP = ip;
    // Both the connection and an address are needed for success. With installed and connected true
    // but ip null, the second branch is taken and the user is asked to start Tailscale.
    if (connected && ip) showStatus('success', 'Tailscale connected');
    else if (installed) showStatus('warning', 'Tailscale installed but not connected. Please start Tailscale.');
    else showStatus('danger', 'Tailscale not detected');
    show('tailscaleAddress', connected && ip !== null);
    // The text is set even when ip is null; the line above has hidden the paragraph in that case,
    // so "null" is not seen.
    document.getElementById('tailscaleAddress')!.textContent = `Your Tailscale IP: ${ip}`;
    arrange(installed, connected && ip !== null);
  } catch (error) {
    if (error instanceof RequestError) return;
    showStatus('muted', 'Unable to check Tailscale status');
    // With both false, the download hint and the waiting hint show and the form is hidden.
    arrange(false, false);
  }
}

/** Sharing the computer is for whoever administers the installation. */
function arrange(isInstalled: boolean, isConnected: boolean): void {
  show('tailscaleMissing', !isInstalled);
  show('tailscaleWaiting', !isConnected);
  // The comparison with true also hides the form while no user is known, as the optional chain
  // then gives undefined.
  show('tailscaleShareForm', isConnected && state.user?.isPrimaryAdmin === true);
}

function showStatus(kind: string, text: string): void {
  document.getElementById('tailscaleStatusLight')!.dataset.kind = kind;
  document.getElementById('tailscaleStatusText')!.textContent = text;
}

function show(id: string, isShown: boolean): void {
  // The second argument forces the class on or off instead of flipping it, so repeated calls with
  // the same value change nothing.
  document.getElementById(id)!.classList.toggle('hidden', !isShown);
}

export async function runTailscaleShare(event?: Event): Promise<void> {
  // Keeps the browser from submitting the form itself, which would load a new page. The event is
  // optional, so the function can also be called directly.
  event?.preventDefault();
  const email = field('tailscaleShareEmail').value.trim();
  // The form is novalidate, so this is the check made before sending. Spaces alone are trimmed to
  // nothing and ask for an address, "anna" is called invalid, and "anna@office" passes.
  if (!email.includes('@')) {
    const sentence = email
      ? 'Please enter a valid email address'
      : "Please enter your accountant's Tailscale email address";
    showNotice(sentence, 'warning');
    return;
  }
  await whileBusy(document.getElementById('tailscaleShareButton'), '⏳ Sharing...', async () => {
    try {
      const { message } = await request('POST', '/api/system/tailscale-share', { email });
      tellResult('success', 'Shared', message);
      showNotice(`Share invitation sent to ${email}`, 'success');
      // This field is not part of the form above and may be absent, hence the guard. An address
      // that the user has already typed there is kept.
      const invited = field('accountantInviteEmail');
      if (invited && !invited.value) invited.value = email;
    } catch (error) {
      // Only a RequestError is told in the result box as well as in a notice; anything else goes
      // to showFailure and leaves the box alone.
      if (!(error instanceof RequestError)) return void showFailure(error, 'Error: ');
      tellResult(
        'error',
        '❌ Share Failed',
        error.message || 'Failed to share. Please try running the command manually.',
      );
      showNotice(error.message || 'Failed to run Tailscale share', 'error');
    }
  });
}

function tellResult(kind: 'success' | 'error', heading: string, text: string): void {
  draw(
    document.getElementById('tailscaleShareResult')!,
    html`<div class="message message-${kind}"><strong>${heading}</strong><br>${text}</div>`,
  );
}
