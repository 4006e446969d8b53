import { kept } from '#core/page/kept.ts';
import { on } from '#core/page/handlers.ts';
import type { FileSum } from '../../shared/file-sum.ts';
import { _zvFileKey, type FileEntry, type FileGroup, type GroupHead } from '../../shared/files.ts';

export interface FilesState {
  /** The landing's groups, without their files. */
  _inboxFilesGroups?: { byCo: { [key: string]: GroupHead }; order: string[]; total: number; sum: FileSum };
  /** The groups that were opened, on the Files page or in an account's card. */
  _zvFilesGroups: { [key: string]: FileGroup };
  /** The ids of the accounts that were put away. */
  _zvFilesArchived: string[];
  /** The file that is open in the viewer. */
  _zvFilesSelKey: string;
  /** The files that are selected, and where a range of them starts. */
  _zvFilesSel: Set<string>;
  _zvFilesSelAnchor: string;
  /** The stacks whose older versions show. */
  _zvFilesOpenVers: Set<string>;
  /** The category that the tree is narrowed to, empty for all, and the group whose tree it is. */
  category: string;
  categoryIn: string;
  /** How many rows a long section shows, once the user asked for more. */
  shown: Map<string, number>;
}
export const files: FilesState = {
  _zvFilesGroups: {},
  _zvFilesArchived: [],
  _zvFilesSelKey: '',
  _zvFilesSel: new Set(),
  _zvFilesSelAnchor: '',
  _zvFilesOpenVers: new Set(),
  category: '',
  categoryIn: '',
  shown: new Map(),
};

export const stored = { landing: 'zovira_files_sort', view: 'zovira_files_view', sort: 'zovira_files_tree_sort' } as const;
export const _inboxFilesSort = (): string => kept(stored.landing) ?? '';
export const _zvFilesView = (): string => kept(stored.view) ?? 'list';
export const _zvFilesSort = (): string => kept(stored.sort) ?? '';
export const _zvFilesCat = ({ key }: Pick<GroupHead, 'key'>): string => (files.categoryIn === key ? files.category : '');

/** The element of this id that is on screen: a page that was left may hold another. */
export function _zvFilesEl(id: string): HTMLElement | undefined {
  return [...document.querySelectorAll<HTMLElement>(`[id="${id}"]`)].find((one) => one.checkVisibility());
}

export function _zvFilesGroupOn(): FileGroup | undefined {
  return files._zvFilesGroups[_zvFilesEl('zvFilesSplit')?.dataset['group'] ?? ''];
}

/** A file with its group: in the one on screen first, then in any that was opened. */
export function _zvFilesFindAnywhere(key: string): { group: FileGroup; file: FileEntry } | undefined {
  for (const group of [_zvFilesGroupOn(), ...Object.values(files._zvFilesGroups)]) {
    const file = group?.files.find((one) => _zvFileKey(one) === key);
    if (group && file) return { group, file };
  }
  return undefined;
}
export const _zvFilesFind = (key: string): FileEntry | undefined => _zvFilesFindAnywhere(key)?.file;

export const folderName = (id: string): string => files._inboxFilesGroups?.byCo[`f:${id}`]?.name ?? 'the folder';
export const openKey = (): string => on._inboxFilesOpenKey;

const firstShown = 120;

/** The first items of a section, and how many are left out. */
export function firstOf<Item>(section: string, items: readonly Item[]): [first: Item[], more: number] {
  const first = items.slice(0, files.shown.get(section) ?? firstShown);
  return [first, items.length - first.length];
}
export function showMore(section: string): void {
  files.shown.set(section, (files.shown.get(section) ?? firstShown) * 3);
}
