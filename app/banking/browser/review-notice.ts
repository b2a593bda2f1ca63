// New bank lines are reviewed on a screen of their own: whoever hears of them gets there from the notice.
import { showOffer } from '../../frame/browser/notice.ts';
import { showContent } from '../../frame/browser/view.ts';

export function announceNewLines(sentence: string, kind: 'success' | 'warning' = 'success'): void {
  showOffer(sentence, kind, 'Review bank transactions', reviewLines);
}

export const reviewLines = (): Promise<void> => showContent('matching');
