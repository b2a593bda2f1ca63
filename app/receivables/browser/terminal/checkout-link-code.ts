// The code of a payment page, to be scanned from the screen or printed.
import { draw, html } from '../../../frame/browser/draw.ts';
import { latest } from '../../../frame/browser/latest.ts';
import { mountModal, openModal } from '../../../frame/browser/modal.ts';
import { request } from '../../../frame/browser/request.ts';
import { copyCheckoutLinkUrl } from './copy-address.ts';

/**
 * Shows the QR code of a checkout link with its address, and offers the image as a download. All
 * changes of the modal's content go through show, which sets the remembered code, the title, the
 * picture, the address and the download button together. The modal is opened first with a waiting
 * text and filled when the server has answered.
 */
const modalId = 'checkoutLinkQrModal';

const modal = mountModal({
  id: modalId,
  title: 'QR code',
  size: 'small',
  body: html`<div class="checkout-code" id="checkoutLinkQr"></div><button type="button" class="btn-link" id="checkoutLinkAddress"
      @click=${() => copyCheckoutLinkUrl(shown!.url)}></button>`,
  footer: html`<button type="button" class="btn" data-close>Close</button>
    <button type="button" class="btn btn-primary" id="checkoutLinkQrDownload" @click=${downloadCheckoutLinkQr}>Download</button>`,
});

interface Code {
  dataUrl: string;
  url: string;
  title: string;
}

/**
 * Null while a code is being read and after a failure; the download does nothing then.
 */
let shown: Code | null = null;

export async function showCheckoutLinkQr(id: number, title: string): Promise<void> {
  // Clears the code shown before, so that it can be neither seen nor downloaded under the new
  // title.
  show(null, title, 'Generating QR code…');
  await openModal(modalId);
  try {
    const code = await latest(modal, request<Code>('GET', `/api/checkout-links/${id}/qr`));
    if (!code) return;
    show(
      code,
      title,
      html`<img src=${code.dataUrl} width="280" height="280" alt="Payment QR code" style="image-rendering: pixelated">`,
    );
  } catch (error) {
    // The modal is already open, so the reason appears in place of the picture.
    show(null, title, (error as Error).message);
  }
}

function show(code: Code | null, title: string, content: unknown): void {
  shown = code;
  modal.querySelector('.modal-title')!.textContent = title;
  draw(document.getElementById('checkoutLinkQr')!, content);
  document.getElementById('checkoutLinkAddress')!.textContent = code?.url ?? '';
  (document.getElementById('checkoutLinkQrDownload') as HTMLButtonElement).disabled = code === null;
}

function downloadCheckoutLinkQr(): void {
  if (!shown) return;
  const link = document.createElement('a');
  link.href = shown.dataUrl;
  link.download = `qr-${fileNameOf(shown.title)}.png`;
  link.click();
}

/** 'Spring Sale — 20% off!' becomes 'spring-sale-20-off'. */
function fileNameOf(title: string): string {
  // Each run of other characters becomes one hyphen, so removing one at either end is enough:
  // 'Spring Sale — 20% off!' turns into 'Spring-Sale-20-off-', then loses the last hyphen. A title
  // without Latin letters or digits shrinks to nothing and gets the fallback name.
  const name = title.replace(/[^a-z0-9]+/gi, '-').replace(/^-|-$/g, '');
  return name.toLowerCase() || 'checkout-link';
}
