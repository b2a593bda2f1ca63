// Where the desktop program shows itself on Windows 10: in a window of its own or in a browser. The program keeps the
// choice, and follows it when it starts again.
import { askDesktop, callDesktop } from '../../frame/browser/desktop-bridge.ts';
import { draw, html, nothing, type TemplateResult } from '../../frame/browser/draw.ts';
import { showFailure } from '../../frame/browser/notice.ts';

const modes = {
  builtin: { id: 'displayModeBuiltin', title: 'In a window of its own' },
  firefox: { id: 'displayModeFirefox', title: 'In Firefox' },
  default: { id: 'displayModeDefault', title: 'In your default browser' },
};

type Mode = keyof typeof modes;

/** Where this page came up. Another choice takes a new start, which loads the page anew. */
let startedIn: Mode | undefined;

interface DisplayModes {
  isWindows10: boolean;
  currentMode: Mode;
  firefoxInstalled: boolean;
}

/** Elsewhere the program's own window shows everything as it should. */
export async function hasDisplayModes(): Promise<boolean> {
  return (await callDesktop<DisplayModes>('getDisplayMode'))?.isWindows10 === true;
}

export async function showDisplayModes(container: HTMLElement): Promise<void> {
  const { currentMode, firefoxInstalled } = await askDesktop<DisplayModes>('getDisplayMode');
  startedIn ??= currentMode;
  draw(
    container,
    html`${(Object.keys(modes) as Mode[]).map((mode) => modeRow(mode, currentMode, mode !== 'firefox' || firefoxInstalled))}
      <div class=${`save-bar ${currentMode === startedIn ? 'hidden' : ''}`} id="displayModeRestartNotice"><span>The program shows itself there once it starts again.</span>
        <button type="button" class="btn btn-primary" @click=${restartAppForDisplayMode}>Restart now</button></div>`,
  );
}

function modeRow(mode: Mode, currentMode: Mode, isInstalled: boolean): TemplateResult {
  const { id, title } = modes[mode];
  return html`<label class="setting ${isInstalled ? '' : 'text-muted'}" id=${id}><span><strong>${title}</strong>
      ${isInstalled ? nothing : html`<span class="badge" id="firefoxNotInstalledBadge">Not installed</span>`}</span>
    <input type="radio" name="displayMode" value=${mode} ?checked=${mode === currentMode} ?disabled=${!isInstalled}
      @change=${() => changeDisplayMode(mode)}></label>`;
}

async function changeDisplayMode(mode: Mode): Promise<void> {
  try {
    const { success, error } = await askDesktop<{ success: boolean; error?: string }>('setDisplayMode', mode);
    if (!success) throw new Error(error);
    document.getElementById('displayModeRestartNotice')!.classList.toggle('hidden', mode === startedIn);
  } catch (error) {
    showFailure(error, 'Failed to change display mode: ');
  }
}

async function restartAppForDisplayMode(): Promise<void> {
  try {
    await askDesktop('restartApp');
  } catch {
    showFailure(new Error('Failed to restart. Please close and reopen the app manually.'));
  }
}
