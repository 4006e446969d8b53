import { _zvFileKind } from './file-kind.ts';
import type { FileEntry } from './files.ts';

/** What the head of the Files page tells of many files. */
export interface FileSum {
  n: number;
  /** How many are saved to a folder, and not only in a mail. */
  filed: number;
  latest: string;
  latestName: string;
  /** In bytes. */
  size: number;
  kinds: { [label: string]: number };
}

export const noFiles = (): FileSum => ({ n: 0, filed: 0, latest: '', latestName: '', size: 0, kinds: {} });

/** Counts one more file; of two with the same time the first stays the latest. */
export function countFile(sum: FileSum, { name, at, size = 0, docId, filed }: FileEntry): void {
  sum.n += 1;
  if (docId || filed) sum.filed += 1;
  if (at > sum.latest) Object.assign(sum, { latest: at, latestName: name });
  sum.size += Math.max(0, size);
  const { label } = _zvFileKind(name);
  sum.kinds[label] = (sum.kinds[label] ?? 0) + 1;
}

export function addSum(sum: FileSum, more: FileSum): void {
  if (more.latest > sum.latest) Object.assign(sum, { latest: more.latest, latestName: more.latestName });
  for (const key of ['n', 'filed', 'size'] as const) sum[key] += more[key];
  for (const [label, count] of Object.entries(more.kinds)) sum.kinds[label] = (sum.kinds[label] ?? 0) + count;
}
