import { type Content, html } from '../../frame/browser/draw.ts';
import { formatMoment } from '../../frame/browser/local-dates.ts';
import type { PortalMessage, Side } from '../common/firm-portal.ts';

/** The conversation, with the reader's own side on the right. Null as long as nobody has written. */
export function threadOf(messages: readonly PortalMessage[], ownSide: Side): Content {
  if (messages.length === 0) return null;
  return messages.map(
    ({ sender_type: side, sender_name: name, message, created_at: created }) =>
      html`<div class="bubble ${side === ownSide ? 'own' : ''}"><p class="lines">${message}</p>
        <small>${name || side} · ${formatMoment(created)}</small></div>`,
  );
}
