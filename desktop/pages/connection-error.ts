import type { ErrorPageOperations } from '../bridge.ts';
import { fillFromAddress } from './address-content.ts';

const shell = (window as unknown as { desktopBridge: ErrorPageOperations }).desktopBridge;

const { serverError } = fillFromAddress(['detail', 'serverError']);
document.getElementById('serverErrorBox')!.classList.toggle('hidden', serverError === '');

const outcome = document.getElementById('outcome')!;

/** The window shows another page when the work is done. */
function onClick(id: string, text: string, work: () => Promise<void>): void {
  document.getElementById(id)!.onclick = async () => {
    outcome.textContent = text;
    // The database may be changed at any time, but once.
    for (const button of document.querySelectorAll('button')) {
      button.disabled = id === 'changeDatabase' || button.id !== 'changeDatabase';
    }
    await work();
  };
}

onClick('tryAgain', 'Starting the server…', () => shell.startServerAgain());
onClick('changeDatabase', 'Opening the setup…', () => shell.changeDatabase());
document.getElementById('reload')!.onclick = () => location.reload();
