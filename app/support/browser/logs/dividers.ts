// Lines between panels that are moved by the pointer or, when they have the focus, by the arrow keys.
import { html, type TemplateResult } from '../../../frame/browser/draw.ts';

interface Divider {
  id: string;
  label: string;
  /** Which way it moves. */
  axis: 'x' | 'y';
  /** Takes the place of the pointer in the window, or leaves things as they are. */
  moveTo(position: number): void;
  onEnd?(): void;
}

const keyStep = 20;

export function divider({ id, label, axis, moveTo, onEnd = () => {} }: Divider): TemplateResult {
  const positionOf = (event: PointerEvent) => (axis === 'x' ? event.clientX : event.clientY);
  const begin = (event: PointerEvent) => {
    const line = event.currentTarget as HTMLElement;
    event.preventDefault();
    line.setPointerCapture(event.pointerId);
    const move = (moved: PointerEvent) => moveTo(positionOf(moved));
    line.addEventListener('pointermove', move);
    line.addEventListener(
      'lostpointercapture',
      () => {
        line.removeEventListener('pointermove', move);
        onEnd();
      },
      { once: true },
    );
  };
  const press = (event: KeyboardEvent) => {
    const steps: Record<string, number> =
      axis === 'x' ? { ArrowLeft: -keyStep, ArrowRight: keyStep } : { ArrowUp: -keyStep, ArrowDown: keyStep };
    const step = steps[event.key];
    if (step === undefined) return;
    event.preventDefault();
    const { left, top, width, height } = (event.currentTarget as HTMLElement).getBoundingClientRect();
    moveTo((axis === 'x' ? left + width / 2 : top + height / 2) + step);
    onEnd();
  };
  return html`<div id=${id} class="log-divider log-divider-${axis}" role="separator" tabindex="0" aria-label=${label}
    aria-orientation=${axis === 'x' ? 'vertical' : 'horizontal'} @pointerdown=${begin} @keydown=${press}></div>`;
}
