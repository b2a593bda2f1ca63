// Lines that bill measured time show in the form when it was measured. Customers never see that.
import type { DocumentLine } from '../../../documents/browser/document-lines.ts';
import { drawInto, html } from '../../../frame/browser/draw.ts';

export interface TimedLine extends DocumentLine {
  timer_start?: string | null;
  timer_end?: string | null;
}

const moment = new Intl.DateTimeFormat(undefined, { dateStyle: 'short', timeStyle: 'medium' });

/** Puts the caption below the description of a line that is drawn from its record. */
export function attachTimerCaption(line: Element, { timer_start: start, timer_end: end }: TimedLine): void {
  const description = line.querySelector('.item-description');
  if (!start || !end || !description) return;
  line.querySelector('.timer-caption')?.remove();
  const [from, to] = [new Date(start), new Date(end)];
  const caption = drawInto(
    description.parentElement!,
    html`<small class="timer-caption text-muted" title="Internal: never printed or sent">Timer: ${moment.format(from)} →
      ${moment.format(to)} (${durationText((to.getTime() - from.getTime()) / 1000)})</small>`,
  );
  description.after(caption);
}

/** '1h 30m 15s', without the hours and minutes that are none. */
export function durationText(seconds: number): string {
  const whole = Math.max(0, Math.round(seconds));
  const [hours, minutes] = [Math.floor(whole / 3600), Math.floor((whole % 3600) / 60)];
  return [hours > 0 && `${hours}h`, whole >= 60 && `${minutes}m`, `${whole % 60}s`].filter(Boolean).join(' ');
}
