import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { expose, on } from '#core/page/handlers.ts';
import { openFrame, serve, type Served } from '#core/page/testing.ts';
import { zoneWord } from '#day/calendar/shared/event-time.ts';
import { type FormField, longest, type PageBlock, sentKey } from '../../shared/page-design.ts';

let served: Served;
let builder: typeof import('./index.ts');
let keys: typeof import('./rich-keys.ts');
const event = { id: 'e1', name: 'Gala', description: 'A night out', pageForm: { fields: [] as FormField[] } };
const find = <Type extends HTMLElement>(selector: string): Type => document.querySelector<Type>(selector)!;
const shown = (): string =>
  find<HTMLIFrameElement>('#epdPrev').srcdoc + (find<HTMLIFrameElement>('#epdPrev').contentDocument?.body.innerHTML ?? '');

beforeAll(async () => {
  openFrame();
  served = serve({ '/api/events/page-hosts': { ok: true, hosts: [{ name: 'Ann Quill' }], hostGroups: [], hostLogos: {} } });
  expose({
    _edtDef: () => undefined,
    _entityDetailRefresh: () => {},
    _entityReloadRecord: () => {},
    _openEntityPage: () => {},
    openEntity: () => {},
    _trackAgo: () => '',
    _zvsAction: () => {},
  });
  Object.assign(window, { _entityDetailState: { type: 'marketing_event', id: 'e1', record: event } });
  await import('../second-half.ts');
  [builder, keys] = [await import('./index.ts'), await import('./rich-keys.ts')];
});
beforeEach(() => {
  openFrame();
  served.asked.length = 0;
});

test.each<[string, Parameters<typeof keys.richEdit>[1], string]>([
  ['a [b] c', 'b', 'a **[b]** c'],
  ['a **[b]** c', 'b', 'a [b] c'],
  ['a [**b**] c', 'b', 'a [b] c'],
  ['**[b]**', 'i', '***[b]***'],
  ['*[b]*', 'i', '[b]'],
  ['x[]', 'i', 'x*[italic text]*'],
  ['o[ne\n\n- two\n]three', 'ol', '[1. one\n\n2. two]\nthree'],
  ['[1. one\n2) two]', 'ol', '[one\ntwo]'],
  ['[1. one]', 'ul', '[- one]'],
  ['[]\none', 'ul', '[]\none'],
])('%j with %s pressed is %j', (before, kind, after) => {
  const [from, to] = [before.indexOf('['), before.indexOf(']') - 1];
  const { value, ...at } = keys.richEdit({ value: before.replace(/[[\]]/g, ''), from, to }, kind);
  expect(`${value.slice(0, at.from)}[${value.slice(at.from, at.to)}]${value.slice(at.to)}`).toBe(after);
});

test('a press of the toolbar shows in the preview, and can be undone', async () => {
  builder.openBuilder('marketing_event', event);
  on._epdAdd('text');
  const area = find<HTMLTextAreaElement>('.epd-rich textarea');
  area.focus();
  document.execCommand('insertText', false, 'one\ntwo');
  area.select();
  on._epRt(area.id, 'ul');
  expect([area.value, area.selectionStart, area.selectionEnd]).toEqual(['- one\n- two', 0, 11]);
  await expect.poll(shown).toContain('<li>one</li>');
  document.execCommand('undo');
  expect(area.value).toBe('one\ntwo');
});

test('a text that is longer than the page takes ends in the builder where it will end there', () => {
  builder.openBuilder('marketing_event', event);
  on._epdAdd('speakers');
  on._epdEntryAdd(document.querySelectorAll('.epd-block').length - 2, 'people');
  on._epdAdd('text');
  const typed = (selector: string): string => {
    const box = find<HTMLInputElement | HTMLTextAreaElement>(selector);
    box.focus();
    document.execCommand('insertText', false, 'x'.repeat(7000));
    return box.value;
  };
  expect(typed('.epd-entry input[oninput*=blurb]')).toHaveLength(longest.blurb);
  expect(typed('.epd-rich textarea')).toHaveLength(longest.text);
});

test('who adds a line to the agenda writes it next, and the page shows it; a video shows with its link', () => {
  builder.openBuilder('marketing_event', event);
  const rowOf = (name: string): HTMLElement => find(`[aria-label="Show ${name}"]`).closest<HTMLElement>('.epd-block')!;
  const isOn = (name: string): boolean => find<HTMLInputElement>(`[aria-label="Show ${name}"]`).checked;
  const at = Number(rowOf('Agenda').dataset['at']);
  rowOf('Agenda').querySelector<HTMLElement>('.two')!.click();
  for (const time of ['9:00', '10:30']) {
    on._epdEntryAdd(at, 'rows');
    document.execCommand('insertText', false, time);
  }
  expect([...document.querySelectorAll<HTMLInputElement>('.epd-entry input[oninput*=time]')].map(({ value }) => value)).toEqual([
    '9:00',
    '10:30',
  ]);
  expect([isOn('Agenda'), isOn('Speakers')]).toEqual([true, false]);
  // Who hides it keeps it hidden while they write on.
  on._epdSwitch(at, 'on', false);
  on._epdEntryAdd(at, 'rows');
  expect(isOn('Agenda')).toBe(false);

  rowOf('Video').querySelector<HTMLElement>('.two')!.click();
  rowOf('Video').querySelector<HTMLInputElement>('input[type=url]')!.focus();
  for (const letter of 'https') document.execCommand('insertText', false, letter);
  expect([isOn('Video'), rowOf('Video').querySelector<HTMLInputElement>('input[type=url]')!.value]).toEqual([true, 'https']);
});

test.each([
  ['Member, Guest ($1,200), Student', ['Member', 'Guest ($1,200)', 'Student']],
  ['100,200,300', ['100', '200', '300']],
])('the choices %j are %j', async (typed, choices) => {
  builder.openBuilder('marketing_event', event);
  on._epdFieldAdd();
  const at = document.querySelectorAll('[id^=epdQ_]').length - 1;
  on._epdField(at, 'label', 'Ticket');
  on._epdField(at, 'type', 'select');
  on._epdField(at, 'options', typed);
  const offered = (): (string | null)[] =>
    [...(find<HTMLIFrameElement>('#epdPrev').contentDocument?.querySelectorAll('option') ?? [])].map(({ textContent }) => textContent);
  await expect.poll(() => offered().slice(1)).toEqual(choices);
});

test('what is designed shows at once, and is saved with the questions in order; a failed save loses nothing', async () => {
  builder.openBuilder('marketing_event', event);
  await expect.poll(shown).toContain('A night out');
  await expect.poll(shown).toContain('Ann Quill');
  on._epdAdd('faq');
  const blocks = [...document.querySelectorAll('.epd-block')];
  expect(blocks.slice(-2).map((one) => one.querySelector('.cut')?.textContent)).toEqual(['Good to know', 'You’re registered']);
  on._epdEntryAdd(blocks.length - 2, 'items');
  on._epdSet(blocks.length - 2, 'items.0.q', 'Dogs <too>?');
  on._epdSet(blocks.length - 2, 'title', 'Questions');
  expect(find(`.epd-block[data-at="${blocks.length - 2}"] .two`).textContent).toBe('QuestionsQuestions and answers');
  on._epdFieldAdd();
  on._epdField(0, 'label', ' Dietary needs ');
  on._epdFieldAdd();
  // Both would go out under one key, and only the first be asked.
  for (const [at, part] of ['morning', 'afternoon'].entries()) {
    on._epdFieldAdd();
    on._epdField(at + 2, 'label', `Which of these sessions will you attend in the ${part}?`);
  }
  await expect.poll(shown).toContain('Dogs &lt;too&gt;?');
  served.answers['POST /api/entity/marketing_event'] = { ok: false, error: 'The disk is full.' };
  const save = find<HTMLButtonElement>('#epdSave');
  await on._epdKeep(save);
  expect(find('#toasts').textContent).toContain('The disk is full.');
  served.answers['POST /api/entity/marketing_event'] = ({ record }: { record: object }) => ({
    ok: true,
    id: 'e1',
    record: { ...event, ...record },
  });
  await on._epdKeep(save);
  const { record } = served.asked.at(-1)!.body as { record: { pageBlocks: PageBlock[]; pageForm: typeof event.pageForm } };
  const [diet, ...sessions] = record.pageForm.fields;
  expect(diet).toEqual({ key: 'dietary_needs', label: 'Dietary needs', type: 'text', required: false });
  expect(new Set(sessions.map(({ key }) => sentKey(key))).size).toBe(2);
  expect(record.pageBlocks.at(-2)).toMatchObject({ kind: 'faq', on: true, items: [{ q: 'Dogs <too>?' }] });
  expect(find('#epdMsg').textContent).toBe('Saved — press Update & republish on the card to put it on the page.');
  // The questions may have been changed in another window since.
  on._epdSwitch(0, 'on', false);
  await on._epdKeep(save);
  expect(Object.keys((served.asked.at(-1)!.body as { record: object }).record)).toEqual(['id', 'pageBlocks']);
});

test('a header picture is shrunk to the width of a page, and its copy for mails fits them', async () => {
  const canvas = Object.assign(document.createElement('canvas'), { width: 2000, height: 400 });
  const blob = await new Promise<Blob>((done) => canvas.toBlob((made) => done(made!)));
  const encoded = await new Promise<string>((done) => void on._erImgEncode(new File([blob], 'a.png', { type: 'image/png' }), done));
  const picture = Object.assign(new Image(), { src: encoded });
  await picture.decode();
  expect([picture.naturalWidth, picture.naturalHeight]).toEqual([1600, 320]);
  const mail = await new Promise((done) => void on._erImgEmailRendition(encoded, done));
  expect(mail).toMatchObject({ w: 560, h: 112 });
  expect(await new Promise((done) => void on._erImgEmailRendition('data:image/png;base64,AA', done))).toBeNull();
});

test('of more pictures than a gallery holds, the rest is named', async () => {
  builder.openBuilder('marketing_event', event);
  on._epdAdd('gallery');
  const at = [...document.querySelectorAll('.epd-block')].length - 2;
  const canvas = Object.assign(document.createElement('canvas'), { width: 4, height: 4 });
  const blob = await new Promise<Blob>((done) => canvas.toBlob((made) => done(made!)));
  const chosen = new DataTransfer();
  for (let one = 0; one < 14; one++) chosen.items.add(new File([blob], `${one}.png`, { type: 'image/png' }));
  const press = vi.spyOn(HTMLInputElement.prototype, 'click').mockImplementation(function (this: HTMLInputElement) {
    this.files = chosen.files;
    this.dispatchEvent(new Event('change'));
  });
  await on._epdPictures(at);
  press.mockRestore();
  expect(find('#toasts').textContent).toContain('2 pictures left out');
});

test('the wizard asks for what a page needs, and opens the event that it made', async () => {
  served.answers['/api/events/from-name-default'] = { ok: true, fromName: 'Quill Events' };
  served.answers['POST /api/entity/marketing_event'] = ({ record }: { record: object }) => ({
    ok: true,
    id: 'e2',
    record: { ...record, id: 'e2' },
  });
  await on._zvEventSetup();
  const type = (id: string, value: string): void => void (find<HTMLInputElement>(`#${id}`).value = value);
  const said = async (): Promise<string> => {
    await on._zvEvSet.next();
    return find('#esMsg')?.textContent ?? '';
  };
  expect(await said()).toBe('Give the event a title.');
  type('esName', 'Tasting');
  expect(await said()).toBe('Pick the date.');
  type('esDate', '2027-04-02');
  type('esTime', '18:00');
  await said();
  type('esPlace', 'Pier 3');
  type('esLink', 'https://maps.example/pier-3');
  on._zvEvSetFormat('online');
  expect(await said()).toBe('Add the meeting link (starting https://).');
  type('esLink', 'https://zoom.us/j/1');
  await said();
  type('esReply', 'ANN@quill.example');
  await said();
  await said();
  expect(served.asked.find(({ path }) => path === '/api/entity/marketing_event')?.body).toMatchObject({
    record: {
      name: 'Tasting',
      time: `6:00 PM ${zoneWord()}`.trim(),
      eventFormat: 'online',
      joinUrl: 'https://zoom.us/j/1',
      location: '',
      fromName: 'Quill Events',
      replyTo: 'ann@quill.example',
    },
  });
  expect(document.querySelector('#zvEvSet[open]')).toBeNull();
});

test('a block, a line or a question that was taken out comes back as it was written, where it stood', () => {
  builder.openBuilder('marketing_event', {
    ...event,
    pageForm: { fields: [{ key: 'diet', label: 'Diet', type: 'text', required: false }] },
  });
  const undo = (): void =>
    [...document.querySelectorAll<HTMLElement>('#toasts button')].findLast((one) => one.textContent === 'Undo')?.click();
  const written = (): string => find('#epdList').innerHTML.replace(/field-\d+/g, '');
  on._epdAdd('agenda');
  const at = document.querySelectorAll('.epd-block').length - 2;
  on._epdEntryAdd(at, 'rows');
  document.execCommand('insertText', false, '9:00');
  on._epdSwitch(at, 'on', true);
  const before = written();
  for (const remove of [() => on._epdRemove(at), () => on._epdEntryRemove(at, 'rows', 0), () => on._epdFieldRemove(0)]) {
    remove();
    expect(written()).not.toBe(before);
    undo();
    expect(written()).toBe(before);
  }
});
