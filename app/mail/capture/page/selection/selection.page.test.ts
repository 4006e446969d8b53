import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { openContextMenu } from '#core/page/context-menu.ts';
import { on } from '#core/page/handlers.ts';
import { shownPanel } from '#core/page/panels.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import type { InboxMessage } from '#mail/inbox/shared/message.ts';

openFrame();
const { answers, asked } = serve({
  '/api/config': {},
  '/api/entity-types': { ok: true, types: {} },
  '/api/verticals/words': {
    ok: true,
    roles: [],
    skills: [],
    hides: [],
    clips: [{ key: 'repair', label: 'Add to a work order', types: ['work_order'], field: 'description' }],
    places: [{ place: { type: 'property', label: 'property' }, engage: { type: 'unit', label: 'unit', ref: 'property' } }],
  },
});
vi.spyOn(console, 'debug').mockReturnValue();
await import('#features.page.ts');
await import('#core/page/second-halves.ts');

const toasts = (): string[] => [...document.querySelectorAll('.toast-title')].map(({ textContent }) => textContent);
const sent = (path: string): unknown => asked.findLast((one) => one.path === path && one.body)?.body;
const items = (): string[] => [...document.querySelectorAll('#zvCtxMenu > :is(button, h3)')].map((row) => row.textContent.trim());
const choose = (label: string): void =>
  [...document.querySelectorAll<HTMLElement>('#zvCtxMenu > button')].find(({ textContent }) => textContent.startsWith(label))!.click();

let pane: HTMLElement;
/** Presses a selected text with the right button, in the reader or outside it. */
function press(selection: string, target: Element = pane): boolean {
  return openContextMenu({ clientX: 20, clientY: 20 }, { target, selection });
}
const mail = {
  id: 'm1',
  dir: 'in',
  from: 'Dana Castell <dana@marsvik.example>',
  to: 'me@x.example',
  subject: 'Ice',
  at: '2026-03-05',
  companyId: 'co-1',
};

beforeEach(async () => {
  for (const left of document.querySelectorAll('.toast, dialog, #zvCtxMenu, #inboxMsgPane')) left.remove();
  pane = document.body.appendChild(Object.assign(document.createElement('div'), { id: 'inboxMsgPane' }));
  Object.assign(on, { _inboxOpenMsgObj: mail as InboxMessage, _inboxOpenMsgId: 'm1', _entityDetailState: null });
  await vi.waitFor(() => expect(on._packClips).toHaveLength(1));
});

test('one menu offers what fits: short texts get none, passages of mail may be leads, addresses go to the packs', () => {
  expect([press('7 signs'), press('a word on ice', document.body)]).toEqual([false, true]);
  expect(items()).toEqual([
    'Copy',
    'File this…',
    'Add selection as note',
    'Add to account info',
    'Extract contacts from selection',
    'Save selection as event',
    'Add selection to calendar',
    'Create contact from selection',
    'Add to a work order…',
  ]);
  press('Call 503-555-0148 at 12 Quay Road');
  expect(items()).toEqual(
    expect.arrayContaining([
      '6 words highlighted',
      'New lead from this…',
      'Save phone to the sender',
      'Find or add this address — unit or property…',
    ]),
  );
});

test('the menu closes when the page is turned under it, and not when it is turned itself', () => {
  const turn = (target: Element): boolean => target.dispatchEvent(new WheelEvent('wheel', { bubbles: true }));
  vi.useFakeTimers({ toFake: ['setTimeout'] });
  onTestFinished(() => void vi.useRealTimers());
  press('They want more ice');
  // The wheel may still turn as the menu opens.
  turn(pane);
  expect(items()).toContain('Copy');
  vi.advanceTimersByTime(300);
  turn(document.querySelector('#zvCtxMenu > button') ?? pane);
  expect(items()).toContain('Copy');
  turn(pane);
  expect(items()).toEqual([]);
});

test('a firm in the selection fills the form of a new account', async () => {
  press('Dana Castell\nMarsvik Seafood Ltd\ndana@mail.marsvik.example');
  choose('Create account from selection');
  const value = (id: string): string | undefined => document.querySelector<HTMLInputElement>(`#${id}`)?.value;
  await vi.waitFor(() => expect([value('newCoName'), value('newCoUrl')]).toEqual(['Marsvik Seafood Ltd', 'marsvik.example']));
});

test('all of a long selection is copied', async () => {
  const long = `${'word '.repeat(2000)}end`;
  press(long);
  const copied = vi.spyOn(navigator.clipboard, 'writeText').mockResolvedValue();
  await on._zvCtxCopy();
  expect([copied.mock.calls, on._evtCtxSelText.length, document.querySelector('#zvCtxMenu:popover-open')]).toEqual([[[long]], 6000, null]);
});

test('a note goes to the account of the mail, not to a record that was left open elsewhere; with none in view it asks', async () => {
  const mountEl = document.createElement('div');
  on._entityDetailState = { type: 'company', id: 'old', record: { id: 'old', companyName: 'Old' }, mountEl, layout: [] };
  answers['POST /api/entity/note'] = { ok: true, id: 'n', record: { id: 'n' } };
  press('They want more ice');
  choose('Add selection as note');
  await vi.waitFor(() => expect(sent('/api/entity/note')).toMatchObject({ record: { entityId: 'co-1', text: 'They want more ice' } }));

  document.body.append(mountEl);
  mountEl.textContent = 'on screen';
  press('A line of its page', mountEl);
  expect(on._selCtxAccount()).toEqual({ id: 'old', name: 'Old' });
  on._entityDetailState = { type: 'partner', id: 'fitter', record: { id: 'fitter', name: 'Fitter' }, mountEl, layout: [] };
  expect(on._selCtxAccount()).toEqual({ id: 'fitter', name: 'Fitter' });
  const before = shownPanel();
  Object.assign(on._ddState, { entityType: 'contact', companyId: 'dana', record: { companyId: 'co-2', company: 'Harlow' } });
  await on.goPanel('deepdive');
  expect(on._selCtxAccount()).toEqual({ id: 'co-2', name: 'Harlow' });
  await on.goPanel(before || 'inbox');
  mountEl.remove();
  press('They want more ice', document.body);
  choose('Add selection as note');
  await vi.waitFor(() => expect(document.querySelector('#recordPick')?.textContent).toContain('Which account?'));
});

test('an AI fills only what is blank in a lead, and a refused one keeps the form', async () => {
  const draft = { ok: true, name: 'Dana Castell', email: 'dana@marsvik.example', company: '', title: '', phone: '', notes: 'Ice' };
  answers['/api/lead/from-email'] = { ...draft, existingLead: { id: 'l1', name: 'Dana' } };
  answers['/api/lead/extract'] = { ok: true, found: { name: 'Somebody', title: 'Buyer', intent: '' } };
  answers['/api/lead/save'] = { ok: false, error: 'The disk is full.' };
  press('Dana Castell, buyer at Marsvik');
  choose('New lead from this');
  const value = (id: string): string => document.querySelector<HTMLInputElement>(`#${id}`)?.value ?? '';
  await vi.waitFor(() => expect(document.getElementById('lsAiTag')?.textContent).toBe('✨ filled title'));
  expect([value('lsName'), value('lsTitle')]).toEqual(['Dana Castell', 'Buyer']);
  const add = [...document.querySelectorAll<HTMLButtonElement>('#leadSelModal button')].find(
    (one) => one.textContent === 'Add to the lead',
  )!;
  await on._leadSelSave('append', add);
  expect(sent('/api/lead/save')).toMatchObject({ appendToLeadId: 'l1', title: 'Buyer', source: 'email' });
  expect([add.disabled, value('lsTitle'), document.getElementById('toasts')?.textContent]).toEqual([
    false,
    'Buyer',
    expect.stringContaining('full'),
  ]);
});

test('a lead, and a phone number, are of whoever wrote the passage, and never of another conversation', async () => {
  const [own, bo] = [
    { ...mail, id: 'm2', dir: 'out', from: 'me@x.example', to: 'Dana Castell <dana@marsvik.example>', at: '2026-03-06' },
    { ...mail, id: 'm3', from: 'Bo Kay <bo@harlow.example>', at: '2026-03-09' },
  ] as InboxMessage[];
  Object.assign(on, { _inboxOpenMsgObj: own });
  Object.assign(on._inboxThreadData, { one: { msgs: [mail, own] }, two: { msgs: [bo] } });
  answers['/api/lead/from-email'] = { ok: false, error: 'Later.' };
  const asksFor = async (target: Element): Promise<unknown> => {
    press('Somebody who buys much ice', target);
    await on._leadFromSelOpen();
    return (sent('/api/lead/from-email') as { fromEmail: string }).fromEmail;
  };
  expect(await asksFor(pane)).toBe('dana@marsvik.example');
  on._inboxThreadData['one']!.msgs.shift();
  expect(await asksFor(pane)).toBe('dana@marsvik.example');
  const said = { dir: 'in', text: 'Call me', who: 'Cy Orr', _name: 'Cy Orr', _email: 'cy@orr.example', mId: 'm2', si: 1 } as const;
  pane.innerHTML = on._msgBubble(said).text;
  const words = pane.querySelector('.bub-text')!;
  expect(await asksFor(words)).toBe('cy@orr.example');
  answers['/api/contact-lookup'] = { ok: true, matches: [{ id: 'cy', name: 'Cy Orr' }] };
  answers['/api/entity/phone-add'] = { ok: true, phone: '(503) 555-0148' };
  press('Call 503-555-0148', words);
  await on._inboxClipContactPhone();
  expect(asked.findLast(({ path }) => path === '/api/contact-lookup')?.query.get('email')).toBe('cy@orr.example');
  for (const hash of ['one', 'two']) delete on._inboxThreadData[hash];
});

test('another address that is typed may be a lead’s too: that is said before a second lead is made', async () => {
  const draft = { ok: true, name: 'Dana', email: 'dana@marsvik.example', company: '', title: '', phone: '', notes: '' };
  answers['/api/lead/from-email'] = ({ fromEmail }: { fromEmail: string }) =>
    fromEmail === draft.email ? draft : { ...draft, email: fromEmail, existingLead: { id: 'l2', name: 'Bo Kay' } };
  answers['/api/lead/save'] = { ok: true, id: 'l3' };
  const before = asked.length;
  const saves = (): unknown[] => asked.slice(before).filter(({ path }) => path === '/api/lead/save');
  press('Bo Kay, buyer at Marsvik');
  choose('New lead from this');
  await vi.waitFor(() => expect(document.querySelector('#lsEmail')).not.toBeNull());
  document.querySelector<HTMLInputElement>('#lsEmail')!.value = 'bo@marsvik.example';
  await on._leadSelSave('new', document.createElement('button'));
  expect([saves(), document.getElementById('lsKnown')?.textContent]).toEqual([[], 'Bo Kay is a lead already.']);
  await on._leadSelSave('new', document.createElement('button'));
  expect(saves()).toHaveLength(1);
});

test('a text is added to a pack’s record below what stands there, and only once', async () => {
  const order = { id: 'w1', name: 'Roof', description: 'Old  words' };
  answers['GET /api/entity/work_order'] = { ok: true, records: [order, { id: 'w2', name: 'Door' }] };
  answers['GET /api/entity/work_order/w1'] = { ok: true, record: order };
  answers['POST /api/entity/work_order'] = { ok: true, id: 'w1', record: order };
  press('The roof leaks again');
  choose('Add to a work order');
  await vi.waitFor(() => expect(document.getElementById('packClipList')?.textContent).toMatch(/Door.*Roof/s));
  await on._packClipPick('work_order', 'w1');
  expect((sent('/api/entity/work_order') as { record: typeof order }).record.description).toMatch(
    /^Old {2}words\n\nFrom an email, .+:\nThe roof leaks again$/,
  );
  order.description = 'The roof\nleaks again';
  const before = asked.length;
  await on._packClipPick('work_order', 'w1');
  expect([asked.slice(before).filter(({ body }) => body), toasts().at(-1)]).toEqual([[], 'Already on that record']);
});

test('a home that is made of an address is known by its street; its town has a field of its own', async () => {
  const addr = {
    line: '12 Quay Road #4, Astoria, OR 97103',
    street: '12 Quay Road',
    unit: '4',
    city: 'Astoria',
    state: 'OR',
    zip: '97103',
  };
  answers['/api/places/resolve'] = { ok: true, addr, matches: [] };
  answers['POST /api/entity/property'] = { ok: true, id: 'p1', record: { id: 'p1' } };
  press(addr.line);
  choose('Find or add this address');
  await vi.waitFor(() => expect(document.getElementById('placeParts')?.textContent).toContain('Astoria'));
  await on._placeCreate(false);
  const known = { name: '12 Quay Road #4', address: '12 Quay Road #4', city: 'Astoria', zip: '97103' };
  expect(sent('/api/entity/property')).toMatchObject({ record: known });
  // What is joined to a home on file makes no second home.
  answers['/api/places/resolve'] = { ok: true, addr, matches: [{ type: 'property', id: 'p0', name: known.name }] };
  answers['POST /api/entity/unit'] = { ok: true, id: 'u1', record: { id: 'u1' } };
  answers['/api/entity/ref-set'] = { ok: true };
  press(addr.line);
  choose('Find or add this address');
  await vi.waitFor(() => expect(document.querySelector('dialog[open]')?.textContent).toContain('Property on file'));
  const before = asked.length;
  await on._placeCreate(true);
  const written = asked.slice(before).flatMap(({ path, body }) => (path.startsWith('/api/entity') && body ? path : []));
  expect([written, sent('/api/entity/ref-set')]).toEqual([
    ['/api/entity/unit', '/api/entity/ref-set'],
    expect.objectContaining({ entityId: 'u1', refId: 'p0' }),
  ]);
});

test('a contact begun from a selection is at the company of their address', async () => {
  answers['/api/email/match-company'] = { ok: true, companyId: 'co-1', companyName: 'Marsvik Seafood' };
  press('Dana Castell\ndana@marsvik.example');
  choose('Create contact from selection');
  const valueOf = (id: string): string | undefined => document.querySelector<HTMLInputElement>(`#${id}`)?.value;
  await vi.waitFor(() => expect(valueOf('newContactCompany')).toBe('Marsvik Seafood'));
  expect([valueOf('newContactLast'), valueOf('newContactEmail')]).toEqual(['Castell', 'dana@marsvik.example']);
});
