// Finds the SQL statements that stand in the code as constant text. Code that several kinds of record share puts their
// tables and columns in (`${kind.table}`): such a statement is found once for each kind.
import { join, resolve } from 'node:path';
import {
  isBindingElement,
  isFunctionLike,
  isIdentifier,
  isImportDeclaration,
  isNamedImports,
  isNoSubstitutionTemplateLiteral,
  isObjectBindingPattern,
  isObjectLiteralExpression,
  isPropertyAccessExpression,
  isPropertyAssignment,
  isStringLiteral,
  isTemplateExpression,
  isTemplateSpan,
  isVariableDeclaration,
  type Node,
  type ObjectLiteralExpression,
  type SourceFile,
  type TemplateExpression,
} from 'typescript/ast';
import { API, type Checker, type Type } from 'typescript/sync';

const configuration = join(import.meta.dirname, '../../tsconfig.server.json');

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
    const { options } = api.parseConfigFile(configuration);
    const program = api.createProgram(files, options);
    const { checker } = program.getProject();
    const modules = new Map(files.map((file) => [file, readModule(program.getSourceFile(file)!)]));
    const code: Code = { modules, checker, kinds: findKinds(modules, checker) };
    return [...modules].flatMap(([file, module]) => statementsOf(file, module, code));
  } finally {
    api.close();
  }
}

interface Code {
  modules: Map<string, Module>;
  checker: Checker;
  kinds: Kinds;
}

interface Module {
  source: SourceFile;
  /** What stands behind `const name =`. */
  constants: Map<string, Node>;
  /** Local name, and where it comes from. */
  imports: Map<string, { from: string; name: string }>;
  /** Names that templates put in. */
  parts: Set<string>;
  /** The same of properties, such as `table` for `kind.table`. */
  properties: Set<string>;
}

/** A constant that describes one kind of record. */
interface Kind {
  literal: ObjectLiteralExpression;
  module: Module;
}

/** The constants of each type, by the id of its symbol. */
type Kinds = Map<number, Kind[]>;

function readModule(source: SourceFile): Module {
  const module: Module = { source, constants: new Map(), imports: new Map(), parts: new Set(), properties: new Set() };
  visit(source, (node) => {
    if (isVariableDeclaration(node) && isIdentifier(node.name) && node.initializer) {
      module.constants.set(node.name.text, node.initializer);
    } else if (isTemplateSpan(node) && isIdentifier(node.expression)) {
      module.parts.add(node.expression.text);
    } else if (isTemplateSpan(node) && isPropertyAccessExpression(node.expression)) {
      module.properties.add(node.expression.name.text);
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

function findKinds(modules: Map<string, Module>, checker: Checker): Kinds {
  const kinds: Kinds = new Map();
  const wanted = new Set([...modules.values()].flatMap((module) => [...module.parts, ...module.properties]));
  // Each question to the compiler is a trip to its process, so it is asked about likely constants only.
  const isLikely = (node: ObjectLiteralExpression) =>
    node.properties.some((property) => isPropertyAssignment(property) && wanted.has(property.name.getText()));
  for (const module of modules.values()) {
    const see = (node: Node): void => {
      if (isFunctionLike(node)) return;
      if (isObjectLiteralExpression(node) && isLikely(node)) {
        const type = symbolId(checker.getContextualType(node));
        if (type !== undefined) kinds.set(type, [...(kinds.get(type) ?? []), { literal: node, module }]);
      }
      node.forEachChild(see);
    };
    see(module.source);
  }
  return kinds;
}

function statementsOf(file: string, module: Module, code: Code): SqlStatement[] {
  const parts = new Set([...module.parts].map((name) => module.constants.get(name)));
  for (const other of code.modules.values()) {
    for (const [local, { from, name }] of other.imports) {
      if (from === file && other.parts.has(local)) parts.add(module.constants.get(name));
    }
  }
  const found: SqlStatement[] = [];
  visit(module.source, (node) => {
    if (parts.has(node)) return;
    const constant = constantText(node, module, code);
    const texts = constant === null && isTemplateExpression(node) ? textsByKind(node, module, code) : [constant ?? ''];
    const statements = new Set(texts.filter((text) => beginsStatement.test(text)));
    if (statements.size === 0) return;
    const line = module.source.text.slice(0, node.getStart(module.source)).split('\n').length;
    for (const text of statements) found.push({ file, line, text });
  });
  return found;
}

/** The text that a literal, a template or a constant's name stands for; null when only running the code tells. */
function constantText(node: Node | undefined, module: Module, code: Code): string | null {
  if (!node) return null;
  if (isStringLiteral(node) || isNoSubstitutionTemplateLiteral(node)) return node.text;
  if (!isTemplateExpression(node)) return null;
  return fillTemplate(node, (part) => namedText(part, module, code));
}

function fillTemplate(template: TemplateExpression, textOf: (part: Node) => string | null): string | null {
  let text = template.head.text;
  for (const { expression, literal } of template.templateSpans) {
    const part = textOf(expression);
    if (part === null) return null;
    text += part + literal.text;
  }
  return text;
}

function namedText(part: Node, module: Module, code: Code): string | null {
  const constant = isIdentifier(part) ? findConstant(part.text, module, code) : null;
  return constant && constantText(constant.node, constant.module, code);
}

function findConstant(name: string, module: Module, code: Code): { node: Node; module: Module } | null {
  const imported = module.imports.get(name);
  const origin = imported && code.modules.get(imported.from);
  if (imported) return origin ? findConstant(imported.name, origin, code) : null;
  const node = module.constants.get(name);
  return node ? { node, module } : null;
}

/** The template once for each kind of record that its function serves; nothing where other parts are unknown, too. */
function textsByKind(template: TemplateExpression, module: Module, code: Code): string[] {
  if (!/^\s*(SELECT|WITH|INSERT|UPDATE|DELETE|MERGE)\s/.test(template.head.text)) return [];
  const owners = new Map<string, Kind[]>();
  for (const { expression } of template.templateSpans) {
    if (namedText(expression, module, code) !== null) continue;
    const property = findProperty(expression, code.checker);
    if (property) owners.set(property.owner, code.kinds.get(property.type) ?? []);
  }
  // Parts of one owner are always those of the same kind.
  let choices: Map<string, Kind>[] = [new Map()];
  for (const [owner, kinds] of owners)
    choices = choices.flatMap((choice) => kinds.map((kind) => new Map([...choice, [owner, kind]])));
  return choices
    .map((choice) =>
      fillTemplate(template, (part) => {
        const text = namedText(part, module, code);
        const property = text === null ? findProperty(part, code.checker) : null;
        const kind = property && choice.get(property.owner);
        return kind ? textOfProperty(kind.literal, property.path, kind.module, code) : text;
      }),
    )
    .filter((text) => text !== null);
}

/** `kind.party.table`, or `table` of a parameter `{ table }: Kind`: whose property that is, and of which type. */
function findProperty(node: Node, checker: Checker): { owner: string; type: number; path: string[] } | null {
  const path: string[] = [];
  let root = node;
  for (; isPropertyAccessExpression(root); root = root.expression) path.unshift(root.name.text);
  if (!isIdentifier(root)) return null;
  const declaration = checker.getSymbolAtLocation(root)?.valueDeclaration?.resolve();
  if (!declaration) return null;
  const isTakenOut = isBindingElement(declaration) && isObjectBindingPattern(declaration.parent);
  if (isTakenOut) path.unshift(((declaration.propertyName ?? declaration.name) as { text: string }).text);
  const owner = isTakenOut ? declaration.parent.parent : declaration;
  const type = symbolId(checker.getTypeAtLocation(isTakenOut ? owner : root));
  return type === undefined || path.length === 0 ? null : { owner: String(owner.pos), type, path };
}

function textOfProperty(object: Node, [name, ...rest]: string[], module: Module, code: Code): string | null {
  if (!isObjectLiteralExpression(object)) return null;
  const property = object.properties.filter(isPropertyAssignment).find((each) => each.name.getText() === name);
  if (!property) return null;
  const value = property.initializer;
  const found = isIdentifier(value) ? findConstant(value.text, module, code) : { node: value, module };
  if (!found) return null;
  return rest.length > 0
    ? textOfProperty(found.node, rest, found.module, code)
    : constantText(found.node, found.module, code);
}

function symbolId(type: Type | undefined): number | undefined {
  return type?.getSymbol()?.id;
}

function visit(node: Node, see: (node: Node) => void): void {
  see(node);
  node.forEachChild((child) => visit(child, see));
}
