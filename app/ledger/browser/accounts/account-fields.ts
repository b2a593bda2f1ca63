// The fields of an account, shared by the forms for new and for existing accounts. The type decides which of them show.
import { type Content, draw, html } from '../../../frame/browser/draw.ts';
import { complainAbout, fillForm, readForm } from '../../../frame/browser/form.ts';
import { activateHelpTips } from '../../../frame/browser/inputs/help-tips.ts';
import { SmartAutocomplete, type Suggestions } from '../../../frame/browser/inputs/smart-autocomplete.ts';
import { accountList } from '../../../frame/browser/lists.ts';
import { reportingStandard } from '../../../frame/browser/reporting-standard.ts';
import { type AccountType, accountTypes } from '../../../frame/common/account-types.ts';
import { capitalizeFirst } from '../../../frame/common/words.ts';
import { accountPrograms } from '../places.ts';
import { type AccountCandidate, filterAccountsForPicker } from './account-candidates.ts';
import { accountCategories } from './account-categories.ts';
import {
  type Choices,
  equityClassification,
  functionalClassifications,
  hasEquityClassification,
  hasFunctionalClassification,
} from './account-classifications.ts';
import { fillAccountDetailTypeOptions } from './account-detail-types.ts';

/**
 * Draws the account fields for two forms and keeps them consistent as the type changes. Ids differ
 * by form kind, while the name attributes are the same, so one class reads and fills either form.
 * Data enters through reset or fill and leaves through state or read; followType runs in between
 * and shows, hides and clears what depends on the type and the reporting standard. The parent
 * lives apart from the other values, as the text of its input plus an id in the dataset. Programs
 * must be offered before filling, and findParent awaited before reading.
 */
type FormKind = 'new' | 'edit';

/**
 * Just what the parent field needs; a whole Account fits as well.
 */
export interface ParentAccount {
  id: number;
  account_name: string;
}

/** What stands in the form, to be put back later. */
export interface AccountFormState {
  /**
   * Keyed by the name attributes of the inputs, as readForm gives them and fillForm takes them.
   */
  values: Record<string, unknown>;
  parent: ParentAccount | null;
}

interface ParentOptions {
  /** The account whose parent is chosen: it and what lies below it are not offered. */
  ownId?(): number | null;
  /** The user wants a parent that doesn't exist yet. */
  addParent(typedName: string): void;
}

/**
 * Ids follow two patterns. The main inputs go through elementId ('accountType',
 * 'editAccountType'), the sections below put the kind in front ('newAccountBankSection',
 * 'editAccountBankSection'). The methods element and section rely on these patterns, so an id
 * changed here must change there too.
 */
export function accountFieldsTemplate(kind: FormKind): Content {
  const id = (name: string) => elementId(kind, name);
  return html`<div class="form-grid">
      <label class="field wide"><span>Account name</span>
        <input class="form-input" id=${id('accountName')} name="accountName" maxlength="100" required></label>
      <label class="field"><span>Type</span>
        <select class="form-select" id=${id('accountType')} name="accountType" required>
          <option value="">Select a type</option>${accountCategories.map(
            ({ name, types }) =>
              html`<optgroup label=${name}>${types
                .filter((type) => accountTypes.includes(type as AccountType))
                .map((type) => html`<option>${type}</option>`)}</optgroup>`,
          )}</select></label>
      <label class="field"><span>Account number</span>
        <input class="form-input" id=${id('accountNumber')} name="accountNumber" maxlength="20"></label>
      <label class="field"><span>Detail type</span>
        <input class="form-input" id=${id('accountDetailType')} name="detailType" maxlength="100"
          list=${id('accountDetailTypeOptions')}>
        <datalist id=${id('accountDetailTypeOptions')}></datalist></label>
      <div class="field wide"><label class="field-label" for=${id('parentAccountInput')}>Parent account</label>
        <input class="form-input" id=${id('parentAccountInput')} placeholder="None">
        <div id=${id('parentAccountDropdown')}></div></div>
      <label class="field wide"><span>Description</span>
        <textarea class="form-input" id=${id('accountDescription')} name="description" rows="2"></textarea></label>
    </div>
    <div id="${kind}AccountBankSection" class="hidden">
      <label class="checkbox"><input type="checkbox" id=${id('isBankAccount')} name="isBankAccount"> This is a bank account</label>
      <p class="field-hint">Bank accounts can be reconciled with their statements and matched with bank transactions.</p>
    </div>
    <div id="${kind}AccountFunctionalField" class="field hidden">
      <label class="field-label" for="${kind}AccountFunctionalClassification">Functional classification:
        <span data-help-tip="functional-classification"></span></label>
      <select class="form-select" id="${kind}AccountFunctionalClassification" name="functional_classification">
        ${optionsTemplate(functionalClassifications)}</select>
    </div>
    <label id="${kind}AccountProgramField" class="field hidden"><span>Program</span>
      <select class="form-select" id="${kind}AccountProgram" name="program_id"><option value="">None</option></select></label>
    <div id="${kind}AccountSubtypeField" class="field hidden">
      <label class="field-label" id="${kind}AccountSubtypeLabel" for="${kind}AccountSubtype"></label>
      <select class="form-select" id="${kind}AccountSubtype" name="account_subtype"></select>
      <p class="field-hint" id="${kind}AccountSubtypeHelpNonprofit">Decides where the account stands among the net assets.
        <span data-help-tip="net-asset-classification"></span></p>
      <p class="field-hint" id="${kind}AccountSubtypeHelpGov">Decides where the account stands in the fund balance or net position.
        <span data-help-tip="fund-balance-classification"></span></p>
    </div>`;
}

/** Works the fields that `accountFieldsTemplate` has drawn into a form. */
export class AccountFields {
  readonly form: HTMLFormElement;
  readonly parent: Suggestions<AccountCandidate>;
  private readonly kind: FormKind;
  /**
   * Set by offerPrograms and read by followType; until then the program field stays hidden.
   */
  private hasPrograms = false;

  /**
   * Looks up its inputs by id at once, so the template must already be in the document.
   */
  constructor(kind: FormKind, form: HTMLFormElement, { ownId, addParent }: ParentOptions) {
    this.kind = kind;
    this.form = form;
    this.parent = SmartAutocomplete.attach<AccountCandidate>(
      this.parentField(),
      this.element('parentAccountDropdown'),
      {
        // Evaluated for each search, so it follows the type and the account of the moment. With no
        // type chosen, accountType gives '' and accounts of all types are offered.
        items: (typed) => filterAccountsForPicker(typed, { restrictType: this.accountType(), excludeId: ownId?.() }),
        // The label is the bare name, while the rows in the list show the indented displayName.
        label: (account) => account.account_name,
        renderItem: (account) => account.displayName,
        group: (account) => account.groupType,
        id: (account) => account.id,
        idKey: 'accountId',
        addNew: { onClick: addParent },
      },
    );
    // Accounts can arrive or change while the list is open; redrawing keeps it from showing old
    // ones.
    accountList.onChange(() => this.parent.redrawOpenList());
    // Fires when the user changes the type. Values set by script raise no change event, which is
    // why reset calls followType itself.
    this.element('accountType').addEventListener('change', () => this.followType());
    // Waiting for the focus means that the suggestions fit the type chosen by then.
    this.element('accountDetailType').addEventListener('focus', () =>
      fillAccountDetailTypeOptions(elementId(kind, 'accountDetailTypeOptions'), this.accountType()),
    );
  }

  accountType(): string {
    return this.element<HTMLSelectElement>('accountType').value;
  }

  /** To be awaited before the form is filled. */
  async offerPrograms(): Promise<void> {
    // Without a source of programs the list is empty, and the field stays hidden for every type.
    const programs = (await accountPrograms.content?.()) ?? [];
    this.hasPrograms = programs.length > 0;
    // Option values are text, so the ids are turned into strings.
    const choices = programs.map(({ id, name }) => [String(id), name] as const);
    draw(this.section('Program'), optionsTemplate([['', 'None'], ...choices]));
  }

  /** Starts over, with the usual choices for the type. */
  reset(values: { accountName?: string; accountType?: string } = {}): void {
    fillForm(this.form, values);
    this.followType();
  }

  fill({ values, parent }: AccountFormState): void {
    // The type goes in first and alone: followType then clears the parent, sets the bank checkbox
    // and draws the subtypes. Done later, it would wipe out the stored values.
    this.reset({ accountType: String(values.accountType ?? '') });
    // A select can't take a value that it has no option for, so the option is added before the
    // values are filled in.
    this.offerStoredSubtype(String(values.account_subtype ?? ''));
    // Filling starts from an empty form, so what the type chose is handed over with the rest.
    fillForm(this.form, { ...readForm(this.form), ...values });
    // Comes last, since reset has emptied the parent.
    this.setParent(parent);
  }

  state(): AccountFormState {
    const { value, dataset } = this.parentField();
    // Only the id makes a parent: '12' with the text 'Utilities' gives { id: 12, account_name:
    // 'Utilities' }, while text without an id gives null.
    const parent = dataset.accountId ? { id: Number(dataset.accountId), account_name: value } : null;
    return { values: readForm(this.form), parent };
  }

  /** To be awaited before a save: fast typists name a parent before the list of accounts is there. */
  async findParent(): Promise<void> {
    const { value, dataset } = this.parentField();
    // Nothing to look up when the field is empty or an account has already been picked.
    if (value.trim() === '' || dataset.accountId) return;
    // Waits for a load that is under way, then lets the picker match the typed text. Whether that
    // led to an account shows in the dataset, which read checks.
    await accountList.loading;
    this.parent.acceptTyped();
  }

  /** The fields as the server takes them; null after telling the user what is wrong. */
  read(): Record<string, unknown> | null {
    const { values, parent } = this.state();
    // Text without an id must not be saved as 'no parent', so the user is asked to pick or clear
    // it.
    if (!parent && this.parentField().value.trim() !== '') {
      complainAbout(this.parentField(), 'Choose the parent account from the list, or leave the field empty.');
      return null;
    }
    // The parent is sent as its id; null stands for an account at the top.
    return { ...values, parentAccountId: parent?.id ?? null };
  }

  /**
   * Text and id are always written together. For null both become '', which state takes as no
   * parent.
   */
  setParent(parent: ParentAccount | null): void {
    this.parentField().value = parent?.account_name ?? '';
    this.parentField().dataset.accountId = parent ? String(parent.id) : '';
  }

  showsSubtype(): boolean {
    return hasEquityClassification(reportingStandard(), this.accountType());
  }

  /**
   * Adapts the form to the chosen type. It overwrites the bank checkbox and the parent, so it must
   * run before stored values go in, never after.
   */
  private followType(): void {
    const type = this.accountType();
    const hasFunction = hasFunctionalClassification(reportingStandard(), type);
    this.section('BankSection').classList.toggle('hidden', type !== 'Bank');
    // Only a starting point: the user can untick it, and fill puts the stored mark over it.
    this.element<HTMLInputElement>('isBankAccount').checked = type === 'Bank';
    // A parent has the type of its sub-accounts.
    this.setParent(null);
    this.section('FunctionalField').classList.toggle('hidden', !hasFunction);
    // Hiding a select leaves its value in place. Without this, 'fundraising' picked for an expense
    // account would linger after a change to Bank.
    if (!hasFunction) this.section<HTMLSelectElement>('FunctionalClassification').value = 'none';
    // Needs both a type with functional classification and at least one program.
    this.section('ProgramField').classList.toggle('hidden', !hasFunction || !this.hasPrograms);
    if (!hasFunction) this.section<HTMLSelectElement>('Program').value = '';
    this.section('SubtypeField').classList.toggle('hidden', !this.showsSubtype());
    if (this.showsSubtype()) this.drawSubtypes();
    else this.section<HTMLSelectElement>('Subtype').value = '';
    activateHelpTips(this.form);
  }

  /**
   * Rebuilds the choices for the current standard and keeps the selection where it is still among
   * them.
   */
  private drawSubtypes(): void {
    const standard = reportingStandard();
    const { label, choices } = equityClassification(standard);
    const select = this.section<HTMLSelectElement>('Subtype');
    // Read before drawing, because drawing changes the options and with them possibly the
    // selection.
    const chosen = select.value;
    draw(select, optionsTemplate([['', '— Select classification —'], ...choices]));
    // If 'fund_balance_restricted' was selected and the list now holds net assets, the selection
    // falls back to the empty first entry.
    select.value = choices.some(([value]) => value === chosen) ? chosen : '';
    this.section('SubtypeLabel').textContent = label;
    this.section('SubtypeHelpNonprofit').classList.toggle('hidden', standard === 'gasb');
    this.section('SubtypeHelpGov').classList.toggle('hidden', standard !== 'gasb');
  }

  /** A subtype that isn't offered any more is kept until the user chooses another. */
  private offerStoredSubtype(subtype: string): void {
    const select = this.section<HTMLSelectElement>('Subtype');
    // Applies only where the field shows and the value isn't listed: 'old_reserve' would be added
    // as an option reading 'old reserve', with its value unchanged.
    if (subtype && this.showsSubtype() && ![...select.options].some((option) => option.value === subtype))
      select.add(new Option(subtype.replaceAll('_', ' '), subtype));
  }

  private parentField(): HTMLInputElement {
    return this.element<HTMLInputElement>('parentAccountInput');
  }

  /**
   * The cast is unchecked: a name that the template doesn't draw yields null despite the type.
   */
  private element<Kind extends HTMLElement = HTMLElement>(name: string): Kind {
    return document.getElementById(elementId(this.kind, name)) as Kind;
  }

  /**
   * For controls whose id starts with the kind: 'Subtype' in the edit form is
   * 'editAccountSubtype'.
   */
  private section<Kind extends HTMLElement = HTMLElement>(name: string): Kind {
    return document.getElementById(`${this.kind}Account${name}`) as Kind;
  }
}

function optionsTemplate(choices: Choices): Content {
  return choices.map(([value, text]) => html`<option value=${value}>${text}</option>`);
}

/** 'accountName' in the form for new accounts is 'editAccountName' in the other one. */
function elementId(kind: FormKind, name: string): string {
  // The template and the lookups share this rule, so 'parentAccountInput' becomes
  // 'editParentAccountInput' in both.
  return kind === 'new' ? name : `edit${capitalizeFirst(name)}`;
}
