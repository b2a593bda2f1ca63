/*
 * Passes the address to `copyText` and shows the success notice after that call resolves.
 */
import { copyText } from '../../../frame/browser/clipboard.ts';
import { showNotice } from '../../../frame/browser/notice.ts';

export async function copyCheckoutLinkUrl(address: string): Promise<void> {
  await copyText(address);
  showNotice('Checkout link URL copied to clipboard!', 'success');
}
