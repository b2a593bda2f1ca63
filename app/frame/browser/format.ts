// How values look to people, and the texts they typed read back. Amounts are worked out in frame/common/money.ts.
import { formatMoney, toCents } from '../common/money.ts';

/** '$1,234.50'; a missing amount is '$0.00'. */
export function formatCurrency(amount: number | string | null | undefined): string {
  return formatMoney(toCents(amount) ?? 0);
}

export function formatNumber(value: number | string | null | undefined, decimals = 2): string {
  return Number(value || 0).toLocaleString('en-US', {
    minimumFractionDigits: decimals,
    maximumFractionDigits: decimals,
  });
}

export function formatPercent(value: number | string | null | undefined, decimals = 2): string {
  return `${Number(value || 0).toFixed(decimals)}%`;
}

/** The number in a text such as '$1,234.50'; 0 when there is none. */
export function parseCurrency(text: number | string | null | undefined): number {
  if (typeof text === 'number') return text;
  return (
    Number.parseFloat(
      String(text ?? '')
        .replaceAll('−', '-')
        .replace(/[^\d.-]/g, ''),
    ) || 0
  );
}

export function formatAccountNumber(number: number | string, length = 4): string {
  return String(number).padStart(length, '0');
}

/** For markup that is put together as text. Any empty value gives the empty text, 0 too: never use it for amounts. */
export function escapeHtml(text: unknown): string {
  if (!text) return '';
  return String(text).replace(/[&<>"']/g, (character) => references[character]!);
}

const references: Record<string, string> = { '&': '&amp;', '<': '&lt;', '>': '&gt;', '"': '&quot;', "'": '&#039;' };

export function truncate(text: string | null | undefined, maxLength = 50): string {
  if (!text) return '';
  return text.length <= maxLength ? text : `${text.slice(0, maxLength - 3)}...`;
}

export function formatPhone(phone: string | null | undefined): string {
  const digits = (phone ?? '').replace(/\D/g, '');
  if (digits.length !== 10) return phone ?? '';
  return `(${digits.slice(0, 3)}) ${digits.slice(3, 6)}-${digits.slice(6)}`;
}

export function capitalize(text: string | null | undefined): string {
  return (text ?? '')
    .split(' ')
    .map((word) => word.slice(0, 1).toUpperCase() + word.slice(1).toLowerCase())
    .join(' ');
}

/** '1.5 KB'. */
export function formatFileSize(bytes: number): string {
  const units = ['Bytes', 'KB', 'MB', 'GB'];
  let size = bytes;
  let unit = 0;
  while (size >= 1_024 && unit < units.length - 1) {
    size /= 1_024;
    unit += 1;
  }
  return `${Number(size.toFixed(2))} ${units[unit]}`;
}
