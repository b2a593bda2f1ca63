// Files that the server made, saved by the browser or opened in a window of their own.
import { showNotice } from './notice.ts';

/** Longer than any viewer takes to read the file. */
const addressKeptMs = 60_000;

/** Saves a file under its own name, as `requestFile` answers it. */
export function saveFile(file: File): void {
  const link = document.createElement('a');
  link.href = addressOf(file);
  link.download = file.name;
  link.click();
}

/** Shows a file, such as a PDF, in a new window. */
export function openFile(file: File): void {
  const opened = window.open(addressOf(file), '_blank');
  if (!opened) showNotice('Pop-up blocked — allow pop-ups to view the PDF', 'error');
}

function addressOf(file: File): string {
  const address = URL.createObjectURL(file);
  setTimeout(() => URL.revokeObjectURL(address), addressKeptMs);
  return address;
}
