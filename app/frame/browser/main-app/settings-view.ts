// The settings: one long page of sections, of which the user sees one or all. Areas offer the blocks in it.
import { addStyles, draw, html, nothing, type TemplateResult } from '../draw.ts';
import { allSettings, type SettingsEntry } from '../entries.ts';
import { showNotice } from '../notice.ts';
import { isAborted } from '../request.ts';
import { openBooks } from '../state.ts';
import { readStored, writeStored } from '../storage.ts';
import { mountView, registerView } from '../view.ts';
import { type SettingsSection, settingsSections } from './settings-sections.ts';
import styles from './settings-view.css' with { type: 'text' };

const storageKey = 'settingsSectionPref';

addStyles(styles);

const offered = settingsSections.filter(({ id }) => blocksOf(id).length > 0);
/** Those that don't belong to what is open now, and the sections that hold nothing else. */
const absent = new Set<SettingsEntry | string>();
const groups = [...Map.groupBy(offered, ({ group }) => group)];

const view = mountView('settings', {
  actions: html`<label class="checkbox settings-show-all"><input type="checkbox" id="settingsShowAll"
        @change=${(event: Event) => toggleSettingsShowAll((event.target as HTMLInputElement).checked)}> Show All</label>
    <label class="toolbar-field"><span>Jump to</span>
      <select id="settingsSectionSelector" class="form-select"
        @change=${(event: Event) => navigateToSettingsSection((event.target as HTMLSelectElement).value)}>
        <option value="all">All settings</option>
        ${isOffered('email') ? html`<option value="email">Email</option>` : nothing}
        ${groups.map(
          ([group, sections]) => html`<optgroup label=${group}>
            ${sections.map(({ id, label }) => html`<option value=${id}>${label}</option>`)}
          </optgroup>`,
        )}
      </select></label>`,
  body: html`<div class="side-layout">
    <nav class="side-list" aria-label="Sections of the settings">${groups.map(listTemplate)}</nav>
    <div class="side-sections">${offered.map(sectionTemplate)}</div>
  </div>`,
});

registerView('settings', {
  /** `section` opens the settings at that section: `showContent('settings', 'my-preferences')`. */
  async onShow(section?: string) {
    await leaveOutBlocks();
    await (section ? navigateToSettingsSection(section) : initializeSettingsSections());
  },
});

/** Shows a section, 'all' of them, or the 'email' block, and remembers the choice for the next time. */
export async function navigateToSettingsSection(wanted: string): Promise<void> {
  const isAll = wanted === 'all';
  const section = isAll || isOffered(wanted) ? wanted : firstSection();
  writeStored(storageKey, section);
  markChoice(section);
  await showSections((id) => isAll || id === (section === 'email' ? 'preferences' : section));
  if (section === 'email')
    scrollTo(document.getElementById('companyEmailMethod')?.closest('.settings-section-content'));
  // It stands there alone, below the heading.
  else if (!isAll) view.closest('.content-area')?.scrollTo({ top: 0 });
}

export function toggleSettingsShowAll(checked: boolean): Promise<void> {
  const { value } = selector();
  return navigateToSettingsSection(checked ? 'all' : value === 'all' ? firstSection() : value);
}

/** Opens the section of the last time; the first one in a browser that has seen none. */
export async function initializeSettingsSections(): Promise<void> {
  const stored = readStored(storageKey);
  if (stored !== 'all') return navigateToSettingsSection(stored ?? firstSection());
  markChoice('all');
  await showSections(() => true);
}

async function leaveOutBlocks(): Promise<void> {
  const blocks = offered.flatMap(({ id }) => blocksOf(id));
  const answers = await Promise.all(blocks.map((block) => block.isOffered?.() ?? true));
  absent.clear();
  for (const [index, block] of blocks.entries()) if (!answers[index]) absent.add(block);
  for (const { id } of offered) {
    if (blocksOf(id).every((block) => absent.has(block))) absent.add(id);
    view.querySelector(`[data-section-link="${id}"]`)!.classList.toggle('hidden', absent.has(id));
    selector().querySelector<HTMLOptionElement>(`[value="${id}"]`)!.hidden = absent.has(id);
  }
  // Headers and contents stand in the order of the blocks.
  for (const part of ['header', 'content'])
    for (const [index, element] of view.querySelectorAll(`.settings-section > .settings-section-${part}`).entries())
      element.classList.toggle('hidden', absent.has(blocks[index]!));
}

function listTemplate([group, sections]: [group: string, sections: SettingsSection[]]): TemplateResult {
  return html`<div class="side-list-group">${group}</div>
    ${sections.map(
      ({ id, label }) => html`<button type="button" class="side-list-item" data-section-link=${id}
        @click=${() => navigateToSettingsSection(id)}>${label}</button>`,
    )}`;
}

function sectionTemplate({ id, label }: SettingsSection): TemplateResult {
  return html`<section class="settings-section hidden" data-section=${id} aria-label=${label}>
    <h2 class="settings-section-title">${label}</h2>
    ${blocksOf(id).map(
      ({ title, onlyWrites }) => html`<h3 class=${`settings-section-header${onlyWrites ? ' writes' : ''}`}>${title}</h3>
        <div class=${`card settings-section-content${onlyWrites ? ' writes' : ''}`}></div>`,
    )}
  </section>`;
}

/**
 * Sections with something typed that nobody has saved, and in whose books. It waits there for whoever looks something up
 * elsewhere. Forms over several sections see to that by themselves and say so with `data-keeps-typed`.
 */
const typedIn = new Map<Element, number>();

view.addEventListener('input', ({ target, isTrusted }) => {
  const block =
    isTrusted && (target as Element).closest('.settings-section-content:has(.save-bar):not(:has([data-keeps-typed]))');
  if (block) typedIn.set(block.parentElement!, openBooks());
});
view.addEventListener('click', ({ target }) => {
  const bar = (target as Element).closest('button')?.closest('.save-bar');
  if (bar) typedIn.delete(bar.closest('.settings-section')!);
});

/** Blocks read their data when they come on screen, so that one section costs no more than itself. */
async function showSections(isVisible: (id: string) => boolean): Promise<void> {
  const shown = [...view.querySelectorAll<HTMLElement>('.settings-section')].filter((section) => {
    const id = section.dataset.section!;
    const isShown = isVisible(id) && !absent.has(id);
    section.classList.toggle('hidden', !isShown);
    return isShown;
  });
  const isWaiting = (section: Element) => typedIn.get(section) === openBooks();
  // It looks like what holds.
  if (shown.some(isWaiting)) showNotice('What you typed here before is not saved yet.', 'warning');
  await Promise.all(shown.filter((section) => !isWaiting(section)).flatMap(showBlocks));
}

function showBlocks(section: HTMLElement): Promise<void>[] {
  const blocks = blocksOf(section.dataset.section!);
  const containers = section.querySelectorAll<HTMLElement>('.settings-section-content');
  return blocks.flatMap((block, index) => (absent.has(block) ? [] : showBlock(block, containers[index]!)));
}

/** One block that fails leaves the others as they are. */
async function showBlock(block: SettingsEntry, container: HTMLElement): Promise<void> {
  try {
    await block.show(container);
  } catch (error) {
    // Other books were opened meanwhile, and the block is drawn for those.
    if (isAborted(error)) return;
    draw(container, html`<div class="message message-error" role="alert">${(error as Error).message}</div>`);
  }
}

function markChoice(section: string): void {
  (document.getElementById('settingsShowAll') as HTMLInputElement).checked = section === 'all';
  selector().value = section;
  for (const link of view.querySelectorAll<HTMLElement>('.side-list-item')) {
    if (link.dataset.sectionLink === section) link.setAttribute('aria-current', 'true');
    else link.removeAttribute('aria-current');
  }
}

function scrollTo(content: Element | null | undefined): void {
  content?.previousElementSibling?.scrollIntoView({ behavior: 'smooth' });
}

/** 'email' stands for a block of the company's preferences. */
function isOffered(section: string): boolean {
  const wanted = section === 'email' ? 'preferences' : section;
  return offered.some(({ id }) => id === wanted) && !absent.has(wanted);
}

function firstSection(): string {
  return offered.find(({ id }) => !absent.has(id))?.id ?? 'all';
}

function blocksOf(section: string): SettingsEntry[] {
  return allSettings().filter((entry) => entry.section === section);
}

function selector(): HTMLSelectElement {
  return document.getElementById('settingsSectionSelector') as HTMLSelectElement;
}
