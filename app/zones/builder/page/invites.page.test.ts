import { expect, test } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import type { BlockRow } from '#zones/hub/shared/blocks.ts';
import type { PublishBody } from '#zones/hub/shared/payload.ts';

openFrame();
const viewers = { r1: { id: 'c1', name: 'Elin', email: 'elin@sea.example' } };
const room = {
  id: 'Room-1',
  roomToken: 'a'.repeat(32),
  url: 'https://z.example/r/a',
  content: { viewers, blocks: [{ id: 'o', kind: 'overview' }] },
};
const none = {
  contacts: [],
  partnerRoster: [],
  roster: [],
  orgRoster: [],
  components: [],
  calls: [],
  threads: [],
  autoSteps: [],
  productProfile: '',
  start: [],
};
const reader = { ref: 'r1', name: 'Elin', email: 'elin@sea.example', own: false, invitedAt: '' };
const served = serve({
  '/api/room/prefill': { ok: true, company: { id: 'sea', name: 'Marsvik' }, ...none, room },
  '/api/room/draft': { ok: true },
  '/api/room/usage': { ok: true, title: 'Marsvik', live: true, readers: [reader] },
  '/api/room/publish': { ok: false, error: 'The cloud is away.' },
  '/api/room/update': { ok: true, sent: 1, failed: 0, errors: [] },
});
await import('#core/page/ground.ts');
// The start page and the series of mails, which these join.
Object.assign(window, { _zvsAction: () => {}, _zvsView: () => {}, _zvZoneCampRow: () => '' });
await import('./second-half.ts');
const { drawing } = await import('./state.ts');

const sent = (path: string): { body: unknown }[] => served.asked.filter((one) => one.path === path);
const type = (id: string, text: string): void => {
  const box = document.querySelector<HTMLInputElement>(`#${id}`)!;
  box.value = text;
  box.dispatchEvent(new Event('input'));
};

test('no mail goes out about a change that could not be published, and a second try posts no second line', async () => {
  // The looks of zones are another feature's.
  Object.assign(window, { _zvZoneLookRow: () => '', _zvZoneLookVal: () => '' });
  document.body.append(Object.assign(document.createElement('div'), { id: 'here' }));
  await on._roomOpen('sea', 'company', { mount: 'here', inline: true });
  await on._roomUpdateOffer('', undefined, { docLabel: 'Quote' });
  const send = document.querySelector<HTMLButtonElement>('#zupdSendBtn')!;
  expect(send.disabled).toBe(true);
  type('zupdHead', 'Pricing is in');
  expect([send.disabled, document.getElementById('zupdMsgLine')?.textContent]).toEqual([false, 'Goes to 1 person']);

  await on._roomUpdateSend(send);
  expect(document.getElementById('zupdMsgLine')?.textContent).toMatch(/^Not sent/);
  expect(sent('/api/room/update')).toEqual([]);

  served.answers['/api/room/publish'] = { ok: true, id: 'Room-1' };
  type('zupdHead', 'The pricing is in');
  await on._roomUpdateSend(send);
  const published = sent('/api/room/publish').at(-1)?.body as PublishBody;
  const rows = published.blocks?.filter(({ kind }) => kind === 'updates').flatMap((block) => block.rows ?? []);
  expect(rows).toEqual([{ label: expect.stringMatching(/^\d{4}-\d\d-\d\d · The pricing is in$/) }]);
  expect(sent('/api/room/update')).toMatchObject([{ body: { refs: ['r1'], headline: 'The pricing is in', docLabel: 'Quote' } }]);
  expect(document.querySelector('#roomUpdateModal[open]')).toBeNull();
});

test('an update or an invite that reached nobody stays open, with its words, until it goes', async () => {
  const error = 'No connection';
  const lost = { ok: true, sent: 0, skipped: [], failed: 1, errors: [{ ref: 'r1', email: reader.email, error }] };
  const answered = served.answers['/api/room/update'];
  Object.assign(served.answers, { '/api/room/update': lost, '/api/room/send-invites': lost });
  await on._roomUpdateOffer('Room-1');
  type('zupdHead', 'Prices for spring');
  await on._roomUpdateSend(document.querySelector<HTMLButtonElement>('#zupdSendBtn')!);
  expect(document.getElementById('zupdMsgLine')?.textContent).toBe('Not sent: No connection');
  expect(document.querySelector<HTMLInputElement>('#zupdHead')?.value).toBe('Prices for spring');
  served.answers['/api/room/update'] = answered;
  await on._roomUpdateSend(document.querySelector<HTMLButtonElement>('#zupdSendBtn')!);

  await on._roomInvitesOffer('Room-1');
  const send = document.querySelector<HTMLButtonElement>('#roomInvitesModal .primary')!;
  await on._roomInvitesSend(send);
  expect(document.querySelector('#roomInvitesModal[open]')).not.toBeNull();
  served.answers['/api/room/send-invites'] = { ...lost, sent: 1, failed: 0, errors: [] };
  await on._roomInvitesSend(send);
  expect(document.querySelector('#roomUpdateModal[open], #roomInvitesModal[open]')).toBeNull();
});

test('who takes no mail is marked among those to invite, and not ticked', async () => {
  const tom = { ...reader, ref: 'r2', name: 'Tom', noMail: 'opted out of email' };
  const usage = served.answers['/api/room/usage'];
  served.answers['/api/room/usage'] = { ok: true, title: 'Marsvik', live: true, readers: [reader, tom] };
  await on._roomInvitesOffer('Room-1');
  served.answers['/api/room/usage'] = usage;
  const dialog = document.querySelector<HTMLDialogElement>('#roomInvitesModal')!;
  expect([...dialog.querySelectorAll<HTMLInputElement>('.zinvPick')].map(({ checked }) => checked)).toEqual([true, false]);
  expect(dialog.textContent).toContain('opted out of email');
  dialog.close();
});

test('who was just invited is not ticked any more, or the next invite would go to them again', async () => {
  const contacts = ['Elin', 'Tom'].map((name) => ({ id: name, name, jobTitle: '', email: `${name}@sea.example` }));
  const before = served.answers['/api/room/prefill'];
  const orgRoster = [{ name: 'Jörg Søgaard', role: '', email: 'team@quill.example' }];
  served.answers['/api/room/prefill'] = { ...(before as object), contacts, orgRoster };
  const results = [
    { email: 'elin@sea.example', ok: true },
    { email: 'tom@sea.example', ok: false, error: 'The mailbox is full.' },
  ];
  served.answers['/api/room/invite'] = { ok: true, sent: 1, results };
  await on._roomOpen('sea', 'company', { mount: 'here', inline: true });
  served.answers['/api/room/prefill'] = before;
  const envelopes = [...document.querySelectorAll<HTMLInputElement>('.roomInvC')];
  for (const box of envelopes) box.click();
  const send = document.querySelector<HTMLButtonElement>('#roomInvBtn')!;
  await on._roomInviteSend(send);
  expect([envelopes.map(({ checked }) => checked), send.textContent]).toEqual([[false, true], '✉ Send invite (1)']);
});

test('each of two people of one name has their own link or none, and a draft that holds no work is not offered', async () => {
  const contacts = ['c1', 'c2'].map((id) => ({ id, name: 'Elin', jobTitle: '', email: id === 'c1' ? reader.email : '' }));
  const before = served.answers['/api/room/prefill'];
  const orgRoster = [{ name: 'Jörg Søgaard', role: '', email: 'joerg@quill.example' }];
  served.answers['/api/room/prefill'] = { ...(before as object), contacts, orgRoster };
  await on._roomOpen('sea', 'company', { mount: 'here', inline: true });
  for (const typed of ['jorg', 'søgaard', 'sogaard']) {
    on._rbTeamSearch(typed);
    expect(document.getElementById('rbTeamHits')?.textContent).toContain('Jörg Søgaard');
  }
  const links = [...document.querySelectorAll('.roomCon')].map((box) => box.closest('.rb-person')?.querySelector('[data-url]'));
  expect(links.map((link) => link?.getAttribute('data-url'))).toEqual(['https://z.example/r/a?p=r1', undefined]);

  const { blocks, ...snapshot } = on._rbDraftSnapshot();
  const draft = {
    savedAt: '2026-02-03T10:00:00.000Z',
    bytes: 2048,
    snapshot: { ...snapshot, blocks: [{ kind: 'overview', audIds: [], id: 'o' }] },
  };
  expect(blocks).toEqual(draft.snapshot.blocks);
  served.answers['/api/room/draft'] = { ok: true, draft };
  await on._roomOpen('sea', 'company', { mount: 'here', inline: true });
  expect(on._rbDraftPending).toBeNull();
  draft.snapshot.blocks.push({ kind: 'section', audIds: [], id: 's' });
  await on._roomOpen('sea', 'company', { mount: 'here', inline: true });
  expect(document.getElementById('rbDraftBanner')?.textContent).toContain('Unsaved work');
  on._rbTeamSearch('jorg');
  document.getElementById('rbTeamQ')!.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
  expect(document.querySelector<HTMLInputElement>('.roomTeamPick[data-email="joerg@quill.example"]')?.checked).toBe(true);
  served.answers['/api/room/draft'] = { ok: true };
  served.answers['/api/room/prefill'] = before;
});

test('a question that a colleague answered on the page shows their answer, so that nobody answers it again', async () => {
  const at = '2027-01-12T14:00:00.000Z';
  const activity = [
    { kind: 'question', at, ref: 'r1', name: 'Elin', text: 'May the electrician come?' },
    { kind: 'answer', at: '2027-01-12T15:00:00.000Z', qid: at, name: 'Omar', text: 'Yes, from eight on.' },
  ];
  const before = served.answers['/api/room/prefill'];
  served.answers['/api/room/prefill'] = { ...(before as object), room: { ...room, activity } };
  await on._roomOpen('sea', 'company', { mount: 'here', inline: true });
  served.answers['/api/room/prefill'] = before;
  expect(document.getElementById('rbAsked')?.textContent).toContain('Omar: Yes, from eight on.');
});

test('what another window published meanwhile is replaced only when the user says so, and invites are for the zone that was published', async () => {
  await on._roomOpen('sea', 'company', { mount: 'here', inline: true });
  type('roomTitle', 'Ours');
  const later = { ...room, writtenAt: '2026-07-01T10:00:00.000Z' };
  served.answers['/api/room/prefill'] = { ok: true, company: { id: 'sea', name: 'Marsvik' }, ...none, room: later };
  served.answers['/api/room/publish'] = { ok: true, id: 'Room-2' };
  const before = sent('/api/room/publish').length;
  const press = async (name: string): Promise<boolean> => {
    const published = on._roomPublish();
    await expect.poll(() => document.querySelector('#confirmModal[open]')).not.toBeNull();
    [...document.querySelectorAll<HTMLElement>('#confirmModal button')].find((one) => one.textContent.trim() === name)!.click();
    return published;
  };
  expect(await press('Cancel')).toBe(false);
  expect(sent('/api/room/publish')).toHaveLength(before);
  expect(document.querySelector<HTMLInputElement>('#roomTitle')?.value).toBe('Ours');

  Object.assign(window, { _zvZoneCampOffer: () => {} });
  expect(await press('Publish this instead')).toBe(true);
  expect(sent('/api/room/publish').at(-1)?.body).toMatchObject({ title: 'Ours' });
  await expect.poll(() => served.asked.at(-1)?.query.get('id')).toBe('Room-2');
});

test('a look that was picked is part of the draft, and comes back with it', async () => {
  let look = '';
  Object.assign(window, { _zvZoneLookVal: () => look, _zvZoneLookPick: (picked: string) => void (look = picked) });
  await on._roomOpen('sea', 'company', { mount: 'here', inline: true });
  look = 'midnight';
  const saved = served.asked.length;
  document.getElementById('rbLooks')!.click();
  expect(await on._rbDraftSaveNow()).toBe(true);
  const [kept] = served.asked.slice(saved).filter(({ path }) => path === '/api/room/draft');
  look = '';
  on._rbDraftApply((kept!.body as { snapshot: Parameters<typeof on._rbDraftApply>[0] }).snapshot);
  expect(look).toBe('midnight');
});

test('a publish waits for the pages of a document that was just added', async () => {
  served.answers['/api/room/prefill'] = { ok: true, company: { id: 'sea', name: 'Marsvik' }, ...none, room };
  await on._roomOpen('sea', 'company', { mount: 'here', inline: true });
  on._rbAdd('docs');
  const row: BlockRow = { label: 'Deck' };
  on._rbRowAdd(on._rbOpenId, row);
  const before = sent('/api/room/publish').length;
  const drawn = Promise.withResolvers<void>();
  drawing.set(row, drawn.promise);
  const publishing = on._roomPublish();
  await new Promise((later) => setTimeout(later, 50));
  expect(sent('/api/room/publish')).toHaveLength(before);
  row.pages = ['data:image/jpeg;base64,cGFnZQ=='];
  drawing.delete(row);
  drawn.resolve();
  await publishing;
  expect(JSON.stringify(sent('/api/room/publish').at(-1)?.body)).toContain('cGFnZQ');
});

test('what was typed last is kept when a press on another record takes the form away', async () => {
  await on._roomOpen('sea', 'company', { mount: 'here', inline: true });
  const title = document.querySelector<HTMLInputElement>('#roomTitle')!;
  title.value = 'Cold rooms';
  for (const event of ['input', 'change']) title.dispatchEvent(new Event(event, { bubbles: true }));
  document.getElementById('here')!.replaceChildren();
  await expect.poll(() => JSON.stringify(sent('/api/room/draft').at(-1)?.body)).toContain('Cold rooms');
});
