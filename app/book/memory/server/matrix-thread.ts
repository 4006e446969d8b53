import { parentPort, workerData } from 'node:worker_threads';
import Database from 'better-sqlite3';
import { ownOrg } from '../shared/memory.ts';
import type { Near, NearAnswer, NearQuestion, Scope } from './nearest.ts';

/** The vectors of one model, row after row. */
interface Matrix {
  model: string;
  version: number;
  dims: number;
  mat: Int8Array;
  meta: { id: number; companyId: string; length: number }[];
}
let kept: Matrix | undefined;

function dot(row: Int8Array, other: ArrayLike<number>): number {
  let sum = 0;
  for (let at = 0; at < row.length; at += 1) sum += row[at]! * other[at]!;
  return sum;
}

/** A stored vector, as numbers again. */
const blobToVec = (vec: Buffer): Int8Array => new Int8Array(vec.buffer, vec.byteOffset, vec.length);

/** One row at a time, straight into an array that is sized once. A row of another length is left out. */
function _loadMatrix(model: string, version: number, dims: number): Matrix {
  const db = new Database(workerData as string, { readonly: true });
  try {
    db.exec('BEGIN');
    const rows = db.prepare<[string], number | null>('SELECT sum(passages) FROM _memory_count WHERE model = ?').pluck().get(model) ?? 0;
    const matrix: Matrix = { model, version, dims, mat: new Int8Array(rows * dims), meta: [] };
    const stored = db.prepare<[string], { id: number; companyId: string; vec: Buffer }>(
      'SELECT id, companyId, vec FROM _memory WHERE model = ?',
    );
    for (const { id, companyId, vec } of stored.iterate(model)) {
      if (vec.length !== dims) continue;
      const row = blobToVec(vec);
      matrix.mat.set(row, matrix.meta.length * dims);
      matrix.meta.push({ id, companyId, length: Math.sqrt(dot(row, row)) || 1 });
    }
    return matrix;
  } finally {
    db.close();
  }
}

function isIn(companyId: string, { account, otherThan }: Scope): boolean {
  if (account !== undefined) return companyId === account;
  return otherThan === undefined || ![otherThan, ownOrg, ''].includes(companyId);
}

/** The vectors of a model as they now stand: those that were loaded last, unless something was written since. */
function _ensureCache(model: string, version: number, dims: number): Matrix {
  if (kept?.model === model && kept.version === version && kept.dims === dims) return kept;
  // Two of them might not fit into memory.
  kept = undefined;
  return (kept = _loadMatrix(model, version, dims));
}

function nearest({ model, version, vector, scope, most }: NearQuestion): Near[] {
  const { mat, meta, dims } = _ensureCache(model, version, vector.length);
  const size = Math.hypot(...vector) || 1;
  const found: Near[] = [];
  for (const [at, { id, companyId, length }] of meta.entries()) {
    const score = isIn(companyId, scope) ? dot(mat.subarray(at * dims, (at + 1) * dims), vector) / length / size : 0;
    if (score > 0) found.push({ id, score: Math.min(score, 1) });
  }
  return found.sort((a, b) => b.score - a.score).slice(0, most);
}

parentPort?.on('message', (question: NearQuestion) => {
  try {
    parentPort?.postMessage({ found: nearest(question) } satisfies NearAnswer);
  } catch (error) {
    parentPort?.postMessage({ error: String(error) } satisfies NearAnswer);
  }
});
