// A picture that the user picked as a logo, read for the server.
import { showNotice } from '../../../frame/browser/notice.ts';

const largestLogo = 2 * 1024 * 1024;

export interface Logo {
  /** Base64, without what stands ahead of it in a data URL. */
  data: string;
  type: string;
}

/** Null when the file is no logo; the user has been told then. */
export async function readLogo(file: File, tooLarge: string, invalid: string): Promise<Logo | null> {
  if (file.size > largestLogo) {
    showNotice(tooLarge, 'error');
    return null;
  }
  const [, type, data] = /^data:([^;,]+);base64,(.+)$/.exec(await addressOf(file)) ?? [];
  if (!type?.startsWith('image/') || !data) {
    showNotice(invalid, 'error');
    return null;
  }
  return { data, type };
}

function addressOf(file: File): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result));
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(file);
  });
}
