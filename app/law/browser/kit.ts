// What the dialogs and tabs of law firms share.
import { addStyles, html, type TemplateResult } from '../../frame/browser/draw.ts';
import { HELP_TIPS } from '../../frame/browser/inputs/help-tips.ts';
import type { Matter } from '../common/matters.ts';
import styles from './law.css' with { type: 'text' };
import { lawTips } from './law-tips.ts';

// Both lines run once, when the first module imports this one. The tips go into the object that
// all areas share, so a key already in use there would be replaced.
addStyles(styles);
Object.assign(HELP_TIPS, lawTips);

export const matterLabel = ({ matter_number, matter_name }: Pick<Matter, 'matter_number' | 'matter_name'>): string =>
  `${matter_number} — ${matter_name}`;

/**
 * Several statuses share a look: active and settled matters get the same class, and so do closed
 * and withdrawn ones.
 */
const statusClasses: Record<string, string> = {
  active: 'status-paid',
  on_hold: 'status-pending',
  prospective: 'status-draft',
  settled: 'status-paid',
  closed: 'status-void',
  withdrawn: 'status-void',
};

/**
 * A status that the table doesn't know is still shown in words, only without a class of its own.
 */
export const statusBadge = (status: string): TemplateResult =>
  html`<span class="status ${statusClasses[status] ?? ''}">${inWords(status)}</span>`;

/** 'on hold' for 'on_hold'. */
export const inWords = (code: string): string => code.replaceAll('_', ' ');
