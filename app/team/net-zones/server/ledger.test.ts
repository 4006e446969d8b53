import { expect, test } from 'vitest';
import { newKeyPair } from '#team/sharing/server/door.ts';
import type { Chain, ChangeFields, Log, SignedChange } from '../shared/change.ts';
import { agreementsOf } from './agreements.ts';
import { newChange, opFrom } from './changes.ts';
import { canon, checkLog, missingOf, signOp, termsHash } from './ledger.ts';
import { embedPictures, PIC_ONE_MAX, picsIn, splitPictures } from './pictures.ts';

const { e2ePrivKey, e2ePubKey } = await newKeyPair();
const logOf = (changes: SignedChange[]): Log => Object.fromEntries(changes.map((change) => [change.opId, change]));

/** One signed change for each step, a second apart. */
function history(steps: [who: string, fields?: ChangeFields][]): SignedChange[] {
  const chains = new Map<string, Chain>();
  return steps.map(([name, fields], at) => {
    const change = { ...newChange('agree', { email: `${name}@x.example`, name }, at * 1000), ...fields };
    chains.set(name, signOp(change, e2ePrivKey, chains.get(name), 'zone', { email: `${name}@x.example`, installId: 'pc' }));
    return change as SignedChange;
  });
}

test('the canonical text sorts keys by code unit and leaves out only what is absent', () => {
  expect(canon({ b: [undefined, 1.5], a: null, c: undefined, Z: 'é/\n\u0001', 10: 1, 9: true })).toBe(
    '{"10":1,"9":true,"Z":"é/\\n\\u0001","a":null,"b":[null,1.5]}',
  );
});

test('the check names what is missing, altered or doubled in a history', () => {
  const [one, two, three, four] = history([['ann'], ['ann'], ['ann'], ['ann']]) as [SignedChange, SignedChange, SignedChange, SignedChange];
  const check = (...changes: SignedChange[]): object => checkLog(logOf(changes), { pubOf: () => e2ePubKey });
  expect(check(one, two, three, four)).toMatchObject({ ok: true, total: 4 });
  expect(check(one, two, four)).toMatchObject({ problems: ['ann: 1 change missing from this copy'], bad: 0 });
  expect(check(one, { ...two, text: 'more' }, three)).toMatchObject({
    problems: ['ann: 1 link do not match', 'ann: 1 signature do not check'],
  });
  expect(check(one, ...history([['ann']]), ...history([['ann']]))).toMatchObject({
    problems: ['ann: two different changes under one number'],
    bad: 2,
  });
  expect(missingOf(logOf([one, two, four]), { 'ann@x.example|pc': 5 })).toEqual({ 'ann@x.example|pc': [3, 5] });
  expect(missingOf({}, { k: 1e12, l: 1 })?.['k']).toHaveLength(500);
});

test('an agreement counts only the needed people, on the wording as it stands, and is then locked for good', () => {
  const [old, current] = [termsHash('Price', '10'), termsHash('Price', '12')];
  const step = (action: string, more: ChangeFields): ChangeFields => ({ agreeId: 'a', action, ...more });
  const log = logOf(
    history([
      ['ann', step('new', { title: 'Price', text: '10' })],
      ['ben', step('sign', { hash: old })],
      ['ben', step('edit', { text: '1' })],
      ['ann', step('edit', { text: '12' })],
      ['ben', step('sign', { hash: old })],
      ['cy', step('sign', { hash: current })],
      ['ann', step('sign', { hash: current })],
      ['ann', step('sign', { hash: current })],
      ['ben', step('sign', { hash: current })],
      ['ann', step('edit', { text: '99' })],
    ]),
  );
  const [agreement] = agreementsOf(log, () => ['ann@x.example', 'ben@x.example']);
  expect(agreement).toMatchObject({ text: '12', version: 2, signedCount: 2, lockedAt: new Date(8000).toISOString() });
  expect(agreement?.history.map(({ did }) => did).join('; ')).toBe(
    'proposed; agreed; changed the wording (1 agreement cleared); agreed; agreed; agreed by everyone needed — locked',
  );
});

test.each([
  [{ kind: 'comment', text: '  ' }, { error: 'empty comment' }],
  [{ kind: 'answer' }, { error: 'missing question ref' }],
  [{ kind: 'form', fields: { a: ' ' } }, { error: 'empty form' }],
  [{ kind: 'request', text: 'Call', to: 'x', name: 'Guest' }, expect.objectContaining({ to: [], name: 'Guest' })],
  [{ kind: 'question', text: 'Why?', about: 'Deal:1' }, expect.not.objectContaining({ about: 'Deal:1' })],
  [{ kind: 'agree', action: 'sign' }, undefined],
  [{ kind: 'view' }, undefined],
])('a page sends %j', (request, made) => {
  expect(opFrom(request, { email: 'ann@x.example', name: '' }, 0)).toEqual(made);
});

test('equal pictures travel once, and one that is too large keeps its address', async () => {
  const page = { logoMine: 'https://x.example/a.png', logoTheirs: 'https://x.example/b.png', overview: 'https://x.example/large.png' };
  const fetchPicture = async (url: string): Promise<{ type: string; bytes: Buffer }> => ({
    type: '',
    bytes: Buffer.alloc(url.includes('large') ? PIC_ONE_MAX + 1 : 3),
  });
  const { payload, pics, ...counts } = await splitPictures(page, fetchPicture);
  expect([counts, picsIn(payload).length, Object.keys(pics).length]).toEqual([{ embedded: 2, left: 1 }, 1, 1]);
  const inline = 'data:image/png;base64,AAAA';
  expect((await embedPictures(page, fetchPicture)).payload).toEqual({ ...page, logoMine: inline, logoTheirs: inline });
});
