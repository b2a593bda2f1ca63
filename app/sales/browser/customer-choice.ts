// The field in which a sales document names its customer. One who isn't on file yet is added from there.
import { html, type TemplateResult } from '../../frame/browser/draw.ts';
import { type Customer, customerList } from '../../frame/browser/lists.ts';
import { onModalClosed } from '../../frame/browser/modal.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { customerPicker } from '../../frame/browser/picker.ts';
import { publishedFunction } from '../../frame/browser/publish.ts';
import { request } from '../../frame/browser/request.ts';

const addCommand = '__add_new__';

/** The names by which the form for customers learns who asks. */
interface CustomerFormSlots {
  _prefilledEntityName: string | null;
  _onCustomerCreated: ((name: string, id: number) => unknown) | null;
}

const slots = window as unknown as CustomerFormSlots;

/** The select of a form, ready for `customerChoice`. */
export function customerSelect(id: string, name: string): TemplateResult {
  return html`<select id=${id} name=${name} required><option value="">Select Customer</option>
    <option value=${addCommand}>+ Add New Customer...</option></select>`;
}

/** Lets the select offer all customers, and a new one. */
export function customerChoice(select: HTMLSelectElement): void {
  const field = customerPicker(select, { placeholder: 'Select Customer', waits: true });
  select.addEventListener('change', (event) => {
    if (select.value !== addCommand) return;
    // No other listener should take the command for a customer.
    event.stopImmediatePropagation();
    const typed = field?.value.trim() ?? '';
    select.value = '';
    void addCustomer(typed, (id) => chooseNew(select, id));
  });
}

/** Shows this customer in the select, also one who isn't in the list. False when there is none with this id. */
async function chooseCustomer(select: HTMLSelectElement, id: number, name?: string | null): Promise<boolean> {
  for (const option of select.querySelectorAll('[data-unlisted]')) option.remove();
  if (!customerList.current().some((customer) => customer.id === id)) {
    const known = name ?? (await readName(id));
    if (!known) return false;
    const option = new Option(known, String(id));
    option.dataset.unlisted = '';
    select.add(option);
  }
  select.value = String(id);
  return true;
}

/** The customer of a stored document, or the one that a new form begins with. */
export async function fillCustomerChoice(
  select: HTMLSelectElement,
  id: number | null,
  name?: string | null,
): Promise<void> {
  select.value = '';
  if (id !== null && !(await chooseCustomer(select, id, name))) showNotice('Customer not found', 'error');
}

/** Reads the chosen customer, and shows their address to whoever wants to be sure that it is the right one. */
export async function showChosenCustomer(select: HTMLSelectElement, addressId: string): Promise<Customer | null> {
  const { value: id } = select;
  const customer = id === '' ? null : await request<Customer>('GET', `/api/customers/${id}`).catch(() => null);
  if (select.value !== id) return null;
  const { address, city, state: region, zip } = customer ?? ({} as Partial<Customer>);
  const place = [city, [region, zip].filter(Boolean).join(' ')].filter(Boolean).join(', ');
  document.getElementById(addressId)!.textContent = [address, place].filter(Boolean).join(', ');
  return customer;
}

async function readName(id: number): Promise<string | null> {
  try {
    return (await request<Customer>('GET', `/api/customers/${id}`)).customer_name;
  } catch {
    return null;
  }
}

async function addCustomer(typedName: string, choose: (id: number) => unknown): Promise<void> {
  const heard = (_name: string, id: number) => choose(id);
  slots._prefilledEntityName = typedName || null;
  slots._onCustomerCreated = heard;
  const isOpen = await publishedFunction('openNewCustomerModal')?.();
  // A form that was closed without a customer must not answer for the next one.
  const forget = () => {
    if (slots._onCustomerCreated === heard) slots._onCustomerCreated = null;
    stopListening();
  };
  const stopListening = onModalClosed(forget);
  if (isOpen === false) forget();
}

function chooseNew(select: HTMLSelectElement, id: number): void {
  // The field shows the name only while nobody is at it.
  (document.activeElement as HTMLElement | null)?.blur();
  select.value = String(id);
  select.dispatchEvent(new Event('change', { bubbles: true }));
  select.focus();
}
