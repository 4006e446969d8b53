// Agreements are never stored: each install replays them from the signed history.
import { counted } from '#core/shared/counted.ts';
import type { Agreement, Log, SignedChange } from '../shared/change.ts';
import { inOrder, termsHash } from './ledger.ts';

const mostNeeded = 50;

function proposed({ agreeId = '', title = '', text = '', need: named, author, name, at }: SignedChange, everyone: string[]): Agreement {
  const need = Array.isArray(named) && named.length ? named.slice(0, mostNeeded).map((address) => String(address).toLowerCase()) : '*';
  const needList = [...new Set(need === '*' ? everyone : need)];
  return {
    id: agreeId,
    title,
    text,
    by: author.email.toLowerCase(),
    byName: name,
    at,
    need,
    version: 1,
    hash: termsHash(title, text),
    signs: {},
    lockedAt: '',
    history: [{ at, by: name, did: 'proposed' }],
    needList,
    signedCount: 0,
    needCount: needList.length,
  };
}

function reword(agreement: Agreement, { author, name, at, ...wording }: SignedChange): void {
  if (author.email.toLowerCase() !== agreement.by) return;
  const [title, text] = [wording.title || agreement.title, wording.text ?? agreement.text];
  const cleared = agreement.signedCount ? ` (${counted(agreement.signedCount, 'agreement')} cleared)` : '';
  Object.assign(agreement, { title, text, hash: termsHash(title, text), version: agreement.version + 1, signs: {}, signedCount: 0 });
  agreement.history.push({ at, by: name, did: `changed the wording${cleared}` });
}

function agree(agreement: Agreement, { author, name, at, opId, hash }: SignedChange): void {
  const address = author.email.toLowerCase();
  if (!agreement.needList.includes(address) || hash !== agreement.hash || agreement.signs[address]) return;
  agreement.signs[address] = { at, name, opId };
  agreement.signedCount += 1;
  agreement.history.push({ at, by: name, did: 'agreed' });
  if (agreement.signedCount < agreement.needCount) return;
  agreement.lockedAt = at;
  agreement.history.push({ at, by: '', did: 'agreed by everyone needed — locked' });
}

/** The newest proposal first. */
export function agreementsOf(log: Log, everyone: () => string[] = () => []): Agreement[] {
  const agreements = new Map<string | undefined, Agreement>();
  const steps = Object.values(log).filter((change) => change?.kind === 'agree' && change.agreeId && change.author);
  for (const step of steps.sort(inOrder)) {
    const agreement = agreements.get(step.agreeId);
    if (!agreement && step.action === 'new') agreements.set(step.agreeId, proposed(step, everyone()));
    if (!agreement || agreement.lockedAt) continue;
    if (step.action === 'edit') reword(agreement, step);
    if (step.action === 'sign') agree(agreement, step);
  }
  return [...agreements.values()].reverse();
}
