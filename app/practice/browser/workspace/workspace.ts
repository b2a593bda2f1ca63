// The accountant's workspace: one section at a time, beside a list of them.
import { notePlace, type Place } from '../../../frame/browser/address.ts';
import { addStyles, html, type TemplateResult } from '../../../frame/browser/draw.ts';
import { remoteClient } from '../../../frame/browser/requests/remote-client.ts';
import { mountView, registerView } from '../../../frame/browser/view.ts';
import { type Section, sectionGroups, sections } from './sections.ts';
import styles from './workspace.css' with { type: 'text' };

addStyles(styles);

/**
 * Mounting, registering and noting the place must all use the same name.
 */
const view = 'practice';
/**
 * Starts at the first section and remembers the last one shown, so that coming back to the view
 * without a wish opens it again.
 */
let currentAccountantSection = sections[0]!.id;

/**
 * All sections are drawn once, empty and hidden; afterwards only classes are switched and a
 * section's contents loaded. The lookups in `root` further down count on every section having its
 * element, its button and its option.
 */
const root = mountView(view, {
  actions: html`<select class="form-select accountant-jump" aria-label="Section"
    @change=${({ currentTarget }: Event) => showAccountantSection((currentTarget as HTMLSelectElement).value)}>
    ${sectionGroups.map(
      ([group, ofGroup]) =>
        html`<optgroup label=${group}>${ofGroup.map(({ id, title }) => html`<option value=${id}>${title}</option>`)}</optgroup>`,
    )}</select>`,
  body: html`<div class="side-layout">
    <nav class="side-list" aria-label="Sections of the practice">${sectionGroups.map(groupTemplate)}</nav>
    <div class="side-sections">${sections.map(
      ({ id, title }) => html`<section class="accountant-section stack hidden" id=${id} aria-label=${title}></section>`,
    )}</div>
  </div>`,
});

registerView(view, {
  /** `showContent('practice', 'tasks')` opens that section. */
  async onShow(wanted?: string, place?: Place) {
    // A heading goes when no section under it is offered, and comes back when one is.
    for (const [group, ofGroup] of sectionGroups)
      root.querySelector(`[data-group="${group}"]`)!.classList.toggle('hidden', !ofGroup.some(isOffered));
    // A section has two ways in, the side list and the jump list, and both must be switched
    // together.
    for (const section of sections) {
      root.querySelector(`[data-section="${section.id}"]`)!.classList.toggle('hidden', !isOffered(section));
      jumpList().querySelector<HTMLOptionElement>(`[value="${section.id}"]`)!.hidden = !isOffered(section);
    }
    // The order is the preference: the section asked for, then the one in the address, then the
    // last shown. If 'tasks' is asked for in a client's books on another computer, it is passed
    // over and the next candidate is tried.
    const section = [wanted, place?.section, currentAccountantSection]
      .map(sectionOf)
      .find((each) => each && isOffered(each));
    // When no candidate fits, the first offered section opens. This needs at least one section
    // that is about the books.
    await showAccountantSection((section ?? sections.find(isOffered)!).id);
  },
});

/** Shows one section and reads its data anew. */
export async function showAccountantSection(wanted: string): Promise<void> {
  // Switched before the data is read, so the section is visible while it loads.
  for (const section of root.querySelectorAll('.accountant-section'))
    section.classList.toggle('hidden', section.id !== wanted);
  for (const link of root.querySelectorAll<HTMLElement>('.accountant-tab')) {
    const isCurrent = link.dataset.section === wanted;
    link.classList.toggle('active', isCurrent);
    // Null takes the attribute away, so only the current button carries `aria-current`.
    link.ariaCurrent = isCurrent ? 'true' : null;
  }
  const section = sectionOf(wanted);
  // An id that is not in the list is neither remembered nor written into the address.
  if (!section) return;
  currentAccountantSection = wanted;
  // Setting the value from code fires no change event, so this does not call the function again.
  jumpList().value = wanted;
  notePlace(view, { section: wanted });
  // Comes last: nothing is set after the wait, so a slow section that finishes late cannot undo a
  // newer choice.
  await section.load();
}

/**
 * `onShow` finds the headings and buttons by the two data attributes written here.
 */
function groupTemplate([group, ofGroup]: [string, Section[]]): TemplateResult {
  return html`<div class="side-list-group" data-group=${group}>${group}</div>
    ${ofGroup.map(
      ({ id, title }) => html`<button type="button" class="side-list-item accountant-tab" data-section=${id}
        @click=${() => showAccountantSection(id)}>${title}</button>`,
    )}`;
}

const jumpList = () => root.querySelector<HTMLSelectElement>('.accountant-jump')!;

/**
 * Undefined in gives undefined out, so missing candidates can be passed without a check.
 */
const sectionOf = (id: string | undefined) => sections.find((section) => section.id === id);

/** In a client's books on another computer only what is about these books is there. */
const isOffered = ({ isAboutBooks }: Section) => isAboutBooks === true || !remoteClient.isOn;
