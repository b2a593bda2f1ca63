// The stub of a payout run: in a window of its own, or within the page where the browser opens none.
import { html } from '../../../frame/browser/draw.ts';
import { icon } from '../../../frame/browser/icons.ts';
import { requestFile } from '../../../frame/browser/request.ts';
import { vxUi } from '../../../nonprofit/browser/kit/vx-ui.ts';

/**
 * The window that opens loads the address by itself after window.open has returned, so the address
 * has to outlive the call.
 */
const addressLastsMs = 60_000;

/**
 * Reads the PDF once and uses one blob address for both ways of showing it. window.open gives null
 * when the pop-up is blocked, and then showStubInline takes the address over and has to release
 * it.
 */
export async function travelOpenStub(runId: number): Promise<void> {
  const address = URL.createObjectURL(await requestFile('GET', `/api/travel/payouts/${runId}/stub.pdf`));
  if (window.open(address, '_blank')) setTimeout(() => URL.revokeObjectURL(address), addressLastsMs);
  else await showStubInline(address);
}

async function showStubInline(address: string): Promise<void> {
  await vxUi.openModal(
    'Payout stub',
    html`<iframe class="stub-frame" id="tvStubFrame" title="Payout stub" src=${address}></iframe>
      <p class="text-muted">Your browser blocked the pop-up, so the stub is shown here instead.</p>`,
    html`<button type="button" class="btn btn-quiet" @click=${travelPrintStub}>${icon('print')}Print</button><span class="spacer"></span>
      <button type="button" class="btn" data-close>Close</button>`,
    true,
  );
  URL.revokeObjectURL(address);
}

export const travelCloseStub = (): Promise<void> => vxUi.closeModal();

export function travelPrintStub(): void {
  // The frame exists only where the stub was shown inline; without it both calls below are
  // skipped.
  const frame = document.getElementById('tvStubFrame') as HTMLIFrameElement | null;
  frame?.contentWindow?.focus();
  frame?.contentWindow?.print();
}
