import { showNotice } from '../../../frame/browser/notice.ts';

/** Puts the address into the clipboard. Where browsers refuse that, a selected field does it. */
export async function copyCheckoutLinkUrl(address: string): Promise<void> {
  try {
    await navigator.clipboard.writeText(address);
  } catch {
    const field = document.createElement('textarea');
    field.value = address;
    document.body.append(field);
    field.select();
    document.execCommand('copy');
    field.remove();
  }
  showNotice('Checkout link URL copied to clipboard!', 'success');
}
