// The form of a document, whatever its kind: how it opens, is filled, copied and saved. A kind names itself, and brings the
// fields and rules that only it has.
import { sendUnlessChanged } from '../../frame/browser/changed-meanwhile.ts';
import { complainAbout, field, fillFields, readForm } from '../../frame/browser/form.ts';
import { capitalize } from '../../frame/browser/format.ts';
import { writeAmountField } from '../../frame/browser/inputs/amount-field.ts';
import { figureOf } from '../../frame/browser/inputs/figure-field.ts';
import { askFor, latest } from '../../frame/browser/latest.ts';
import type { Customer, Vendor } from '../../frame/browser/lists.ts';
import { todayLocal } from '../../frame/browser/local-dates.ts';
import { requireCompanySelection } from '../../frame/browser/main-app/company-switch.ts';
import { closeModal, isModalOpen, mountModal, openModal } from '../../frame/browser/modal.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { publish } from '../../frame/browser/publish.ts';
import { request } from '../../frame/browser/request.ts';
import { companyIsKnown } from '../../frame/browser/state.ts';
import { toCents } from '../../frame/common/money.ts';
import { fillTrackingFields, readTrackingFields } from '../../ledger/browser/dimensions/dimension-pickers.ts';
import { saveByCtrlEnter } from '../../ledger/browser/journal/journal-line-entry.ts';
import { type BooksRecord, saveToBooks } from '../../ledger/browser/journal/save-to-books.ts';
import { fillTaxFields } from '../../tax/browser/tax-codes.ts';
import type { SavedDocument, StoredDocument } from '../common/documents.ts';
import { currencyOf, type DocumentCurrency } from './document-currency.ts';
import { bodyTemplate, type DocumentFormLayout, footerTemplate, lastWord } from './document-form-layout.ts';
import { type DocumentLine, DocumentLines, type DocumentLinesOptions } from './document-lines.ts';
import { FormParty } from './form-party.ts';

/** What a form opens with: nothing for a new document. */
export interface FormContent<Stored> {
  /** A stored document to be changed. */
  stored?: Stored;
  /** One whose party and lines begin a new document. */
  copied?: Stored;
  /** For whom a new document is. */
  partyId?: number | null;
}

export interface DocumentFormOptions<Stored, Saved, Content extends FormContent<Stored>> extends DocumentFormLayout {
  /** That of all documents: '/api/trips'. */
  path: string;
  /** It has a journal entry, so that closed years, lists and registers are cared for. */
  posts?: boolean;
  /** The modal and its form, where others know them by ids of their own. */
  ids?: { modal: string; form?: string };
  lines?: Omit<DocumentLinesOptions, 'prefix' | 'classes' | 'isPurchase'>;
  /** The id of a date field that must not lie before the document's date. */
  endsOn?: string;
  /** Fills what only this kind has. The document's date stands there already. */
  onOpen?(content: Content): unknown;
  /** The lines of a stored document, where they need more than it says. */
  linesOf?(stored: Stored): Promise<DocumentLine[]>;
  /** Hears who was chosen, and for whom the form opens. */
  onCustomer?(customer: Customer | null): void;
  onVendor?(vendor: Vendor | undefined): void;
  /** Runs first in each save. False stops it, after saying at the field what is wrong. */
  check?(): boolean;
  /** Columns beside those that every document has, and fields that are named like their column. */
  readMore?(): object;
  /** Where a refusal can be answered: `send` may be called again, with further columns. */
  send?(send: (further?: object) => Promise<Saved | null>): Promise<Saved | null>;
  /** Says in its own words what was saved. */
  announce?(saved: Saved): void;
  onSaved?(saved: Saved): unknown;
  /** Opens the view of a stored document. */
  show?(id: number): unknown;
}

export class DocumentForm<
  Stored extends StoredDocument = StoredDocument,
  Saved extends SavedDocument = SavedDocument,
  Content extends FormContent<Stored> = FormContent<Stored>,
> {
  readonly modal: HTMLElement;
  readonly element: HTMLFormElement;
  readonly lines: DocumentLines;
  readonly party: FormParty;
  /** Absent where everything is in US dollars. */
  readonly currency: DocumentCurrency | null;
  /** The document that is being changed; null while a new one is written. */
  edited: Stored | null = null;
  /** What comes when the form is closed, such as the view of what it has saved. */
  next: (() => unknown) | null = null;
  private readonly options: DocumentFormOptions<Stored, Saved, Content>;
  private readonly modalId: string;

  constructor(options: DocumentFormOptions<Stored, Saved, Content>) {
    const { prefix, type, ids, party, classes } = options;
    this.options = options;
    this.modalId = ids?.modal ?? `${prefix}Modal`;
    this.modal = mountModal({
      id: this.modalId,
      formId: ids?.form,
      title: `New ${type}`,
      size: 'full',
      body: bodyTemplate(options),
      footer: footerTemplate(options, () => this.lines),
      onOpen: (content?: Content) => this.fill(content ?? ({} as Content)),
      save: (requestKey) => this.save(requestKey),
      openSaved: options.show,
      onClose: () => {
        const { next } = this;
        this.next = null;
        void next?.();
      },
    });
    this.element = this.modal.querySelector('form')!;
    this.party = new FormParty(options);
    this.lines = new DocumentLines({ ...options.lines, prefix, classes, isPurchase: party === 'vendor' });
    this.currency = options.totals.currency ? currencyOf(prefix, type, this.lines) : null;
    saveByCtrlEnter(this.modal);
    publish({ [`calculate${capitalize(prefix)}Totals`]: () => this.lines.changed() });
  }

  /** Resolves once the form can be filled. */
  async open(content: Content = {} as Content): Promise<boolean> {
    if (!requireCompanySelection(`${this.options.type}s`)) return false;
    if (isModalOpen(this.modalId) && !(await closeModal(this.modalId))) return false;
    return openModal(this.modalId, content);
  }

  /** Opens a stored document to be changed. */
  async edit(id: number): Promise<boolean> {
    const stored = await latest(this, this.read(id));
    return stored !== undefined && (await this.open({ stored } as Content));
  }

  /** Opens the form for a new document of today with the party, terms and lines of this one. */
  async copy(id: number): Promise<boolean> {
    const copied = await latest(this, this.read(id));
    return copied !== undefined && (await this.open({ copied } as Content));
  }

  private read(id: number): Promise<Stored> {
    return request<Stored>('GET', `${this.options.path}/${Number(id)}`);
  }

  private async fill(content: Content): Promise<void> {
    // Its settings decide what the form offers.
    await companyIsKnown();
    const { options, lines } = this;
    const { prefix, type, totals, party } = options;
    const { stored, copied } = content;
    const source = stored ?? copied;
    // Not every kind has shipping, tax codes and tags.
    const columns: any = source;
    const number = this.column(stored, 'number');
    this.edited = stored ?? null;
    this.element.reset();
    fillFields(this.element, { ...source });
    this.modal.querySelector('.modal-title')!.textContent = stored ? `${capitalize(type)} ${number}` : `New ${type}`;
    this.field('Date').value = this.column(stored, 'date') ?? todayLocal();
    if (totals.discount) writeAmountField(this.field('Discount'), toCents(source?.discount_amount) || null);
    if (totals.shipping) writeAmountField(this.field('Shipping'), toCents(columns?.shipping_amount) || null);
    if (!totals.taxCodes) this.field('TaxRate').value = String(Number(source?.tax_rate) || '');
    // Vendors charge what they charge, whatever the company usually does.
    const untaxed = party === 'vendor' ? { tax_rate: null, tax_code_id: null } : undefined;
    void this.fillNumber(number);
    await Promise.all([
      options.onOpen?.(content),
      this.party.fill(source, content.partyId ?? null),
      totals.taxCodes && fillTaxFields(prefix, columns ?? untaxed),
      this.currency?.fill(source),
      options.isTagged && fillTrackingFields(prefix, columns),
    ]);
    if (copied)
      lines.fill(copied.items.map((line) => ({ ...line, id: undefined, time_entry_id: null, cost_bill_id: null })));
    else lines.fill(stored && (options.linesOf ? await options.linesOf(stored) : stored.items));
    // What is written today is worth what its currency is worth today.
    if (copied && this.currency && this.currency.code !== 'USD') await this.currency.update(false);
    this.begin();
  }

  /** Where the party is known, the work begins further down. */
  private begin(): void {
    if (!this.party.id()) return;
    if (this.options.party === 'vendor') this.field('Number')?.focus();
    else if (this.edited) this.field('Date').focus();
    else this.lines.focusNext();
  }

  /** A proposed number is only shown, so nobody waits for it: the server gives the next one when the document is saved. */
  private async fillNumber(stored: string | undefined): Promise<void> {
    const number = this.field('Number');
    if (!number) return;
    const asking = askFor(number);
    number.value = stored ?? '';
    number.placeholder = '';
    if (stored) return;
    const answer = await request('GET', `${this.options.path}/next-number`).catch(() => null);
    if (asking.isLatest()) number.placeholder = answer?.[`${this.options.prefix}_number`] ?? '';
  }

  private async save(requestKey: string): Promise<boolean> {
    const { options, lines, currency } = this;
    if (options.check?.() === false || !this.endsInTime() || !lines.isComplete()) return false;
    if (currency && !(await currency.isCertain())) return false;
    const body = { ...this.body(), request_key: requestKey, updated_at: this.edited?.updated_at };
    const send = (further?: object) => this.send({ ...body, ...further });
    const saved = await (options.send ? options.send(send) : send());
    if (!saved) return false;
    if (options.announce) options.announce(saved);
    else this.announce(saved);
    await options.onSaved?.(saved);
    return true;
  }

  private endsInTime(): boolean {
    const { endsOn, type } = this.options;
    const end = endsOn ? field(endsOn) : null;
    if (!end?.value || end.value >= this.field('Date').value) return true;
    return complainAbout(end, `Lies before the ${lastWord(type)} date`);
  }

  private send(body: BooksRecord): Promise<Saved | null> {
    const { path, posts } = this.options;
    const [method, target] = this.edited ? (['PUT', `${path}/${this.edited.id}`] as const) : (['POST', path] as const);
    return posts
      ? saveToBooks<Saved>(method, target, body)
      : sendUnlessChanged(body, (sent) => request<Saved>(method, target, sent));
  }

  private announce(saved: Saved): void {
    showNotice(`${capitalize(this.options.type)} ${this.column(saved, 'number')} saved`, 'success');
    if (saved.inventory_warning) showNotice(saved.inventory_warning, 'warning', null, 10_000);
  }

  /** What the form would save as it stands. */
  body(): Record<string, unknown> {
    const { prefix, totals, isTagged, readMore } = this.options;
    // Fields that other code knows by names of its own are none of these.
    const named = Object.entries(readForm(this.element)).filter(([name]) => /^[a-z_]+$/.test(name));
    const number = this.field('Number')?.value.trim();
    return {
      ...Object.fromEntries(named),
      ...this.party.read(),
      [`${prefix}_number`]: number && number !== this.column(this.edited, 'number') ? number : undefined,
      [`${prefix}_date`]: this.field('Date').value,
      tax_code_id: totals.taxCodes ? Number(this.field('TaxCode').value) || null : undefined,
      tax_rate: figureOf(this.field('TaxRate')),
      discount_amount: this.field('Discount')?.value,
      shipping_amount: this.field('Shipping')?.value,
      ...this.currency?.read(),
      ...(isTagged && readTrackingFields(prefix)),
      ...readMore?.(),
      items: this.lines.items(),
    };
  }

  private field(name: string): HTMLInputElement {
    return field(this.options.prefix + name);
  }

  private column(document: object | null | undefined, name: 'number' | 'date'): string | undefined {
    return (document as Record<string, string> | null | undefined)?.[`${this.options.prefix}_${name}`] ?? undefined;
  }
}
