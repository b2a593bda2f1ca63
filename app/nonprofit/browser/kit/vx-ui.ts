// The pieces from which the screens of churches and preschools are put together: the frame's own, under the names that these
// screens know. All of them take and make what `html` makes, so that a name from outside is always text.
import { addStyles, type Content, draw, html, nothing, type TemplateResult } from '../../../frame/browser/draw.ts';
import { formatCurrency } from '../../../frame/browser/format.ts';
import { type IconName, icon } from '../../../frame/browser/icons.ts';
import { activateHelpTips } from '../../../frame/browser/inputs/help-tips.ts';
import { customerList } from '../../../frame/browser/lists.ts';
import { formatDateDisplay, todayLocal, toLocalDateStr } from '../../../frame/browser/local-dates.ts';
import {
  closeModal as closeFrameModal,
  dropModal,
  isModalOpen,
  markModalSaved,
  mountModal,
  openModal as openFrameModal,
} from '../../../frame/browser/modal.ts';
import { type NoticeKind, showNotice } from '../../../frame/browser/notice.ts';
import { openPdf } from '../../../frame/browser/pdf-window.ts';
import { request } from '../../../frame/browser/request.ts';
import { addMonths } from '../../../frame/common/dates.ts';
import { parseFigure } from '../../../frame/common/money.ts';
import styles from './vx-ui.css' with { type: 'text' };

const hostId = 'vxModalHost';

export interface Tab {
  key: string;
  label: string;
}

/** Saves what the dialog holds, as `save` of any modal does; it closes afterwards. */
type Save = (requestKey: string) => unknown;

let save: Save | undefined;
let hasStyles = false;

export const vxUi = {
  /** Resolves to the answer; a refusal is thrown with the server's sentence. */
  api: <Answer = any>(method: string, url: string, body?: unknown): Promise<Answer> => request(method, url, body),

  openPdf,

  /** Read anew each time, so that a customer of a moment ago is among them. */
  customers: () => customerList.reload(),

  notify: (message: string, kind: NoticeKind = 'success') => showNotice(message, kind),

  /**
   * Opens the kit's dialog, in place of the one that is open. With `save` it is a form: a submit button in its foot checks the
   * fields, saves and closes, and a refusal leaves it open. Buttons with `data-close` close it.
   */
  openModal(title: string, body: Content, foot: Content, wide = false, saveForm?: Save): Promise<boolean> {
    const host = modalHost();
    if (isModalOpen(hostId)) dropModal(host);
    save = saveForm;
    draw(host.querySelector('.modal-title')!, title);
    draw(host.querySelector('.modal-body')!, body);
    draw(host.querySelector('.modal-footer')!, foot);
    const box = host.querySelector('.modal-content')!;
    box.classList.toggle('modal-medium', !wide);
    box.classList.toggle('modal-large', wide);
    activateHelpTips(host);
    return openFrameModal(hostId);
  },

  async closeModal(): Promise<void> {
    if (!isModalOpen(hostId)) return;
    markModalSaved(hostId);
    await closeFrameModal(hostId);
  },

  /** The bar of tabs and their empty panes, of which the active one shows. */
  tabs: (prefix: string, tabs: readonly Tab[], activeKey: string): TemplateResult => html`
    <div class="tabs" role="tablist">${tabs.map(
      ({ key, label }) => html`<button type="button" class="tab vx-tab ${key === activeKey ? 'active' : ''}" role="tab"
        id="${prefix}Tab_${key}" data-tab=${key} aria-selected=${key === activeKey} aria-controls="${prefix}Pane_${key}">${label}</button>`,
    )}</div>
    ${tabs.map(
      ({ key }) => html`<div class="vx-pane ${key === activeKey ? '' : 'hidden'}" role="tabpanel"
        id="${prefix}Pane_${key}" aria-labelledby="${prefix}Tab_${key}"></div>`,
    )}`,

  /** Answers the pane of the tab, or null when there is none. */
  activateTab(prefix: string, tabs: readonly Tab[], activeKey: string): HTMLElement | null {
    let active: HTMLElement | null = null;
    for (const { key } of tabs) {
      const isActive = key === activeKey;
      const button = document.getElementById(`${prefix}Tab_${key}`);
      button?.classList.toggle('active', isActive);
      button?.setAttribute('aria-selected', String(isActive));
      const pane = document.getElementById(`${prefix}Pane_${key}`);
      pane?.classList.toggle('hidden', !isActive);
      if (isActive) active = pane;
    }
    return active;
  },

  val: (id: string): string => fieldOf(id)?.value.trim() ?? '',

  /** Null for an empty field, and for one that holds no number. */
  num(id: string): number | null {
    const figure = parseFigure(fieldOf(id)?.value ?? '');
    return figure === null ? null : figure / 10_000;
  },

  checked: (id: string): boolean => fieldOf(id)?.checked ?? false,

  /** For texts that leave the page's templates. Within these, values are text anyway. */
  esc: (value: unknown): string =>
    String(value ?? '').replace(/[&<>"']/g, (character) => `&#${character.charCodeAt(0)};`),

  money: formatCurrency,
  dt: formatDateDisplay,
  dateOnly: (date: unknown): string => toLocalDateStr(typeof date === 'string' ? date.slice(0, 10) : date),
  today: todayLocal,
  nextMonth: (): string => addMonths(`${todayLocal().slice(0, 7)}-01`, 1).slice(0, 7),

  badge: (text: string, background?: string, colour?: string): TemplateResult =>
    html`<span class="badge" style=${styleOf({ background, color: colour })}>${text}</span>`,

  /** What lies outside of 0 to 100 is an empty or a full bar. */
  bar(percent: number, colour?: string): TemplateResult {
    const filled = Math.min(Math.max(Number.isFinite(percent) ? percent : 0, 0), 100);
    return html`<div class="vx-bar" role="progressbar" aria-valuemin="0" aria-valuemax="100" aria-valuenow=${Math.round(filled)}>
      <span style=${styleOf({ width: `${filled}%`, background: colour })}></span></div>`;
  },

  stat: (value: Content, label: Content, extraStyle?: string): TemplateResult =>
    html`<div class="vx-stat" style=${extraStyle || nothing}><strong>${value}</strong><span>${label}</span></div>`,

  empty: (name: IconName, title: string, hint?: Content): TemplateResult =>
    html`<div class="empty-state">${icon(name, 'icon-large')}<strong>${title}</strong>${hint ? html`<p>${hint}</p>` : nothing}</div>`,

  err: (message: string): TemplateResult => html`<div class="message message-error" role="alert">${message}</div>`,

  /** Turns into an icon once `activateHelpTips` has seen it. */
  tip: (key: string): TemplateResult => html`<span data-help-tip=${key}></span>`,

  injectStyles(): void {
    if (!hasStyles) addStyles(styles);
    hasStyles = true;
  },
};

function modalHost(): HTMLElement {
  const existing = document.getElementById(hostId);
  if (existing) return existing;
  vxUi.injectStyles();
  return mountModal({ id: hostId, title: '', body: null, footer: '', save: (requestKey) => save?.(requestKey) });
}

const fieldOf = (id: string) => document.getElementById(id) as HTMLInputElement | null;

function styleOf(rules: Record<string, string | undefined>): string | typeof nothing {
  const given = Object.entries(rules).filter(([, value]) => value);
  return given.length > 0 ? given.map(([name, value]) => `${name}: ${value}`).join('; ') : nothing;
}
