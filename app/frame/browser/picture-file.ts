// A picture that the user picked, such as a logo or a signature, read for the server.
import { showNotice } from './notice.ts';

const largestPicture = 2 * 1024 * 1024;

export interface Picture {
  /** Base64, without what stands ahead of it in a data URL. */
  data: string;
  type: string;
}

/** Null when the file is no picture; the user has been told then. */
export async function readPicture(file: File, tooLarge: string, invalid: string): Promise<Picture | null> {
  if (file.size > largestPicture) {
    showNotice(tooLarge, 'error');
    return null;
  }
  const [, type, data] = /^data:([^;,]+);base64,(.+)$/.exec(await readAsAddress(file)) ?? [];
  if (!type?.startsWith('image/') || !data) {
    showNotice(invalid, 'error');
    return null;
  }
  return { data, type };
}

/** The whole file as a data address. */
export function readAsAddress(file: File): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(file);
  });
}
