// How a delivery or a sync went.
import { html, type TemplateResult } from '../../frame/browser/draw.ts';

const badges: Readonly<Record<string, [colour: string, word: string]>> = {
  delivered: ['status-paid', 'delivered'],
  pending: ['status-soon', 'retrying'],
  abandoned: ['status-overdue', 'gave up'],
  failed: ['status-overdue', 'failed'],
};

export function deliveryBadge(status: string): TemplateResult {
  // An unknown status appears as its own word without a colour. Object.hasOwn keeps inherited
  // names such as "constructor" from being taken for an entry.
  const [colour, word] = Object.hasOwn(badges, status) ? badges[status]! : ['', status];
  return html`<span class="status ${colour}">${word}</span>`;
}
