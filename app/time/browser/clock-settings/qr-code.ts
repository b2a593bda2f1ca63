// Draws QR codes on the page itself: the addresses in them are private.
import { toDataURL } from 'qrcode';

export const qrSize = 300;

export function qrPicture(address: string): Promise<string> {
  return toDataURL(address, { width: qrSize, margin: 2 });
}
