// Which tables belong to the installation and which to the companies' data, from what the areas say beside their tables.
import type { SchemaSection } from '../../../frame/server/schema.ts';
import { registeredSchema } from '../../../frame/server/schema.ts';
import type { TableFacts } from '../../../frame/server/tables.ts';

export type TableCategory = 'installation' | 'company_data' | 'unknown';

export interface RegistryCheck {
  /** Whether the registry knows every table of the database. */
  valid: boolean;
  unknown: string[];
  missing: string[];
  registered: string[];
  totalInDb: number;
  totalRegistered: number;
  installationCount: number;
  companyDataCount: number;
}

/** People, roles, sessions: in no backup, and left as they are by a restore. */
export function getInstallationTables(): string[] {
  return tablesThat(({ kind }) => kind === 'installation');
}

/** All others, in the order in which they are created. */
export function getCompanyDataTables(): string[] {
  return tablesThat(({ kind }) => kind !== 'installation');
}

/** Those of the companies' data that never move with a single company. */
export function getNonTransferableTables(): string[] {
  return tablesThat(({ kind }) => kind === 'not transferable');
}

export const isInstallationTable = (name: string): boolean => getCategoryForTable(name) === 'installation';
export const isCompanyDataTable = (name: string): boolean => getCategoryForTable(name) === 'company_data';

export function getCategoryForTable(name: string): TableCategory {
  const facts = registeredTables().get(name);
  if (!facts) return 'unknown';
  return facts.kind === 'installation' ? 'installation' : 'company_data';
}

/** Compares the tables that a database holds with those that the areas create. */
export function validateTableRegistry(tablesInDatabase: readonly string[]): RegistryCheck {
  const installation = getInstallationTables();
  const companyData = getCompanyDataTables();
  const registered = [...installation, ...companyData];
  const unknown = tablesInDatabase.filter((name) => !registered.includes(name));
  return {
    valid: unknown.length === 0,
    unknown,
    missing: registered.filter((name) => !tablesInDatabase.includes(name)),
    registered,
    totalInDb: tablesInDatabase.length,
    totalRegistered: registered.length,
    installationCount: installation.length,
    companyDataCount: companyData.length,
  };
}

export function getRegistryReport() {
  const installation = getInstallationTables();
  const companyData = getCompanyDataTables();
  return {
    installation: { count: installation.length, tables: installation },
    company_data: { count: companyData.length, tables: companyData },
    total: installation.length + companyData.length,
  };
}

let known: { schema: readonly SchemaSection[]; tables: Map<string, TableFacts> } | undefined;

/** Every table that the areas create, in that order, with what they say of it. */
export function registeredTables(): ReadonlyMap<string, TableFacts> {
  const schema = registeredSchema();
  if (known?.schema !== schema) known = { schema, tables: collectTables(schema) };
  return known.tables;
}

function collectTables(schema: readonly SchemaSection[]): Map<string, TableFacts> {
  const tables = new Map<string, TableFacts>([['schema_sections', { kind: 'not transferable' }]]);
  for (const { run, tables: notes = {} } of schema) {
    const created = typeof run === 'string' ? run.matchAll(/^\s*CREATE TABLE IF NOT EXISTS (\w+)/gim) : [];
    for (const [, name] of created) tables.set(name!, tables.get(name!) ?? {});
    for (const [name, said] of Object.entries(notes)) {
      tables.set(name, addFacts(tables.get(name) ?? {}, typeof said === 'string' ? { kind: said } : said));
    }
  }
  return tables;
}

/** Later sections, also those of other areas, add columns to a table and say what these are. */
function addFacts(before: TableFacts, more: TableFacts): TableFacts {
  return {
    ...before,
    ...more,
    ids: { ...before.ids, ...more.ids },
    inCopies: { ...before.inCopies, ...more.inCopies },
    encrypted: [...(before.encrypted ?? []), ...(more.encrypted ?? [])],
    calledAs: [...(before.calledAs ?? []), ...(more.calledAs ?? [])],
  };
}

function tablesThat(fit: (facts: TableFacts) => boolean): string[] {
  return [...registeredTables()].filter(([, facts]) => fit(facts)).map(([name]) => name);
}
