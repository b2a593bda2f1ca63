// What customers and vendors have in common in the requests that save them.
import {
  type CheckedBody,
  checkBody,
  fieldsOf,
  hasLength,
  isEmptyField,
  sanitizeString,
  validateEmail,
  validatePhone,
  validateZipCode,
} from '../../frame/common/field-rules.ts';

/**
 * The index signature lets fields without a rule here, such as notes, pass through to the caller.
 */
export interface PartyPayload {
  companyName?: string;
  email?: string;
  phone?: string;
  address?: string;
  city?: string;
  state?: string;
  zipCode?: string;
  [further: string]: unknown;
}

export function validateCustomerData(body: unknown): CheckedBody<PartyPayload & { customerName: string }> {
  return checkParty(body, 'customerName', 'Customer');
}

export function validateVendorData(body: unknown): CheckedBody<PartyPayload & { vendorName: string }> {
  return checkParty(body, 'vendorName', 'Vendor');
}

/**
 * Trimmed when present. Notes are left out and keep their spaces; the country is trimmed only for
 * the comparison in `isAbroad`.
 */
const textFields = ['companyName', 'email', 'phone', 'address', 'city', 'state', 'zipCode'];

function checkParty<NameField extends string>(
  body: unknown,
  nameField: NameField,
  word: string,
): CheckedBody<PartyPayload & Record<NameField, string>> {
  const party = fieldsOf(body);
  // The `in` test keeps absent fields absent, so a caller can still tell a field that was not sent
  // from one that was sent empty.
  for (const field of [nameField, ...textFields]) if (field in party) party[field] = sanitizeString(party[field]);

  // Length limits bind only a field that is filled in, so optional fields may be missing.
  const atMost = (field: string, length: number) => isEmptyField(party[field]) || hasLength(party[field], 0, length);
  // Order matters, as the first rule that fails supplies the sentence. An empty name breaks the
  // first two rules and is answered with 'is required'.
  return checkBody(party as PartyPayload & Record<NameField, string>, [
    [!isEmptyField(party[nameField]), `${word} name is required`],
    [hasLength(party[nameField], 2, 100), `${word} name must be between 2 and 100 characters`],
    [isEmptyField(party.email) || validateEmail(party.email), 'Please enter a valid email address'],
    [validatePhone(party.phone), 'Please enter a valid phone number'],
    [isAbroad(party.country) || validateZipCode(party.zipCode), 'Please enter a valid ZIP code (12345 or 12345-6789)'],
    [atMost('companyName', 100), 'Company name cannot exceed 100 characters'],
    [atMost('address', 255), 'Address cannot exceed 255 characters'],
    [atMost('city', 50), 'City cannot exceed 50 characters'],
    [atMost('state', 50), 'State cannot exceed 50 characters'],
  ]);
}

/** Postal codes of other countries have forms of their own. */
function isAbroad(country: unknown): boolean {
  // No country counts as domestic, so the ZIP rule applies. ' usa ' matches after trimming and is
  // domestic too, while 'Canada' does not match and skips the rule.
  return (
    !isEmptyField(country) && !/^(us|u\.s\.|usa|u\.s\.a\.|united states( of america)?)$/i.test(String(country).trim())
  );
}
