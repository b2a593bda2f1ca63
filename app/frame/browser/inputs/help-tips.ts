// Small "?" icons that explain a term. Screens mark the place with <span data-help-tip="key"></span> and add their own
// tips to `HELP_TIPS` before they call `activateHelpTips`.
import { draw, drawInto, html, nothing, type TemplateResult } from '../draw.ts';
import { icon } from '../icons.ts';
import { placeOf, windowSize } from '../placement.ts';

export interface HelpTip {
  title?: string;
  body: string;
  /** Address of further reading. */
  link?: string;
}

export const HELP_TIPS: Record<string, HelpTip> = {
  'fund-type': {
    title: 'Fund type',
    body: 'Governments keep separate books for separate purposes. Governmental funds pay for general services, proprietary funds charge for theirs, and fiduciary funds hold money for others. The type decides which statements a fund appears in.',
  },
  'fund-balance-classification': {
    title: 'Fund balance classification',
    body: 'How freely a fund balance may be spent: nonspendable (such as inventory), restricted by outsiders or law, committed by the governing body, assigned by management, or unassigned.',
  },
  'combined-statement': {
    title: 'Combined statement',
    body: 'Shows several funds side by side, with a column for each and one for the total. Amounts between the funds are still in it.',
  },
  'government-wide-statements': {
    title: 'Government-wide statements',
    body: 'Show the government as a whole on the accrual basis, with capital assets and long-term debt, instead of fund by fund.',
  },
  'forecast-scenario-multipliers': {
    title: 'Scenario multipliers',
    body: 'Each scenario multiplies the expected income and costs. 1.10 plans for 10 % more, 0.90 for 10 % less.',
  },
  'forecast-payment-lag': {
    title: 'Payment lag',
    body: 'How many days pass, on average, between an invoice and its payment. The forecast moves the money by that time.',
  },
  'budget-variance-thresholds': {
    title: 'Variance thresholds',
    body: 'How far an actual amount may be from its budget before the line is marked. Smaller differences stay unmarked.',
  },
  'bank-feed-mapping': {
    title: 'Bank feed mapping',
    body: 'Says which account in your books each account at the bank belongs to. New bank transactions then arrive in the right register.',
  },
};

const popoverWidth = 320;
const gap = 8;

/** Turns the marked places below the root into icons, as far as their keys are known by now. */
export function activateHelpTips(root: ParentNode = document): void {
  for (const place of root.querySelectorAll<HTMLElement>('span[data-help-tip]:not(.help-tip-icon)')) {
    if (!HELP_TIPS[place.dataset.helpTip!]) continue;
    place.className = 'help-tip-icon';
    draw(place, icon('help'));
    place.title = 'What is this?';
    place.tabIndex = 0;
    place.setAttribute('role', 'button');
    place.setAttribute('aria-label', 'What is this?');
  }
}

/** A ready icon for a template. */
export function helpTipHtml(key: string): TemplateResult | '' {
  if (!HELP_TIPS[key]) {
    console.warn(`HelpTip: no tip registered for key "${key}"`);
    return '';
  }
  return html`<span class="help-tip-icon" data-help-tip=${key} title="What is this?" aria-label="What is this?"
    role="button" tabindex="0">${icon('help')}</span>`;
}

/** Opens the tip beside the icon that was pressed. */
export function openHelpTip(event: Event, key: string): void {
  event.stopPropagation();
  const tip = HELP_TIPS[key];
  if (!tip) return;
  closeHelpTip();
  const target = event.target as Element;
  const place = placeOf(target.closest('.help-tip-icon') ?? target);
  const left = Math.min(place.left, windowSize().width - popoverWidth);
  drawInto(
    document.body,
    html`<div id="helpTipPopover" class="help-tip-popover" role="status"
      style=${`top: ${place.bottom + gap}px; left: ${left}px`}>
      ${tip.title ? html`<strong>${tip.title}</strong>` : nothing}
      <p>${tip.body}</p>
      ${tip.link ? html`<a href=${tip.link} target="_blank" rel="noopener noreferrer">Learn more</a>` : nothing}
    </div>`,
  );
}

export function closeHelpTip(): void {
  popover()?.remove();
}

/**
 * The page-wide listeners; called once, when the page starts. They hear an icon before the table row around it does,
 * so that a tip never opens the row.
 */
export function watchHelpTips(): void {
  document.addEventListener('click', handlePress, { capture: true });
  document.addEventListener(
    'keydown',
    (event) => {
      if (event.key === 'Enter' || event.key === ' ') handlePress(event);
      if (event.key !== 'Escape' || !popover()) return;
      event.preventDefault();
      closeHelpTip();
    },
    { capture: true },
  );
}

function handlePress(event: Event): void {
  const target = event.target as Element;
  const tip = target.closest<HTMLElement>('.help-tip-icon');
  if (tip) {
    event.preventDefault();
    openHelpTip(event, tip.dataset.helpTip ?? '');
  } else if (event.type === 'click' && !popover()?.contains(target)) {
    closeHelpTip();
  }
}

function popover(): HTMLElement | null {
  return document.getElementById('helpTipPopover');
}
