// Finds the SQL statements that stand in the code as constant text.
import { resolve } from 'node:path';
import {
  isIdentifier,
  isImportDeclaration,
  isNamedImports,
  isNoSubstitutionTemplateLiteral,
  isStringLiteral,
  isTemplateExpression,
  isTemplateSpan,
  isVariableDeclaration,
  type Node,
  type SourceFile,
} from 'typescript/ast';
import { API } from 'typescript/sync';

export interface SqlStatement {
  file: string;
  /** The line on which the text begins, counted from 1. */
  line: number;
  text: string;
}

const beginsStatement =
  /^\s*(SELECT\s|WITH\s+(RECURSIVE\s+)?\w+|INSERT INTO\s|UPDATE\s+\w+|DELETE FROM\s|MERGE INTO\s)/;

/**
 * Every statement whose text is known without running the code: a literal, or a template whose parts are constants of
 * a module. A constant that is put into templates is a part and no statement itself.
 */
export function findSqlStatements(files: string[]): SqlStatement[] {
  const api = new API();
  try {
    const modules = new Map(files.map((file) => [file, readModule(api.createSourceFileFromFile(file).sourceFile)]));
    return [...modules].flatMap(([file, module]) => statementsOf(file, module, modules));
  } finally {
    api.close();
  }
}

interface Module {
  source: SourceFile;
  /** What stands behind `const name =`. */
  constants: Map<string, Node>;
  /** Local name, and where it comes from. */
  imports: Map<string, { from: string; name: string }>;
  /** Names that templates put in. */
  parts: Set<string>;
}

function readModule(source: SourceFile): Module {
  const module: Module = { source, constants: new Map(), imports: new Map(), parts: new Set() };
  visit(source, (node) => {
    if (isVariableDeclaration(node) && isIdentifier(node.name) && node.initializer) {
      module.constants.set(node.name.text, node.initializer);
    } else if (isTemplateSpan(node) && isIdentifier(node.expression)) {
      module.parts.add(node.expression.text);
    } else if (isImportDeclaration(node) && isStringLiteral(node.moduleSpecifier)) {
      const names = node.importClause?.namedBindings;
      if (!names || !isNamedImports(names)) return;
      const from = resolve(source.fileName, '..', node.moduleSpecifier.text);
      for (const { name, propertyName } of names.elements) {
        module.imports.set(name.text, { from, name: (propertyName ?? name).text });
      }
    }
  });
  return module;
}

function statementsOf(file: string, module: Module, modules: Map<string, Module>): SqlStatement[] {
  const parts = new Set([...module.parts].map((name) => module.constants.get(name)));
  for (const other of modules.values()) {
    for (const [local, { from, name }] of other.imports) {
      if (from === file && other.parts.has(local)) parts.add(module.constants.get(name));
    }
  }
  const found: SqlStatement[] = [];
  visit(module.source, (node) => {
    if (parts.has(node)) return;
    const text = constantText(node, module, modules);
    if (text === null || !beginsStatement.test(text)) return;
    const line = module.source.text.slice(0, node.getStart(module.source)).split('\n').length;
    found.push({ file, line, text });
  });
  return found;
}

/** The text that a literal, a template or a constant's name stands for; null when only running the code tells. */
function constantText(node: Node | undefined, module: Module, modules: Map<string, Module>): string | null {
  if (!node) return null;
  if (isStringLiteral(node) || isNoSubstitutionTemplateLiteral(node)) return node.text;
  if (!isTemplateExpression(node)) return null;
  let text = node.head.text;
  for (const { expression, literal } of node.templateSpans) {
    const part = isIdentifier(expression) ? namedText(expression.text, module, modules) : null;
    if (part === null) return null;
    text += part + literal.text;
  }
  return text;
}

function namedText(name: string, module: Module, modules: Map<string, Module>): string | null {
  const imported = module.imports.get(name);
  if (!imported) return constantText(module.constants.get(name), module, modules);
  const origin = modules.get(imported.from);
  return origin ? namedText(imported.name, origin, modules) : null;
}

function visit(node: Node, see: (node: Node) => void): void {
  see(node);
  node.forEachChild((child) => visit(child, see));
}
