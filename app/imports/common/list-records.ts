// Records of lists as the first phase takes them, whichever kind of file they come from.
import { unquoted } from './file-values.ts';
import type { ListRecord } from './master-lists.ts';

/** A part of what is sold together. */
export interface GroupMember {
  group_name: string;
  member_name: string;
  quantity: number;
}

export interface ReadList {
  records: ListRecord[];
  itemGroupMembers: GroupMember[];
}

export function accountRecord(path: string, number: string, type: string, further: ListRecord): ListRecord {
  const segments = path.split(':').map((segment) => segment.trim());
  return {
    account_name: segments.join(':'),
    full_account_name: path,
    name: segments.at(-1)!,
    parent_path: segments.slice(0, -1).join(':') || null,
    account_number: number || null,
    account_type: type,
    ...further,
  };
}

export interface ListedClass extends ListRecord {
  name: string;
  full_name: string;
  parent_full_name: string | null;
  is_active: boolean;
}

export function classRecord(path: string, is_active: boolean): ListedClass {
  const segments = path.split(':').map((segment) => segment.trim());
  const parent_full_name = segments.slice(0, -1).join(':') || null;
  return { name: segments.at(-1)!, full_name: path, parent_full_name, is_active };
}

export interface PersonName {
  first_name: string;
  last_name: string;
}

/** From fields of their own, where the list has them. */
export function personName(first: string, last: string, whole: string | undefined): PersonName | null {
  if (!first && !last) return splitPersonName(whole);
  return { first_name: first || last, last_name: first ? last || '-' : '-' };
}

/** 'Rivera, Ana' and 'Ana Rivera' alike; records of employees need both names. */
export function splitPersonName(written: string | null | undefined): PersonName | null {
  const name = unquoted(written ?? undefined);
  if (!name) return null;
  if (name.includes(',')) {
    const [last, first] = name.split(',').map((part) => part.trim()) as [string, string];
    return last || first ? { first_name: first || last, last_name: last || '-' } : null;
  }
  const [first, ...rest] = name.split(/\s+/);
  return { first_name: first!, last_name: rest.join(' ') || '-' };
}
