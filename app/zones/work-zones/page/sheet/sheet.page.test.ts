import { expect, test } from 'vitest';
import { serve } from '#core/page/testing.ts';

const person = (name: string): { name: string; email: string } => ({ name, email: `${name.toLowerCase()}@quill.example` });
const zone = (name: string, unpublishedAt = ''): object => ({
  ...person(name),
  roomId: name,
  unpublishedAt,
  accounts: [{ cid: 'Comp-1' }],
});
const { asked } = serve({
  '/api/room/prefill': {
    ok: true,
    company: { name: 'Marsvik' },
    roster: ['Mia', 'Ola', 'Per'].map(person),
    partnerRoster: [],
    orgRoster: [],
  },
  '/api/work-zone/list': { ok: true, zones: [zone('Mia'), zone('Ola', '2026-02-03'), { ...zone('Zoe'), name: 'Zoe Lind', accounts: [] }] },
  '/api/config': { userEmail: '' },
  '/api/work-zone/share': { ok: true },
});
await import('../second-half.ts');
await import('../screens.ts');
const { on } = await import('#core/page/handlers.ts');

test('an account can be shared anew with somebody whose page was taken down, who is not ticked by itself', async () => {
  await on._tzOpen('Comp-1');
  const boxes = [...document.querySelectorAll<HTMLInputElement>('#tzRows .chk')];
  expect(boxes.map(({ checked, disabled }) => [checked, disabled])).toEqual([
    [false, true],
    [false, false],
    [true, false],
  ]);
  const names = document.querySelectorAll<HTMLElement>('#tzRows b');
  names[1]!.click();
  names[2]!.click();
  await on._tzShare(document.querySelector<HTMLButtonElement>('#tzSheet footer .primary')!);
  const sent = asked.filter(({ path }) => path.endsWith('/share')).map(({ body }) => body);
  expect(sent).toMatchObject([{ accountId: 'Comp-1', person: person('Ola') }]);
});

test('somebody who is typed is shared with, also without a press on Add, by the name beside their address or the one on file', async () => {
  await on._tzOpen('Comp-1');
  document.querySelector<HTMLElement>('#tzRows [data-email^=per] b')!.click();
  const [email, share] = ['#tzEmail', '#tzSheet footer .primary'].map((one) => document.querySelector<HTMLInputElement>(one)!);
  const before = asked.length;
  email!.value = 'Zoe@quill.example';
  on._tzAddFree();
  email!.value = 'ann.lee@quill.example';
  on._tzAddFree();
  for (const typed of ['Karl', '"Weiß, Karl" <K.Weiss@quill.example>']) {
    email!.value = typed;
    await on._tzShare(share as unknown as HTMLButtonElement);
  }
  expect(asked.slice(before).map(({ body }) => body)).toMatchObject([
    { person: { name: 'Zoe Lind', email: 'zoe@quill.example' } },
    { person: { name: 'Ann Lee' } },
    { person: { name: 'Karl Weiß', email: 'k.weiss@quill.example' } },
  ]);
});
