// Signs changes and checks a zone's history. Every install must come to the same texts and hashes.
import { constants, createHash, sign, verify } from 'node:crypto';
import { counted } from '#core/shared/counted.ts';
import type { Author, Chain, ChainCheck, Change, Heads, Log, LogCheck, SignedChange } from '../shared/change.ts';

const pss = { padding: constants.RSA_PKCS1_PSS_PADDING, saltLength: 32 };

export const cannotSign = 'this computer cannot sign yet (its key is locked or missing)';

export function sha256(data: string | Uint8Array): string {
  return createHash('sha256').update(data).digest('hex');
}

/** JSON without blanks and with sorted keys (RFC 8785). */
export function canon(value: unknown): string {
  if (Array.isArray(value)) return `[${Array.from(value, canon).join(',')}]`;
  if (typeof value !== 'object' || !value) return JSON.stringify(value) ?? 'null';
  const present = Object.entries(value).filter(([, inner]) => inner !== undefined);
  present.sort(([a], [b]) => (a < b ? -1 : 1));
  return `{${present.map(([key, inner]) => `${JSON.stringify(key)}:${canon(inner)}`).join(',')}}`;
}

const body = (change: Change): Buffer => Buffer.from(canon({ ...change, sig: undefined }));

export function hashOp(change: Change): string {
  return sha256(canon(change));
}

export function termsHash(title: string, text: string): string {
  return sha256(canon({ title, text }));
}

export function authorKey({ author }: Pick<SignedChange, 'author'>): string {
  return `${author.email}|${author.installId}`;
}

/** The order of a history. It compares code units, since a language's own order differs between computers. */
export function inOrder(a: Change, b: Change): number {
  const [first, second] = a.at === b.at ? [a.opId, b.opId] : [a.at, b.at];
  return Number(first > second) - Number(first < second);
}

/** Makes the change a signed one, in place, and gives the chain that ends in it. */
export function signOp(change: Change, key: string | undefined, chain: Chain | undefined, zoneId: string, author: Author): Chain {
  if (!key) throw new Error(cannotSign);
  const seq = (chain?.seq ?? 0) + 1;
  Object.assign(change, {
    zoneId,
    author: { email: author.email.toLowerCase(), installId: author.installId },
    seq,
    prev: chain?.head ?? '',
  });
  Object.assign(change, { sig: sign('sha256', body(change), { key, ...pss }).toString('base64') });
  return { seq, head: hashOp(change) };
}

export function sigOk(change: SignedChange, key: string): boolean {
  try {
    return verify('sha256', body(change), { key, ...pss }, Buffer.from(change.sig, 'base64'));
  } catch {
    return false;
  }
}

export interface CheckOptions {
  /** Empty for a computer that is not known; its changes are not held against it. */
  pubOf?: (author: Author) => string;
  verifies?: typeof sigOk;
}

function chainsOf(log: Log): Map<string, SignedChange[]> {
  return Map.groupBy(
    Object.values(log).filter((change) => change?.author),
    authorKey,
  );
}

function checkChain(changes: SignedChange[], { pubOf, verifies = sigOk }: CheckOptions): ChainCheck {
  const sorted = changes.toSorted((a, b) => a.seq - b.seq);
  const [{ author }, last] = [sorted[0]!, sorted.at(-1)!];
  const hashes = new Map<number, string>();
  let forks = 0;
  for (const change of sorted) {
    const hash = hashOp(change);
    if ((hashes.get(change.seq) ?? hash) !== hash) forks += 1;
    hashes.set(change.seq, hash);
  }
  const pub = pubOf?.(author);
  return {
    ...author,
    name: last.name,
    count: hashes.size,
    missing: Math.max(0, last.seq - hashes.size),
    broken: sorted.filter(({ seq, prev }) => (seq === 1 ? prev : (hashes.get(seq - 1) ?? prev) !== prev)).length,
    forks,
    unsigned: pub ? sorted.filter((change) => !verifies(change, pub)).length : 0,
  };
}

function problemsOf({ name, email, missing, broken, forks, unsigned }: ChainCheck): string[] {
  return [
    missing && `${counted(missing, 'change')} missing from this copy`,
    broken && `${counted(broken, 'link')} do not match`,
    forks && 'two different changes under one number',
    unsigned && `${counted(unsigned, 'signature')} do not check`,
  ].flatMap((problem) => (problem ? `${name || email}: ${problem}` : []));
}

export function checkLog(log: Log, options: CheckOptions = {}): LogCheck {
  const chains = [...chainsOf(log).values()];
  const people = chains.map((changes) => checkChain(changes, options));
  const problems = people.flatMap(problemsOf);
  const bad = people.reduce((sum, { forks, broken, unsigned }) => sum + forks + broken + unsigned, 0);
  return { ok: !problems.length, total: chains.flat().length, people, problems, bad };
}

export function headsOf(log: Log): Heads {
  return Object.fromEntries([...chainsOf(log)].map(([key, changes]) => [key, changes.reduce((most, { seq }) => Math.max(most, seq), 0)]));
}

/** The numbers that the log lacks, by author key; nothing when it is whole. */
export function missingOf(log: Log, heads: Heads = {}, cap = 500): Record<string, number[]> | undefined {
  const [chains, own] = [chainsOf(log), headsOf(log)];
  const missing: Record<string, number[]> = {};
  let room = cap;
  for (const [key, head] of Object.entries({ ...heads, ...own })) {
    const held = new Set(chains.get(key)?.map(({ seq }) => seq));
    const highest = Math.max(head, heads[key] ?? 0);
    const numbers: number[] = [];
    for (let seq = 1; seq <= highest && numbers.length < room; seq += 1) if (!held.has(seq)) numbers.push(seq);
    if (numbers.length) missing[key] = numbers;
    room -= numbers.length;
  }
  return room < cap ? missing : undefined;
}
