import { _ZV_FILE_KINDS, _zvFileKind } from './file-kind.ts';
import { unmatchedKey, type FileEntry, type GroupHead } from './files.ts';

/** What tells two versions of one document apart. Each goes once, in this order. */
const markers = [
  / ?\(\d{1,3}\) ?$/,
  /[ -]*\b(v|ver|version)[ .]?\d{1,3}(\.\d{1,3})? ?$/,
  /[ -]*\bcopy( ?\d+)?$/,
  /[ -]*\b(final|draft|latest|new|old|rev|revised)$/,
  // Only what can be a day: two invoices may differ in just such a number.
  /[ -]*(?<!\d)(19|20)\d\d([- .]?)(0[1-9]|1[0-2])\2(0[1-9]|[12]\d|3[01])$/,
  // After a day stands the time, as on the screenshots and photos of one morning.
  /[ -]*(?<!\d|\d[- .]\d\d?[- .]\d+\D.*)(0?[1-9]|[12]\d|3[01])([- .])(0?[1-9]|[12]\d|3[01])\2(19|20)?\d\d$/,
];

/** The name that the versions of one document share. */
export function _zvFileBase(name: string): string {
  const words = name
    .normalize()
    .replace(/(?<=.)\.[^.]*$/, '')
    .toLowerCase()
    .replace(/[_\s]+/g, ' ');
  return markers.reduce((left, marker) => left.replace(marker, ''), words).trim() || name.toLowerCase();
}

/** The versions of one document. */
export interface Stack {
  id: string;
  newest: FileEntry;
  /** The newest first. */
  older: FileEntry[];
}
export interface KindBranch {
  k: string;
  label: string;
  /** Older versions too. */
  count: number;
  stacks: Stack[];
}

const names = new Intl.Collator(undefined, { sensitivity: 'base', numeric: true });
const newestFirst = (a: FileEntry, b: FileEntry): number => Number(b.at > a.at) - Number(b.at < a.at);

function orderOf(sort: string): (a: FileEntry, b: FileEntry) => number {
  if (sort === 'name' || sort === 'type') return (a, b) => names.compare(a.name, b.name);
  return sort === 'size' ? (a, b) => (b.size ?? 0) - (a.size ?? 0) : newestFirst;
}

/** Tells the stack of each file. What one mail brought are several files, however alike their names: photos sent together are numbered. */
function stackOf(): (file: FileEntry) => string {
  const brought = new Map<string, number>();
  return ({ name, emailId }) => {
    const base = _zvFileBase(name);
    const alike = emailId ? (brought.get(emailId + base) ?? 0) : 0;
    if (emailId) brought.set(emailId + base, alike + 1);
    return alike ? `${base}|${alike}` : base;
  };
}

/** Files by their kind, and within it in stacks of versions; `sort` is `type`, `name`, `size`, or else by date. */
export function _inboxFilesTree(entries: readonly FileEntry[], sort = ''): KindBranch[] {
  const byKind = Map.groupBy(entries, ({ name }) => _zvFileKind(name).k);
  const order = orderOf(sort);
  const branches = _ZV_FILE_KINDS.flatMap(({ k, label }) => {
    const files = byKind.get(k) ?? [];
    const stacks = [...Map.groupBy(files, stackOf())].map(([key, all]): Stack => {
      const [newest, ...older] = all.sort(newestFirst);
      return { id: `${k}|${key}`, newest: newest!, older };
    });
    return files.length ? { k, label, count: files.length, stacks: stacks.sort((a, b) => order(a.newest, b.newest)) } : [];
  });
  return sort === 'type' ? branches.sort((a, b) => names.compare(a.label, b.label)) : branches;
}

/** The keys of groups as the landing lists them; `mode` is `az`, `za`, `count`, or else the newest first. */
export function _inboxFilesSortOrder(byCo: { readonly [key: string]: GroupHead }, keys: readonly string[], mode: string): string[] {
  function compare(a: GroupHead, b: GroupHead): number {
    const first =
      mode === 'count' ? b.count - a.count : mode === 'az' || mode === 'za' ? 0 : Number(b.latest > a.latest) - Number(b.latest < a.latest);
    return (
      Number(a.key === unmatchedKey) - Number(b.key === unmatchedKey) || first || names.compare(a.name, b.name) * (mode === 'za' ? -1 : 1)
    );
  }
  return keys.toSorted((a, b) => compare(byCo[a]!, byCo[b]!));
}

/** A file's time for its row, and for the pointer; both empty when it has none. */
export function _zvFileWhen(at: string, now: Date = new Date()): { short: string; full: string } {
  const time = new Date(at);
  if (Number.isNaN(time.getTime())) return { short: '', full: '' };
  const day = time.toLocaleDateString(undefined, { month: 'short', day: 'numeric' });
  return {
    short: time.getFullYear() === now.getFullYear() ? day : `${day} ${time.getFullYear()}`,
    full: time.toLocaleString(undefined, {
      weekday: 'short',
      month: 'long',
      day: 'numeric',
      year: 'numeric',
      hour: 'numeric',
      minute: '2-digit',
    }),
  };
}

export function _formatBytes(bytes: number): string {
  if (bytes < 1024) return `${bytes} B`;
  if (bytes < 1024 ** 2) return `${Math.round(bytes / 1024)} KB`;
  return bytes < 1024 ** 3 ? `${(bytes / 1024 ** 2).toFixed(1)} MB` : `${(bytes / 1024 ** 3).toFixed(1)} GB`;
}
