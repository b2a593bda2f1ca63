// The community on Discord: whether the user is linked to it, and the ways there. Where the installation has none, nothing
// of it is shown.
import { branding } from '../../frame/browser/branding.ts';
import { openExternalLink } from '../../frame/browser/desktop-bridge.ts';
import { confirmDialog } from '../../frame/browser/dialogs.ts';
import { draw, html } from '../../frame/browser/draw.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { RequestError, request } from '../../frame/browser/request.ts';

interface LinkStatus {
  connected: boolean;
  discord_username?: string | null;
  available?: boolean;
  invite_url?: string | null;
  help_url?: string | null;
}

const errors: Record<string, string> = {
  missing_params: 'Discord authorization was cancelled',
  invalid_state: 'Invalid authorization state - please try again',
  expired: 'Authorization expired - please try again',
  token_failed: 'Failed to complete Discord authorization',
  user_fetch_failed: 'Failed to get Discord user info',
  user_not_found: 'User account not found',
  callback_failed: 'Discord connection failed - please try again',
};

const readStatus = () => request<LinkStatus>('GET', '/api/discord/status');

export async function checkDiscordStatus(): Promise<void> {
  try {
    showStatus(await readStatus());
  } catch (error) {
    console.warn('The link to Discord could not be read:', error);
  }
}

function showStatus(status: LinkStatus): void {
  updateDiscordUI(status);
  updateDiscordHeaderButton(status);
}

function updateDiscordHeaderButton(status: LinkStatus): void {
  const { connected, discord_username: name, available, invite_url: invite, help_url: help } = status;
  const button = document.getElementById('discordHeaderBtn');
  const text = document.getElementById('discordHeaderText');
  if (!button || !text) return;
  // Whoever is linked is led to the community, whose address may not be set.
  button.hidden = connected ? !invite : !available;
  button.title = connected ? `Connected as ${name || 'Unknown'}` : 'Join our Discord community';
  text.textContent = connected ? 'Discord ✓' : 'Join Community';
  document.getElementById('helpDeskCommunity')!.hidden = !help;
}

function updateDiscordUI({ connected, discord_username: name, available }: LinkStatus): void {
  const place = document.getElementById('discordSettings');
  if (!place) return;
  const { name: appName } = branding().app;
  const subtitle = connected
    ? `Your account is linked to the ${appName} community`
    : `Link your Discord account to join the ${appName} community`;
  draw(
    place,
    available || connected
      ? html`<div class="setting"><span><strong id="discordStatusTitle">${connected ? 'Discord Connected' : 'Connect to Discord'}</strong>
          <p id="discordStatusSubtitle">${subtitle}</p>
          <p id="discordConnectedInfo" class=${connected ? '' : 'hidden'}>Connected as
            <span id="discordUsername">${name || 'Unknown'}</span></p></span>
          <button type="button" class="btn ${connected ? 'hidden' : ''}" id="discordConnectBtn" @click=${connectDiscord}>Connect</button>
          <button type="button" class="btn ${connected ? '' : 'hidden'}" id="discordDisconnectBtn" @click=${disconnectDiscord}>Disconnect</button></div>`
      : html`<p class="text-muted">This installation is not connected to a community.</p>`,
  );
}

export async function showCommunitySettings(container: HTMLElement): Promise<void> {
  draw(container, html`<div id="discordSettings"></div>`);
  await checkDiscordStatus();
}

/** Leads into the community, or to the link with it. */
export async function openDiscordConnect(): Promise<void> {
  try {
    const status = await readStatus();
    if (!status.connected) await connectDiscord();
    else if (status.invite_url) await openExternalLink(status.invite_url);
  } catch (error) {
    if (!(error instanceof RequestError)) await connectDiscord();
  }
}

export async function connectDiscord(): Promise<void> {
  try {
    const { url } = await request<{ url: string }>('GET', '/api/discord/auth-url');
    await openExternalLink(url);
  } catch (error) {
    const isRefused = error instanceof RequestError;
    showNotice(isRefused ? 'Failed to start Discord connection' : 'Failed to connect to Discord', 'error');
  }
}

export async function disconnectDiscord(): Promise<void> {
  const message = 'Are you sure you want to disconnect your Discord account?';
  if (!(await confirmDialog({ title: 'Disconnect', message, confirmText: 'Disconnect' }))) return;
  try {
    await request('POST', '/api/discord/disconnect');
  } catch {
    showNotice('Failed to disconnect Discord', 'error');
    return;
  }
  showNotice('Discord disconnected successfully', 'success');
  await checkDiscordStatus();
}

export async function openHelpDesk(): Promise<void> {
  const { help_url: help } = await readStatus();
  if (help) await openExternalLink(help);
}

/** Tells how a link went from which the browser has just come back. `search` is the address as it came. */
export async function checkDiscordCallback(search = location.search): Promise<void> {
  const outcome = new URLSearchParams(search);
  const error = outcome.get('discord_error');
  if (outcome.has('discord_success'))
    showNotice('Discord connected successfully! You can now access the community.', 'success');
  else if (error !== null) showNotice(errors[error] ?? 'Discord connection failed', 'error');
  else return;
  const address = new URL(location.href);
  for (const name of ['discord_success', 'discord_error']) address.searchParams.delete(name);
  history.replaceState(history.state, '', address);
}
