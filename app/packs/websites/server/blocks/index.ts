import type { CatalogEntry } from '../../shared/website.ts';
import { club } from './club.ts';
import { creator } from './creator.ts';
import { general } from './general.ts';
import { homes } from './homes.ts';
import type { BlockKind } from './kind.ts';

/** Every kind of block, by the key that a stored block holds. */
export const BLOCKS: ReadonlyMap<string, BlockKind> = new Map(Object.entries({ ...general, ...club, ...homes, ...creator }));

/** The headings under which the builder lists them, in their order. */
export const GROUPS: readonly string[] = ['Basics', 'Contact', 'Club', 'Real estate', 'Creator'];

export function catalog(installedTypes: readonly string[]): CatalogEntry[] {
  const installed = new Set(installedTypes);
  return [...BLOCKS].map(([kind, { label, desc, group, hint = '', form, fields, defaults = {}, needs = [] }]): CatalogEntry => {
    return {
      kind,
      label,
      desc,
      group,
      hint,
      form: form ?? '',
      fields,
      defaults,
      needs,
      available: needs.every((type) => installed.has(type)),
    };
  });
}
