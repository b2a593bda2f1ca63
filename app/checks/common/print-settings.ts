// How a company's checks land on its pre-printed stock: where each field stands, and what is printed at all.
import { fieldsOf } from '../../frame/common/field-rules.ts';

/** Letter paper, in inches. */
export const sheet = { width: 8.5, height: 11 } as const;

/** Inches from the left edge of the sheet, and from the top of the check. */
export interface CheckPosition {
  x: number;
  y: number;
  /** Of the signature alone. */
  width?: number;
}

export const DEFAULT_CHECK_POSITIONS = {
  date: { x: 6.8, y: 0.6 },
  payee: { x: 1.1, y: 1.15 },
  payee_address: { x: 1.1, y: 1.9 },
  amount_numeric: { x: 6.9, y: 1.15 },
  amount_words: { x: 0.3, y: 1.6 },
  memo: { x: 0.9, y: 2.7 },
  signature: { x: 5.4, y: 2.3, width: 2.3 },
} as const satisfies Record<string, CheckPosition>;

export type CheckField = keyof typeof DEFAULT_CHECK_POSITIONS;
export type CheckPositions = Record<CheckField, CheckPosition>;

export const checkLayouts = ['top', 'middle', 'bottom'] as const;

export interface CheckPrintSettings {
  /** Base64. */
  signature_image: string | null;
  signature_mime_type: string | null;
  /** Where the check sits on a sheet that holds one. */
  check_layout: (typeof checkLayouts)[number];
  positions: CheckPositions;
  print_signature: boolean;
  show_dollar_sign: boolean;
  /** Points. */
  font_size: number;
  /** Asterisks behind the amount in words, so that nothing can be added to it. */
  fill_amount_words: boolean;
  print_payee_address: boolean;
  checks_per_page: 1 | 3;
  /** Inches above the first of three checks, and from the top of one to the next. */
  top_margin: number;
  slot_height: number;
  print_voucher_stubs: boolean;
}

/** Inches from the top of the sheet to the check on a sheet that holds one: the stock is perforated there. */
export const layoutTops = { top: 0, middle: 3.5, bottom: 7 } as const;

export function checkTop({ check_layout: layout }: CheckPrintSettings): number {
  return layoutTops[layout];
}

/** Inches from the top of the sheet to one of its three slots. */
export function slotTop({ top_margin, slot_height }: CheckPrintSettings, slot: number): number {
  return top_margin + slot * slot_height;
}

/** All settings but the signature, which is stored by itself. Whatever is missing or makes no sense gets its default. */
export function readPrintSettings(given: unknown): Omit<
  CheckPrintSettings,
  'signature_image' | 'signature_mime_type' | 'positions'
> & {
  positions: Partial<CheckPositions>;
} {
  const fields = fieldsOf(given);
  return {
    check_layout: checkLayouts.find((layout) => layout === fields.check_layout) ?? 'top',
    positions: readPositions(fields.positions),
    print_signature: fields.print_signature !== false,
    show_dollar_sign: fields.show_dollar_sign !== false,
    font_size: within(7, Number.parseFloat(fields.font_size as string) || 12, 24),
    fill_amount_words: fields.fill_amount_words !== false,
    print_payee_address: fields.print_payee_address === true,
    checks_per_page: Number.parseInt(fields.checks_per_page as string, 10) === 3 ? 3 : 1,
    top_margin: within(0, Number.parseFloat(fields.top_margin as string) || 0, 2),
    slot_height: within(2.5, Number.parseFloat(fields.slot_height as string) || 3.5, 5),
    print_voucher_stubs: fields.print_voucher_stubs !== false,
  };
}

/** Positions reach the style of a printed page, so only numbers within the sheet are kept. */
function readPositions(given: unknown): Partial<CheckPositions> {
  const entries = fieldsOf(given);
  const positions: Partial<CheckPositions> = {};
  for (const name of Object.keys(DEFAULT_CHECK_POSITIONS) as CheckField[]) {
    const { x, y, width } = fieldsOf(entries[name]);
    if (!Number.isFinite(x) || !Number.isFinite(y)) continue;
    positions[name] = { x: within(0, x as number, sheet.width), y: within(0, y as number, sheet.height) };
    if (Number.isFinite(width)) positions[name].width = within(0.1, width as number, sheet.width);
  }
  return positions;
}

function within(least: number, value: number, most: number): number {
  return Math.min(Math.max(value, least), most);
}
