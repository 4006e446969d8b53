// Makes an event in four short steps, and opens it on the card that publishes its page.
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, element, on, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, checkbox, field, onPressBeside, openDialog, select, textArea } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { tableName } from '#core/shared/records.ts';
import { saveRecord } from '#book/records/shared/record-routes.ts';
import { _evTimeCompose, zoneChoices, zoneWord } from '#day/calendar/shared/event-time.ts';
import { fromNameDefault } from '../../shared/routes.ts';
import { draftFor } from '../card/draft.ts';

type Format = 'person' | 'online' | 'hybrid';
const firstValues = {
  name: '',
  date: '',
  time: '',
  zone: '',
  description: '',
  format: 'person' as Format,
  location: '',
  address: '',
  link: '',
  /** What was typed as the link to the map while people meet online, or the other way round. */
  otherLink: '',
  fromName: '',
  replyTo: '',
  capacity: '',
  asks: ['Company', 'Title'],
};
let step = 0;
let V = { ...firstValues };

const byId = <Type extends HTMLElement>(id: string): Type | null => document.getElementById(id) as Type | null;
const address = /^[^\s@]+@[^\s@]+\.[a-z]{2,}$/i;
const hasScheme = (url: string): boolean => /^https?:\/\//i.test(url);

/** A field of the wizard: the control's id, and the value that it holds. */
const inputs = {
  esName: 'name',
  esDate: 'date',
  esTime: 'time',
  esZone: 'zone',
  esDesc: 'description',
  esPlace: 'location',
  esAddr: 'address',
  esLink: 'link',
  esFrom: 'fromName',
  esReply: 'replyTo',
  esCap: 'capacity',
} as const;
type InputId = keyof typeof inputs;

const line = (id: InputId, label: string, more: { type?: string; full?: boolean; placeholder?: string; hint?: string } = {}): Html => {
  const { placeholder, ...rest } = more;
  return field({ label, over: true, value: V[inputs[id]], ...rest, more: { id, placeholder } });
};

const asks = ['Company', 'Title', 'Phone', 'Dietary needs'];

interface Step {
  title: string;
  desc: string;
  fields(): Html;
  problem(): string;
}
const steps: readonly Step[] = [
  {
    title: 'What and when',
    desc: 'What guests read first on the page.',
    fields: () => html`${line('esName', 'Title', { full: true })}${line('esDate', 'Date', { type: 'date' })}
      <div class="event-times">
        ${line('esTime', 'Time', { type: 'time' })}
        ${select({ label: 'Time zone', over: true, value: V.zone, choices: zoneChoices(V.zone), more: { id: 'esZone' } })}
      </div>
      ${textArea({ label: 'What it is about', over: true, value: V.description, more: { id: 'esDesc' } })}`,
    problem: () => (V.name ? (V.date ? '' : 'Pick the date.') : 'Give the event a title.'),
  },
  {
    title: 'Where',
    desc: 'A place, a meeting link, or both.',
    fields: () => html`${select({
      label: 'Held',
      over: true,
      full: true,
      value: V.format,
      choices: [
        { value: 'person', label: 'In person' },
        { value: 'online', label: 'Online' },
        { value: 'hybrid', label: 'In person and online' },
      ],
      change: call('_zvEvSetFormat', value),
    })}
    ${V.format !== 'online' && html`${line('esPlace', 'Place')}${line('esAddr', 'Address')}`}
    ${
      V.format === 'person'
        ? line('esLink', 'Map link', { type: 'url', full: true, placeholder: 'Found by its address without one' })
        : line('esLink', 'Meeting link', { type: 'url', full: true, placeholder: 'https://' })
    }`,
    problem() {
      if (V.format !== 'online' && !V.location && !V.address) return 'Where is it? A place or an address.';
      return V.format !== 'person' && !hasScheme(V.link) ? 'Add the meeting link (starting https://).' : '';
    },
  },
  {
    title: 'Who it is from',
    desc: 'How the event’s mail arrives.',
    fields: () =>
      html`${line('esFrom', 'From name', { full: true })}${line('esReply', 'Replies go to', { type: 'email', full: true, placeholder: 'Your own address' })}`,
    problem() {
      if (!V.fromName) return 'Who is it from? It is what guests see in their inbox.';
      return V.replyTo && !address.test(V.replyTo) ? 'Replies go to: that is not an email address.' : '';
    },
  },
  {
    title: 'Guests',
    desc: 'How many there is room for, and what they are asked.',
    fields: () => html`${line('esCap', 'Seats', { placeholder: 'No limit', full: true })}
      <div class="full event-asks">${asks.map((one) => checkbox({ label: one, checked: V.asks.includes(one), more: { 'data-ask': one } }))}</div>`,
    problem: () => '',
  },
];

function draw(): void {
  const place = byId('esStep');
  const now = steps[step];
  if (!place || !now) return;
  const pills = steps.map(({ title }, at) => {
    const state = at === step ? 'on' : at < step ? 'done' : '';
    return html`<li${attributes({ class: state, 'aria-current': at === step && 'step' })}>${at + 1}. ${title}</li>`;
  });
  place.innerHTML = html`<ol class="event-steps">${pills}</ol><h3>${now.title}</h3><p class="muted">${now.desc}</p>
    <div class="form">${now.fields()}</div><p id="esMsg" class="late" role="alert"></p>
    <footer role="none">${step > 0 && button({ label: 'Back', press: call('_zvEvSetGo', 'back', element) })}<span class="grow"></span>
      ${button({
        label: step === steps.length - 1 ? 'Create the event' : 'Next',
        kind: 'primary',
        press: call('_zvEvSetGo', 'next', element),
        more: { id: 'esNext', type: 'submit' },
      })}</footer>`.text;
  place.querySelector<HTMLElement>('.form :is(input, textarea)')?.focus();
}

/** Takes over what the step's controls hold; what it doesn't show stays. */
function take(): void {
  for (const [id, key] of Object.entries(inputs)) {
    const control = byId<HTMLInputElement>(id);
    if (control) Object.assign(V, { [key]: control.value.trim() });
  }
  V.replyTo = V.replyTo.toLowerCase();
  const boxes = [...(byId('zvEvSet')?.querySelectorAll<HTMLInputElement>('[data-ask]') ?? [])];
  if (boxes.length) V.asks = boxes.flatMap((box) => (box.checked ? (box.dataset['ask'] ?? []) : []));
}

const say = (words: string): void => {
  const message = byId('esMsg');
  if (message) message.textContent = words;
};

/** Every install keeps its events under this type. */
const type = 'marketing_event';

async function create(pressed: HTMLButtonElement | null): Promise<void> {
  const rest = atWork(pressed, 'Making it…');
  try {
    const { name, date, description, location, address: street, capacity, fromName, replyTo, time, zone, format, link } = V;
    const record = {
      name,
      date,
      description,
      // One that is online only has no place, though one was typed before that was picked.
      location: format === 'online' ? '' : location,
      address: format === 'online' ? '' : street,
      capacity,
      fromName,
      replyTo,
      time: _evTimeCompose(time, zone || null),
      eventFormat: format === 'person' ? 'in_person' : format,
      // Where people come to a place too, this is the link to its map.
      locationUrl: format === 'hybrid' ? '' : link,
      ...(format !== 'person' && { joinUrl: link }),
    };
    const answer = await ask(saveRecord, { type: tableName(type), record });
    if (!answer.ok || !('record' in answer) || !answer.record?.id)
      throw new Error(('error' in answer && answer.error) || 'The event could not be saved.');
    const made = answer.record;
    // The page's card shows the questions as typed there, to be saved with the rest of it.
    if (V.asks.length && !made['pageForm']) draftFor(made.id, 'epFields', V.asks.join(', '));
    _zvEvSet.close();
    await on.openEntity(type, made);
    const card = byId('epF_name');
    card?.scrollIntoView({ block: 'center' });
    if (card) on.showToast({ kind: 'success', title: 'Event made', msg: 'Check the page card, then press Publish to get the link.' });
  } catch (error) {
    rest();
    say((error as Error).message);
  }
}

interface EventWizard {
  next(pressed?: HTMLButtonElement): Promise<void>;
  back(): void;
  close(): void;
}
export const _zvEvSet: EventWizard = {
  async next(pressed) {
    take();
    const problem = steps[step]?.problem() ?? '';
    if (problem) return say(problem);
    if (step === steps.length - 1) return create(pressed ?? byId('esNext'));
    step += 1;
    return draw();
  },
  back() {
    take();
    step = Math.max(0, step - 1);
    draw();
  },
  close: () => byId<HTMLDialogElement>('zvEvSet')?.close(),
};

export function _zvEvSetGo(way: 'next' | 'back', pressed: HTMLButtonElement): void {
  if (way === 'back') _zvEvSet.back();
  else void _zvEvSet.next(pressed);
}

export function _zvEvSetFormat(format: string): void {
  take();
  // The link to a meeting is not the one to a map.
  if ((format === 'person') !== (V.format === 'person')) [V.link, V.otherLink] = [V.otherLink, V.link];
  V.format = format as Format;
  draw();
}

export async function openWizard(): Promise<void> {
  _zvEvSet.close();
  [step, V] = [0, { ...firstValues, zone: zoneWord(), asks: [...firstValues.asks] }];
  const dialog = openDialog({
    id: 'zvEvSet',
    title: 'Set up an event page',
    width: 560,
    body: html`<p class="muted">Four short steps. Then it opens on the event, ready to publish.</p><div id="esStep"></div>`,
  });
  dialog.addEventListener('submit', (sent) => sent.preventDefault());
  onPressBeside(dialog, () => _zvEvSet.close());
  keepsTyped(dialog, () => {
    take();
    return Boolean(V.name || V.description);
  });
  draw();
  const answer = await ask(fromNameDefault, {});
  if (!answer.ok || !answer.fromName) return;
  const box = byId<HTMLInputElement>('esFrom');
  if (box ? !box.value.trim() : !V.fromName) V.fromName = answer.fromName;
  if (box && !box.value.trim()) box.value = answer.fromName;
}
