// The header's sign for where the books are kept and whether their server answers.
import { messageDialog } from '../dialogs.ts';
import { html } from '../draw.ts';
import { readStored } from '../storage.ts';

interface ConnectionProfile {
  profileName?: string;
  host?: string;
  port?: number | string;
  databaseName?: string;
  sslEnabled?: boolean;
}

/**
 * Written only by updateConnectionStatus. It outlives the call so that showConnectionInfo can
 * print the details when the user clicks the sign later.
 */
let profile: ConnectionProfile | null = null;

/** The profile behind the connection; null for the server of this computer. */
export function activeConnectionProfile(): ConnectionProfile | null {
  return profile;
}

export function updateConnectionStatus(type: string, connection: ConnectionProfile | null = null): void {
  const sign = document.getElementById('connectionStatus');
  // The keys are also the CSS classes of the sign, so removing all of them clears whichever state
  // was shown before. An empty profile name falls back to "Remote" as well.
  const texts: Record<string, string> = {
    connected: connection?.profileName || 'Remote',
    local: 'Local',
    disconnected: 'Disconnected',
  };
  const text = texts[type];
  sign?.classList.remove(...Object.keys(texts));
  // With an unlisted type the sign has lost its class by now, while the label and the stored
  // profile stay as they were.
  if (text === undefined) return;
  sign?.classList.add(type);
  // Any state but "connected" drops the profile, even when a caller passed one, so the dialog
  // lists no host for local books.
  profile = type === 'connected' ? connection : null;
  const label = document.getElementById('connectionText');
  if (label) label.textContent = text;
}

/**
 * The type is read back from the class on the sign, so the dialog agrees with what the header
 * shows. No sign, or a sign without a known class, counts as disconnected.
 */
export function showConnectionInfo(): Promise<void> {
  const sign = document.getElementById('connectionStatus')?.classList;
  const type = sign?.contains('connected')
    ? 'Remote (VPN)'
    : sign?.contains('local')
      ? 'Local Database'
      : 'Disconnected';
  const rule = '━'.repeat(32);
  const lines = [
    'CONNECTION INFORMATION',
    '',
    rule,
    `Connection Type: ${type}`,
    `Session ID: ${readStored('sessionId') ?? 'N/A'}`,
    `Status: ${type === 'Disconnected' ? 'Not Connected' : 'Connected'}`,
    ...(profile ? [rule, ...profileLines(profile)] : []),
    rule,
    'Connection Features:',
    '  • Session management with auto-takeover',
    '  • Secure remote access via VPN (Tailscale)',
    '  • Multi-device support (one session per user)',
    '  • Connection profile management',
  ];
  return messageDialog('Connection', html`<span class="preformatted">${lines.join('\n')}</span>`);
}

function profileLines({ profileName, host, port, databaseName, sslEnabled }: ConnectionProfile): string[] {
  return [
    'ACTIVE CONNECTION PROFILE',
    `Profile Name: ${profileName}`,
    `Host: ${host}:${port}`,
    `Database: ${databaseName}`,
    `SSL Enabled: ${sslEnabled ? 'Yes' : 'No'}`,
  ];
}
