import { globSync, readFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { parseSync, type ESTree, type Plugin } from 'vite';

const moduleId = 'virtual:second-half-names';

/** A module's exports, and for each whether it is a function. */
type Exports = Map<string, boolean>;

function nameOf(node: ESTree.ModuleExportName): string {
  return node.type === 'Literal' ? node.value : node.name;
}

function isFunction({ id, init }: ESTree.VariableDeclarator): boolean {
  const declared = (id as { typeAnnotation?: ESTree.TSTypeAnnotation | null }).typeAnnotation?.typeAnnotation.type;
  return declared === 'TSFunctionType' || init?.type === 'ArrowFunctionExpression' || init?.type === 'FunctionExpression';
}

/** Reads the modules of the app under `root`, each once. */
export function exportReader(root: string): { exportsOf(file: string): Exports; exposedBy(secondHalf: string): string[] } {
  const known = new Map<string, Exports>();
  const statementsOf = (file: string): ESTree.Program['body'] => parseSync(file, readFileSync(file, 'utf8')).program.body;
  const pathOf = (name: string, from: string): string =>
    name.startsWith('#') ? join(root, 'app', name.slice(1)) : join(dirname(from), name);

  function exportsOf(file: string): Exports {
    const found = known.get(file) ?? new Map<string, boolean>();
    if (known.has(file)) return found;
    known.set(file, found);
    /** What each name in the file stands for; imports are followed only when they are exported again. */
    const local = new Map<string, () => boolean>();
    const from = (source: string, name: string) => () => /^[.#]/.test(source) && exportsOf(pathOf(source, file)).get(name) === true;
    const exported: [name: string, tell: () => boolean][] = [];
    for (const statement of statementsOf(file)) {
      const isExport = statement.type === 'ExportNamedDeclaration' && statement.exportKind !== 'type';
      const declared = isExport ? statement.declaration : statement;
      const declare = (name: string, callable: boolean): void => {
        local.set(name, () => callable);
        if (isExport) exported.push([name, () => callable]);
      };
      if (declared?.type === 'FunctionDeclaration' && declared.id) declare(declared.id.name, true);
      if (declared?.type === 'VariableDeclaration') {
        for (const one of declared.declarations) if (one.id.type === 'Identifier') declare(one.id.name, isFunction(one));
      }
      if (statement.type === 'ImportDeclaration') {
        for (const one of statement.specifiers) {
          if (one.type === 'ImportSpecifier') local.set(one.local.name, from(statement.source.value, nameOf(one.imported)));
        }
      }
      if (statement.type === 'ExportAllDeclaration' && statement.exportKind !== 'type' && !statement.exported) {
        for (const [name, callable] of exportsOf(pathOf(statement.source.value, file))) found.set(name, callable);
      }
      for (const one of isExport ? statement.specifiers.filter(({ exportKind }) => exportKind !== 'type') : []) {
        const source = isExport && statement.source?.value;
        exported.push([nameOf(one.exported), source ? from(source, nameOf(one.local)) : () => local.get(nameOf(one.local))?.() === true]);
      }
    }
    for (const [name, tell] of exported) found.set(name, tell());
    return found;
  }

  /** The functions of the modules that a second half imports whole, as it does with its `handlers.ts`. */
  function exposedBy(secondHalf: string): string[] {
    return statementsOf(secondHalf)
      .filter((statement) => statement.type === 'ImportDeclaration')
      .filter(({ importKind, specifiers }) => importKind !== 'type' && specifiers[0]?.type === 'ImportNamespaceSpecifier')
      .flatMap(({ source }) => [...exportsOf(pathOf(source.value, secondHalf))])
      .flatMap(([name, callable]) => (callable ? name : []));
  }
  return { exportsOf, exposedBy };
}

/** Gives the page the names of the functions that come with its second half, so that they can be called from the start. */
export function secondHalfNames(root: string): Plugin {
  return {
    name: 'second-half-names',
    resolveId: (id) => (id === moduleId ? `\0${moduleId}` : undefined),
    load(id) {
      if (id !== `\0${moduleId}`) return undefined;
      const names = globSync(join(root, 'app/*/*/page/second-half.ts')).flatMap(exportReader(root).exposedBy);
      return `export default ${JSON.stringify(names.join(' '))}.split(' ');`;
    },
  };
}
