// Files that the server made, saved by the browser.

/** Longer than any viewer takes to read the file. */
const addressKeptMs = 60_000;

/** Saves a file under its own name, as `requestFile` answers it. */
export function saveFile(file: File): void {
  const link = document.createElement('a');
  link.href = addressOf(file);
  link.download = file.name;
  link.click();
}

/** An address of the page's own under which the browser opens the file, for a minute. */
export function addressOf(file: File): string {
  const address = URL.createObjectURL(file);
  setTimeout(() => URL.revokeObjectURL(address), addressKeptMs);
  return address;
}
