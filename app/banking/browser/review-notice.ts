// New bank lines are reviewed on a screen of their own: whoever hears of them gets there from the notice.
import { drawInto, html } from '../../frame/browser/draw.ts';
import { closeNotice, showNotice } from '../../frame/browser/notice.ts';
import { publishedFunction } from '../../frame/browser/publish.ts';

const stayMs = 8000;

export function announceNewLines(sentence: string, kind: 'success' | 'warning' = 'success'): void {
  const notice = showNotice(sentence, kind, null, stayMs);
  const openReview = publishedFunction('showMatchingWorkflow');
  if (!openReview) return;
  const review = () => {
    closeNotice(notice);
    return openReview();
  };
  drawInto(
    notice.querySelector('.notice-text > span')!,
    html` <button type="button" class="btn-link" @click=${review}>Review bank transactions</button>`,
  );
}
