// The field in which a sales document names its customer. One who isn't on file yet is added from there.
import { html, type TemplateResult } from '../../frame/browser/draw.ts';
import { type Customer, customerList } from '../../frame/browser/lists.ts';
import { showNotice } from '../../frame/browser/notice.ts';
import { chooseStored } from '../../frame/browser/picker.ts';
import { request } from '../../frame/browser/request.ts';
import { partyChoice } from './party-choice.ts';

/** The select of a form, ready for `customerChoice`. */
export function customerSelect(id: string, name: string): TemplateResult {
  return html`<select id=${id} name=${name} required></select>`;
}

/** Lets the select offer all customers, and a new one. */
export const customerChoice = (select: HTMLSelectElement): void => partyChoice(select, 'customer', 'Select Customer');

/** Shows this customer in the select, also one who isn't in the list. False when there is none with this id. */
async function chooseCustomer(select: HTMLSelectElement, id: number, name?: string | null): Promise<boolean> {
  const isListed = customerList.current().some((customer) => customer.id === id);
  const known = isListed ? null : (name ?? (await readName(id)));
  if (!isListed && !known) return false;
  chooseStored(select, id, known);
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
