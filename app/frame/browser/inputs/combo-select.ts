// A type-to-search text field in front of an ordinary select. The select stays in the page as the only holder of
// the chosen value, so forms read it, set it and listen for its changes as if nothing stood in front of it.
import { type Content, draw } from '../draw.ts';
import {
  closeList,
  highlightedChoice,
  isBrowsing,
  isListOpen,
  moveHighlight,
  onListPicked,
  openList,
} from './combo-list.ts';
import { rankChoices } from './option-ranking.ts';
import {
  choicesInPage,
  followSelect,
  isCommand,
  isLoading,
  offerLongList,
  optionsOf,
  plainLabel,
} from './select-options.ts';

export interface ComboOptions {
  placeholder?: string;
  className?: string;
  /** The text shown in the field for the chosen option. */
  display?(text: string, option: HTMLOptionElement): string;
  /** When not false, emptying the field and leaving it clears the choice. */
  allowClear?: boolean;
  /** Called each time the field has gained the focus and its list is open. */
  onFocus?(field: HTMLInputElement): void;
  /** Called after every choice; with `keepFocus` the focus is already on its way. */
  onPick?(field: HTMLInputElement, keepFocus: boolean): void;
  /** Called when the user ends the edit without a choice. */
  onDone?(field: HTMLInputElement): void;
}

/** The links by which other code finds the one from the other. */
type ComboField = HTMLInputElement & {
  _select: HTMLSelectElement;
  _options: ComboOptions;
  /** The field was left with this text in it before its list had arrived. */
  _ahead?: { typed: string; chosen: string };
};
type ComboSelectElement = HTMLSelectElement & { _combo?: ComboField };

export const ComboSelect = { attach, sync, close: () => closeList() };

const closeDelayMs = 120;

onListPicked((field, value) => choose(field as ComboField, value, false));

/** Puts a combo box in front of the select, once, and answers its text field. */
function attach(
  select: ComboSelectElement | null | undefined,
  options: ComboOptions = {},
): HTMLInputElement | undefined {
  if (!select) return undefined;
  if (select._combo) return select._combo;
  const field = makeField(select, options);
  select._combo = field;
  select.classList.add('cs-hidden-select');
  select.tabIndex = -1;
  select.after(field);
  followChoice(select, field);
  listenToField(field);
  sync(select);
  return field;
}

/** Brings the text field in step with its select, unless the user is typing in it. */
function sync(select: ComboSelectElement): void {
  const field = select._combo;
  if (!field || document.activeElement === field) return;
  // Whoever has chosen something else since then means that.
  if (field._ahead && field._ahead.chosen !== select.value) forgetTypedAhead(field);
  if (!field._ahead) showChoice(field);
  field.disabled = select.disabled;
}

/** For a list that arrives or changes while the user is choosing from it, or has typed and gone on already. */
export function redrawOpenList(select: ComboSelectElement): void {
  const field = select._combo;
  if (field && !isLoading(select)) chooseTypedAhead(field);
  if (field && isListOpen(field)) openFor(field, isBrowsing() ? '' : field.value);
}

/**
 * Draws options that a form reads while it opens already. Until they are there, the open list says that it is loading; where
 * there are none, the field says what the empty option does.
 */
export async function fillWhenRead(select: ComboSelectElement, reading: Promise<Content>): Promise<void> {
  let isRead = false;
  offerLongList(select, { choices: () => choicesInPage(select), isLoading: () => !isRead });
  try {
    draw(select, await reading);
    if (select._combo && choicesInPage(select).length === 0) select._combo.placeholder = select.options[0]?.text ?? '';
  } finally {
    isRead = true;
    redrawOpenList(select);
  }
}

function makeField(select: HTMLSelectElement, options: ComboOptions): ComboField {
  const field = document.createElement('input');
  field.type = 'text';
  field.className = ['cs-combo', options.className].filter(Boolean).join(' ');
  // '-- No class --' is how an empty option is told from the others in a plain list. Here its colour does that.
  field.placeholder = options.placeholder?.replace(/^[-—\s]+|[-—\s]+$/g, '') || 'Type to search…';
  field.autocomplete = 'off';
  field.spellcheck = false;
  // What is typed here changes the form only once the select has changed.
  field.dataset.unguarded = '';
  field.setAttribute('role', 'combobox');
  field.setAttribute('aria-autocomplete', 'list');
  field.setAttribute('aria-expanded', 'false');
  field.setAttribute('aria-controls', 'comboList');
  const label = select.getAttribute('aria-label') ?? labelTextOf(select);
  if (label) field.setAttribute('aria-label', label);
  return Object.assign(field, { _select: select, _options: options });
}

/** The label's own words: a label around the select also holds the texts of its options. */
function labelTextOf(select: HTMLSelectElement): string {
  const label = select.labels?.[0]?.cloneNode(true) as HTMLElement | undefined;
  for (const control of label?.querySelectorAll('select, input, textarea, button') ?? []) control.remove();
  return label?.textContent?.replace(/\s+/g, ' ').trim() ?? '';
}

function followChoice(select: HTMLSelectElement, field: ComboField): void {
  const refresh = () => sync(select);
  followSelect(select, { after: refresh });
  new MutationObserver(refresh).observe(select, {
    childList: true,
    subtree: true,
    attributes: true,
    attributeFilter: ['disabled'],
  });
  select.addEventListener('change', refresh);
  if (select.form) followResets(select.form);
  // Forms focus their first field, and labels press it; both mean the field that can be seen.
  select.focus = (options) => field.focus(options);
  select.addEventListener('click', () => field.focus());
  select.addEventListener('invalid', (event) => {
    event.preventDefault();
    complainInField(select, field);
  });
}

/** A complaint about two fields may be settled at the other one. The document hears of a change after the form. */
function complainInField(select: HTMLSelectElement, field: ComboField): void {
  const sentence = select.validationMessage;
  field.setCustomValidity(sentence);
  field.reportValidity();
  const settled = new AbortController();
  const settle = () => {
    if (!select.validity.valid) return;
    if (field.validationMessage === sentence) field.setCustomValidity('');
    settled.abort();
  };
  for (const type of ['input', 'change']) document.addEventListener(type, settle, { signal: settled.signal });
}

const followedForms = new WeakSet<HTMLFormElement>();

/** One listener for each form: its lines and their selects come and go. */
function followResets(form: HTMLFormElement): void {
  if (followedForms.has(form)) return;
  followedForms.add(form);
  // A form is emptied after its reset event, and nothing else tells of it.
  form.addEventListener('reset', () =>
    setTimeout(() => {
      for (const select of form.querySelectorAll<ComboSelectElement>('select')) {
        forgetTyped(select);
        sync(select);
      }
    }),
  );
}

function listenToField(field: ComboField): void {
  field.addEventListener('focus', () => {
    forgetTypedAhead(field);
    field.select();
    // Lists that live elsewhere bring themselves up to date.
    field._select.dispatchEvent(new Event('browse'));
    openFor(field, '');
    field._options.onFocus?.(field);
  });
  field.addEventListener('click', () => {
    if (!isListOpen(field)) openFor(field, '');
  });
  field.addEventListener('input', () => {
    forgetTypedAhead(field);
    field.setCustomValidity('');
    openFor(field, field.value);
  });
  // Only the select's own changes mean anything to the form.
  field.addEventListener('change', (event) => event.stopPropagation());
  field.addEventListener('keydown', (event) => handleKey(field, event));
  // A press on the list or a focus that moves within the widget happens first.
  field.addEventListener('blur', () => setTimeout(() => leave(field), closeDelayMs));
}

function openFor(field: ComboField, typed: string): void {
  const browsing = typed.trim() === '';
  const choices = rankChoices(optionsOf(field._select), typed);
  // The best match stands first. Where nothing matches that is the form's command to add what was typed.
  const wanted = browsing ? choices.findIndex((choice) => choice.value === field._select.value) : 0;
  openList(field, choices, wanted, browsing, isLoading(field._select) ? 'Loading…' : 'No matches');
}

function handleKey(field: ComboField, event: KeyboardEvent): void {
  if (event.key === 'ArrowDown' || event.key === 'ArrowUp') {
    event.preventDefault();
    if (isListOpen(field)) moveHighlight(event.key === 'ArrowDown' ? 1 : -1);
    else if (event.key === 'ArrowDown') openFor(field, '');
  } else if (event.key === 'Enter') {
    // Enter belongs to the choice; it must not send the form around it.
    event.preventDefault();
    event.stopPropagation();
    takeHighlighted(field);
  } else if (event.key === 'Escape') {
    // The first Escape closes the list, the next one the dialog around the field.
    if (isListOpen(field)) {
      event.preventDefault();
      event.stopPropagation();
    }
    closeList(field);
    showChoice(field);
    field._options.onDone?.(field);
  } else if (event.key === 'Tab') {
    const choice = isListOpen(field) && field.value.trim() !== '' ? highlightedChoice() : undefined;
    if (choice) choose(field, choice.value, true);
    else if (isLoading(field._select)) keepTypedAhead(field);
    closeList(field);
  }
}

/** Fast typists are ahead of the list. Until it is there, a form can't be saved without what they chose. */
function keepTypedAhead(field: ComboField): void {
  if (field.value.trim() === '' || field.value === displayText(field)) return;
  field._ahead = { typed: field.value, chosen: field._select.value };
  field.setCustomValidity('The list is still loading');
}

function chooseTypedAhead(field: ComboField): void {
  if (!field._ahead) return;
  const [best] = rankChoices(optionsOf(field._select), field._ahead.typed);
  forgetTypedAhead(field);
  if (best) choose(field, best.value, true);
  else showChoice(field);
}

/** For whoever empties the select: what was typed belongs to the form or company before. */
export function forgetTyped(select: ComboSelectElement): void {
  if (select._combo) forgetTypedAhead(select._combo);
}

function forgetTypedAhead(field: ComboField): void {
  if (!field._ahead) return;
  delete field._ahead;
  field.setCustomValidity('');
}

function takeHighlighted(field: ComboField): void {
  const choice = isListOpen(field) ? highlightedChoice() : undefined;
  if (choice) {
    choose(field, choice.value, false);
  } else {
    if (isLoading(field._select)) keepTypedAhead(field);
    closeList(field);
    field._options.onDone?.(field);
  }
}

function choose(field: ComboField, value: string, keepFocus: boolean): void {
  const select = field._select;
  closeList(field);
  if (select.value !== value) {
    select.value = value;
    select.dispatchEvent(new Event('change', { bubbles: true }));
  }
  showChoice(field);
  field._options.onPick?.(field, keepFocus);
}

function leave(field: ComboField): void {
  if (document.activeElement === field || field._ahead) return;
  closeList(field);
  const { value } = field._select;
  // A command such as the one that adds an account shows no text in the field.
  const isCleared = field.value.trim() === '' && value !== '' && !isCommand(value);
  if (isCleared && field._options.allowClear !== false) choose(field, '', true);
  sync(field._select);
}

function showChoice(field: ComboField): void {
  field.value = displayText(field);
  field.title = field.value;
  field.setCustomValidity('');
}

function displayText({ _select: select, _options: options }: ComboField): string {
  const option = select.selectedOptions[0];
  if (!option || option.value === '' || isCommand(option.value)) return '';
  const text = plainLabel(option.text);
  return options.display ? options.display(text, option) : text;
}
