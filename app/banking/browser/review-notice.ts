// New bank lines are reviewed on a screen of their own: whoever hears of them gets there from the notice.
import { showNotice, showOffer } from '../../frame/browser/notice.ts';
import { publishedFunction } from '../../frame/browser/publish.ts';

export function announceNewLines(sentence: string, kind: 'success' | 'warning' = 'success'): void {
  const openReview = publishedFunction('showMatchingWorkflow');
  if (openReview) showOffer(sentence, kind, 'Review bank transactions', () => openReview());
  else showNotice(sentence, kind);
}
