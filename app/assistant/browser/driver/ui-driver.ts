// The assistant's eyes and hands: eight tools by which the model reads and operates the screens like a user. Every write goes through
// the screens' own saves, and past two guards.
import type { ToolSchema } from '../../common/data-tools.ts';
import { clickControl, setFinalizeAllowed } from './clicking.ts';
import { labelFor, locate } from './controls.ts';
import { searchOptions, selectOption, setField } from './filling.ts';
import { readForm, readScreen } from './reading.ts';
import { titleOf } from './surroundings.ts';
import { listOpeners, openView } from './views.ts';
import { atWork, beginDeed, startWriteGate } from './write-gate.ts';

/**
 * Holds one table of tools, from which both the schemas for the model and the execution by name
 * are taken, so neither can list a tool that the other lacks. Tools that open, fill or click run
 * inside atWork, which waits for the page and lays refusals and complaints over their answer;
 * those that read are called directly. Filling and clicking also record the modal they work in, in
 * touchedForms, which is shared through UIDriver.
 */
type Input = Record<string, unknown>;

interface UITool {
  description: string;
  properties: Record<string, object>;
  required?: string[];
  run(input: Input): object | Promise<object>;
}

const text = { type: 'string' };
const locator = { ...text, description: 'A uid from read_form or read_screen.' };
const modalId = { ...text, description: 'Only to read another dialog than the topmost one.' };
/** The forms in which a tool has changed something since the question began. */
const touchedForms = new Set<string>();

const tools: Record<string, UITool> = {
  open_view: {
    description:
      'Open a screen or a form: the name of an opener (see list_openers), a report generator, a view key of the sidebar, or a text that can be clicked.',
    properties: { target: text, arg: { description: 'Handed to the opener, such as the id of a record.' } },
    required: ['target'],
    // openView names its deed itself, and must do so inside atWork, which clears the deed at its
    // start.
    run: ({ target, arg }) => atWork(() => openView(target, arg)),
  },
  list_openers: {
    description: 'Find the functions that open forms and screens, by a word such as "check" or "bill".',
    properties: { query: text },
    run: ({ query }) => listOpeners(query),
  },
  read_form: {
    description:
      'Read the open form or view: its fields with their uid, label, row and value, and its buttons. Call it again after opening or changing a screen, since uids change with it.',
    properties: { modal_id: modalId },
    run: ({ modal_id }) => readForm(modal_id),
  },
  read_screen: {
    description: 'Read the rows of a list, register or report on screen, 120 at a time. Go on with offset.',
    properties: { modal_id: modalId, offset: { type: 'integer' } },
    run: ({ modal_id, offset }) => readScreen(modal_id, offset),
  },
  set_field: {
    description: 'Write a value into a field. Dates are YYYY-MM-DD. Lines of a document have the same row.',
    properties: { locator, value: { description: 'The text, number or true/false.' } },
    required: ['locator', 'value'],
    run: (input) => fill(input, () => setField(input.locator, input.value)),
  },
  select_option: {
    description: 'Choose an option of a select or searchable field, by its value or its text.',
    properties: { locator, value: text },
    required: ['locator', 'value'],
    run: (input) => fill(input, () => selectOption(input.locator, input.value)),
  },
  read_options: {
    description: 'Search the whole list of a select or searchable field, such as accounts or vendors.',
    properties: { locator, query: text },
    required: ['locator'],
    run: ({ locator: wanted, query }) => searchOptions(wanted, query),
  },
  click: {
    description:
      'Click a button or link, by uid or visible text. A final save of a financial document is blocked unless the user asked for it, and the user is asked about other changes.',
    properties: { locator: { ...text, description: 'A uid, or the text on the button.' } },
    required: ['locator'],
    run: (input) =>
      atWork(() => {
        // Comes before the click, which may close the modal or take the button out of it; its form
        // could then no longer be found.
        noteTouched(input.locator);
        return clickControl(input.locator);
      }),
  },
};

/**
 * Names the deed after the field and its screen before the work starts. Writes that follow from
 * the change are put to the user under that name, and "Allow for this question" is remembered by
 * the same pair. A field outside modals and sections gets no name.
 */
function fill(input: Input, work: () => Promise<object>): Promise<object> {
  return atWork(() => {
    noteTouched(input.locator);
    const field = locate(input.locator);
    const root = field?.closest<HTMLElement>('.modal, .content-section');
    if (field && root) beginDeed({ name: labelFor(field, root), screen: titleOf(root) });
    return work();
  });
}

function noteTouched(wanted: unknown): void {
  // Only modals are recorded; a field in a plain view leaves the set as it was.
  const modal = locate(wanted)?.closest('.modal');
  if (modal) touchedForms.add(modal.id);
}

// Runs when the module is loaded, so the guard is in place before a tool can be called. A module
// is evaluated once, which keeps the listeners from being added twice.
startWriteGate();

export const UIDriver = {
  getUITools: (): ToolSchema[] =>
    Object.entries(tools).map(([name, { description, properties, required }]) => ({
      name,
      description,
      input_schema: { type: 'object', properties, required },
    })),
  async executeUITool(name: string, input: Input = {}): Promise<object> {
    // Asks for own keys only, so a name that objects inherit, such as "toString", is answered as
    // unknown instead of failing at run.
    if (!Object.hasOwn(tools, name)) return { error: `Unknown UI tool: ${name}` };
    return tools[name]!.run(input);
  },
  readForm,
  setFinalizeAllowed,
  touchedForms,
};
