// Where remote access is set up: not here, but at the client's.
import { branding } from '../../../frame/browser/branding.ts';
import { draw, html } from '../../../frame/browser/draw.ts';

/**
 * Draws a fixed hint that the client has to send the invitation, with the app's name taken from
 * branding; it reads nothing from the server, and without its section on the page it does nothing.
 */
export async function loadVPNConnect(): Promise<void> {
  const section = document.getElementById('vpn-connect');
  if (!section) return;
  draw(
    section,
    html`<h2 class="card-title">Accountant remote access lives in the <em>client's</em> app</h2>
      <p>Have your client open <strong>Settings → Accountant Access</strong> in their ${branding().app.name} and send you a secure
        invitation code. Client companies you've been invited to appear in your Company Switcher with a <strong>CLIENT</strong> badge.</p>`,
  );
}
