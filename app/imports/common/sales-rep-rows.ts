// The sales reps of a file, as a list that QuickBooks Desktop exports or as a table.
import { columnFinder, mostRowsAbove } from './file-values.ts';

/**
 * Reads sales reps from either of two sources into the same shape, along with a report of what was
 * recognised on the way. The IIF reader goes through the text line by line, and a heading line
 * sets the columns for the data lines after it. The table reader takes rows that are already split
 * and finds its columns by a list of accepted headings. Both leave out reps without a name.
 */
export interface ImportedRep {
  name: string;
  initials: string | null;
  rep_type: string | null;
  email: string | null;
  phone: string | null;
  default_commission_percent: number | null;
  is_active: boolean;
}

export interface DetectedReps {
  format: 'iif' | 'csv';
  salesrep_header_found: boolean;
  /** In the order of the file. */
  all_iif_headers_seen: string[];
  salesrep_data_lines: number;
  salesrep_header_columns: string[];
}

export interface ReadReps {
  reps: ImportedRep[];
  detected: DetectedReps;
}

const isYes = (text: string | undefined): boolean => ['Y', '1', 'TRUE'].includes((text ?? '').toUpperCase());

export function readIIFReps(text: string): ReadReps {
  const reps: ImportedRep[] = [];
  const headers: string[] = [];
  let columns: string[] = [];
  let dataLines = 0;
  for (const line of text.split(/\r?\n/)) {
    if (line.trim() === '') continue;
    const cells = line.split('\t').map(unquote);
    const tag = cells[0]!.toUpperCase();
    if (tag.startsWith('!')) headers.push(tag);
    // The tag cell is dropped here, so columns are one place behind the cells of a data line.
    if (tag === '!SALESREP') columns = cells.map((cell) => cell.toLowerCase()).filter((cell) => !cell.startsWith('!'));
    if (tag !== 'SALESREP') continue;
    dataLines += 1;
    // With !SALESREP, NAME, INITS the columns are name and inits; inits has index 1 and its value
    // is in cells[2].
    const at = (name: string) => cells[columns.indexOf(name) + 1] ?? '';
    // The check with includes is needed because an unknown name has index -1, and -1 + 1 would
    // return the tag itself. The first name with a value wins.
    const field = (...names: string[]) => names.map((name) => (columns.includes(name) ? at(name) : '')).find(Boolean);
    const name = field('name', 'salesrep name', 'fullname');
    if (!name) continue;
    const further = { rep_type: null, email: null, phone: null, default_commission_percent: null };
    // The file marks hidden reps, so the flag is turned round; without a hidden column a rep
    // counts as active.
    reps.push({ name, initials: field('inits', 'initials') ?? null, ...further, is_active: !isYes(field('hidden')) });
  }
  return {
    reps,
    detected: {
      format: 'iif',
      salesrep_header_found: headers.includes('!SALESREP'),
      all_iif_headers_seen: headers,
      salesrep_data_lines: dataLines,
      salesrep_header_columns: columns,
    },
  };
}

function unquote(cell: string): string {
  const text = cell.trim();
  // The length check keeps a lone quote from being taken for both ends of a quoted cell.
  return text.length > 1 && text.startsWith('"') && text.endsWith('"')
    ? text.slice(1, -1).replaceAll('""', '"').trim()
    : text;
}

/**
 * The names under name also decide which row is the heading row.
 */
const headings = {
  initials: ['initials', 'inits'],
  rep_type: ['type', 'rep type', 'sales rep type'],
  email: ['email', 'e-mail', 'email address'],
  phone: ['phone', 'phone number', 'telephone'],
  commission: ['commission %', 'commission', 'commission percent', 'default commission'],
  active: ['active', 'active status', 'status'],
  name: ['sales rep', 'name', 'sales rep name', 'rep', 'rep name', 'salesperson'],
};

export function readTableReps(rows: readonly (readonly string[])[]): ReadReps {
  const top = rows
    .slice(0, mostRowsAbove)
    .findIndex((cells) => cells.some((cell) => headings.name.includes(cell.toLowerCase())));
  const [header = [], ...body] = top < 0 ? [] : rows.slice(top);
  const find = columnFinder(header.filter((cell) => cell !== ''));
  // '\0' stands for a heading that wasn't found. An empty string could match a blank heading cell
  // and give that column's place instead of -1.
  const places = new Map(
    Object.entries(headings).map(([field, names]) => [field, header.indexOf(find(names) ?? '\0')]),
  );
  const reps = body.flatMap((cells): ImportedRep[] => {
    const at = (field: keyof typeof headings) => (cells[places.get(field)!] ?? '').trim();
    // '12,5 %' becomes '12.5 %' and then 12.5, as parseFloat stops at the first character that
    // doesn't fit. An empty cell gives NaN, which is stored as null.
    const percent = Number.parseFloat(at('commission').replace(',', '.'));
    if (at('name') === '') return [];
    return [
      {
        name: at('name'),
        initials: at('initials') || null,
        rep_type: at('rep_type') || null,
        email: at('email') || null,
        phone: at('phone') || null,
        default_commission_percent: Number.isNaN(percent) ? null : percent,
        is_active: !/^(n|no|0|false|inactive|not-?active)$/i.test(at('active')),
      },
    ];
  });
  const none = { salesrep_header_found: false, all_iif_headers_seen: [], salesrep_header_columns: [] };
  return { reps, detected: { format: 'csv', ...none, salesrep_data_lines: 0 } };
}
