import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { on } from '#core/page/handlers.ts';
import { holdsTyped } from '#core/page/leaving.ts';
import { openFrame, serve } from '#core/page/testing.ts';
import type { Snapshot } from '#zones/builder/shared/routes.ts';

openFrame();
const person = (id: string, name: string): { id: string; name: string; email: string; link: string } => ({
  id,
  name,
  email: `${id}@w.example`,
  link: `https://z.example/r/a?p=${id}`,
});
const [ana, ben] = [person('ana', 'Ana Whitfield'), person('ben', 'Ben Whitfield')];
const people = [ana, ben];
const none = {
  partnerRoster: [],
  roster: [],
  orgRoster: [],
  components: [],
  calls: [],
  threads: [],
  autoSteps: [],
  openTasks: [],
  start: [],
};
const zone = {
  id: 'Z',
  name: 'Whitfield',
  roomId: 'R',
  url: 'https://z.example/r/a',
  live: true,
  people,
  feed: [],
  brief: '',
  stage: '',
  steps: [],
  homes: [],
  feedback: [],
};
/** Of the published page. */
let roomId = 'R';
let draft: { savedAt: string; bytes: number; snapshot: Snapshot } | undefined;
const { answers, asked } = serve({
  '/api/config': {},
  '/api/entity-types': { ok: true, types: {} },
  '/api/start/zone': () => ({ ok: true, ...zone, people }),
  '/api/room/activity': { ok: true, activity: [] },
  '/api/entity/buyer_zone/Z': { ok: true, record: { id: 'Z', name: 'Whitfield', status: 'Active' } },
  '/api/buyer-zone/draft': () => ({
    ok: true,
    roomId,
    buyers: people,
    signInAsks: [],
    me: { id: 'me', name: 'Ida' },
    listings: [],
    fits: [],
    inspections: [],
    steps: [],
  }),
  '/api/room/prefill': () => ({ ok: true, company: { id: 'Z', name: 'Whitfield' }, ...none, productProfile: '', contacts: people }),
  'GET /api/room/draft': () => ({ ok: true, draft }),
  'POST /api/entity/buyer_zone': { ok: true },
});
const keepsDrafts = ({ snapshot }: { snapshot: Snapshot }): object => {
  draft = { savedAt: new Date(Date.now() + asked.length).toISOString(), bytes: 9, snapshot };
  return { ok: true, bytes: 9 };
};
await import('#features.page.ts');
await import('#core/page/second-halves.ts');
// The editor's code comes when it is first needed, which on a busy machine takes longer than any test waits.
await import('../start/index.ts');
await on._roomOpen('Z', 'buyer_zone', { mount: 'nowhere' }).catch(() => {});

const title = (): HTMLInputElement => document.querySelector<HTMLInputElement>('#zvStartStage #roomTitle')!;
const type = (box: HTMLInputElement | HTMLTextAreaElement, text: string): void => {
  box.value = text;
  box.dispatchEvent(new Event('input', { bubbles: true }));
};
const pressed = (): HTMLButtonElement => document.createElement('button');

beforeAll(async () => {
  await on.goPanel('summary');
  on._zvsStartOn();
});
beforeEach(async () => {
  draft = undefined;
  people.splice(0, 9, ana, ben);
  answers['POST /api/room/draft'] = keepsDrafts;
  on._zvsHome();
  await on._roomOpen('Z', 'buyer_zone', {});
  await vi.waitFor(() => expect(title().value).toBe('Whitfield'));
});

test('what is typed in the editor survives another tab and a new person, who is ticked in it', async () => {
  type(title(), 'Our home');
  const box = title();
  on._zvsZoneTab('email');
  expect(document.querySelector('#roomTitle')).toBeNull();
  on._zvsZoneTab('edit');
  expect([title(), title().value]).toEqual([box, 'Our home']);

  people.push(person('cleo', 'Cleo Whitfield'));
  await on._zeLink('Z', 'cleo', pressed());
  expect(title()).not.toBe(box);
  expect(title().value).toBe('Our home');
  expect(document.querySelector<HTMLInputElement>('.roomCon[value=cleo]')?.checked).toBe(true);
  expect(document.querySelector<HTMLElement>('#rbDraftBanner')?.hidden).toBe(true);
  on._zvsZoneTab('email');
  expect(document.querySelector('.zt-to')?.textContent).toContain('Cleo');
});

test('a name that was emptied is refused, and stands there again when the settings are opened anew', async () => {
  on._zeSettings('Z', true);
  const name = (): HTMLInputElement => document.querySelector<HTMLInputElement>('#zeName')!;
  await vi.waitFor(() => expect(name().value).toBe('Whitfield'));
  type(name(), '');
  await on._zeSave('Z', 'name', '');
  expect(document.querySelector('#zeSaid')?.textContent).toContain('needs a name');
  on._zeSettings('Z', false);
  on._zeSettings('Z', true);
  expect(name().value).toBe('Whitfield');
});

test('the step at which they are stands there again after another tab', async () => {
  const steps = ['search', 'offer'].map((key) => ({ key, label: key, blurb: '' }));
  answers['/api/start/zone'] = { ok: true, ...zone, people, steps, stage: 'search' };
  await on._zvsZoneOpen('Z', {});
  const step = (): HTMLSelectElement => document.querySelector<HTMLSelectElement>('#zvStartStage #bzProcess select')!;
  expect(step().value).toBe('search');
  await on._bzStage('Z', 'offer');
  on._zvsZoneTab('email');
  on._zvsZoneTab('');
  expect(step().value).toBe('offer');
});

test('an address that was corrected on the buyer’s record is written to after the way back', async () => {
  on._zvsZoneTab('email');
  await on.goPanel('companies');
  people[0] = { ...ana, email: 'ana@new.example' };
  on._navGoBack();
  await vi.waitFor(() => expect(document.querySelector('.zt-to [title="ana@new.example"]')).not.toBeNull());
});

test('the editor stays as it is when its draft can not be saved', async () => {
  const told = vi.spyOn(on, 'showToast');
  answers['POST /api/room/draft'] = { ok: false, error: 'The disk is full.' };
  const box = title();
  type(box, 'Our home');
  await on._zeLink('Z', 'cleo', pressed());
  expect([title(), title().value]).toEqual([box, 'Our home']);
  expect(told).toHaveBeenCalledWith(expect.objectContaining({ title: 'The editor was not opened anew' }));
});

test('a page that was just published can be asked on its record’s card, and an answer that is being typed goes on', async () => {
  const { cardHtml, loadCard } = await import('../start/index.ts');
  const question = { at: '2026-02-03T10:00:00Z', q: 'Is there a well?', a: '', askedBy: 'Ana' };
  answers['/api/entity/prospect_room/R'] = { ok: true, record: { id: 'R', content: { qa: [question] } } };
  roomId = '';
  const place = document.body.appendChild(document.createElement('div'));
  place.innerHTML = cardHtml((await loadCard('Z'))!).text;
  expect(place.textContent).toContain('not published yet');
  roomId = 'R';
  await on._bzAfterPublish('Z');
  await on._bzPull('Z');
  const box = (): HTMLTextAreaElement => place.querySelector('textarea')!;
  box().focus();
  type(box(), 'Yes, at the');
  await on._bzPull('Z');
  expect([document.activeElement, box().value]).toEqual([box(), 'Yes, at the']);
  type(box(), '');
  place.remove();
});

test('each reader is mailed their own link, and a mail to several holds the link of none', async () => {
  answers['/api/email/send'] = { ok: true };
  const compose = vi.spyOn(on, '_mailCompose').mockResolvedValue();
  on._zvsZoneTab('email');
  type(document.querySelector<HTMLInputElement>('#ztSubj')!, 'Your page');
  type(document.querySelector<HTMLTextAreaElement>('#ztBody')!, 'Look:');
  document.querySelector<HTMLTextAreaElement>('#ztBody')!.setSelectionRange(5, 5);
  on._ztLink('Z');
  // A window that closes asks first, until somebody else keeps the words.
  expect(holdsTyped()).toBe(true);
  await on._ztFull('Z');
  expect(holdsTyped()).toBe(false);
  expect(compose.mock.lastCall?.[0]).toMatchObject({
    to: 'ana@w.example, ben@w.example',
    bodyHtml: `Look: <a href="${zone.url}">${zone.url}</a> `,
  });
  await on._ztSend('Z', pressed());
  const sent = asked.filter(({ path }) => path === '/api/email/send').map(({ body }) => body);
  expect(sent).toMatchObject([
    { to: ['ana@w.example'], text: `Look: ${ana.link}` },
    { to: ['ben@w.example'], text: `Look: ${ben.link}` },
  ]);
  expect(document.querySelector<HTMLTextAreaElement>('#ztBody')?.value).toBe('');

  // What one of a couple wrote alone is answered to them alone.
  const mail = {
    id: 'm',
    direction: 'inbound',
    contactName: 'Ben',
    subject: 'A surprise',
    sentAt: '2026-02-03T10:00:00Z',
    messageId: '<m>',
  };
  Object.assign(answers, { '/api/entity-emails/ana': { emails: [] }, '/api/entity-emails/ben': { emails: [mail] } });
  on._ztReadMail('Z');
  await vi.waitFor(() => expect(document.querySelector('#ztMail')?.textContent).toContain('A surprise'));
  const ticked = (): string[] => [...document.querySelectorAll('.zt-to [aria-pressed=true]')].map(({ textContent }) => textContent.trim());
  on._ztReply('Z', 0);
  expect(ticked()).toEqual(['Ben Whitfield']);
  on._ztNewMail('Z');
  expect(ticked()).toEqual(['Ana Whitfield', 'Ben Whitfield']);
});

test('a text to each that did not reach everyone goes, pressed again, only to those without it', async () => {
  const numbers: Record<string, string> = { ana: '(503) 555-0148', ben: '(503) 555-0199' };
  answers['/api/sms/group'] = { ok: true, canRead: true, group: null, rows: [] };
  answers['/api/sms/thread'] = {};
  let platform = 'win32';
  const load = vi.spyOn(on, '_smsLoad').mockImplementation(async (id) => {
    Object.assign(on._smsSt(id), {
      d: { ok: true, platform, name: '', phones: [{ key: id, display: numbers[id] }], phone: null, rows: [] },
    });
  });
  // Without the Messages app there is nothing to send with.
  on._zvsZoneTab('text');
  await vi.waitFor(() => expect(load.mock.settledResults).toMatchObject([{ type: 'fulfilled' }, { type: 'fulfilled' }]));
  await new Promise((drawn) => setTimeout(drawn));
  expect(document.querySelector('#ztAllBox')).toBeNull();
  platform = 'darwin';
  answers['/api/sms/send'] = ({ contactId }: { contactId: string }) =>
    contactId === 'ben' ? { ok: false, error: 'Messages would not send it.' } : { ok: true, at: '' };
  on._zvsZoneTab('text');
  await vi.waitFor(() => expect(document.querySelector('#ztAllBox')).not.toBeNull());
  on._ztWay('Z', 'each');
  type(document.querySelector<HTMLTextAreaElement>('#ztAllBox')!, 'The keys are here');
  const texted = async (): Promise<unknown[]> => {
    asked.length = 0;
    await on._ztTextAll(pressed());
    return asked.filter(({ path }) => path === '/api/sms/send').map(({ body }) => Object(body).contactId);
  };
  expect(await texted()).toEqual(['ana', 'ben']);
  answers['/api/sms/send'] = { ok: true, at: '' };
  expect([await texted(), document.querySelector<HTMLTextAreaElement>('#ztAllBox')?.value]).toEqual([['ben'], '']);

  on._ztWay('Z', 'group');
  answers['/api/sms/group'] = { ok: true, canRead: true, group: null, rows: [{ who: 'Ana', text: 'On our way', at: '' }] };
  on.onEvent({ type: 'new_texts' });
  await vi.waitFor(() => expect(document.querySelector('#ztAll')?.textContent).toContain('On our way'));
});

test('a step of the buying process is moved up and up by one key', async () => {
  const steps = ['Search', 'Offer', 'Inspection'].map((label) => ({ key: label, label, blurb: '' }));
  answers['GET /api/buyer-zone/process'] = { ok: true, steps };
  const place = document.body.appendChild(Object.assign(document.createElement('div'), { id: 'bzProcess' }));
  place.dataset['zone'] = 'Z';
  await on._bzStepsOpen('Z');
  place.querySelector<HTMLElement>('[aria-label="Move up: step 3"]')!.focus();
  for (let press = 0; press < 2; press += 1) (document.activeElement as HTMLElement).click();
  expect([...place.querySelectorAll<HTMLInputElement>('li input:first-of-type')].map(({ value }) => value).filter(Boolean)).toEqual([
    'Inspection',
    'Search',
    'Offer',
  ]);
  expect((document.activeElement as HTMLInputElement).value).toBe('Inspection');
  on._bzStepsClose('Z');
  place.remove();
});
