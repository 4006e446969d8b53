/** The Text tab of a Rudi Zadu: a conversation with each person on it, and a box that texts them all. */
import { ask } from '#core/page/ask.ts';
import { call, element, on, value, wrap } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, empty, figure, tabs, textArea } from '#core/page/kit.ts';
import { asksBeforeLeaving } from '#core/page/leaving.ts';
import { linked } from '#core/page/linked.ts';
import { type Group, groupThread, sendText, sendToGroup } from '#outreach/texts/shared/routes.ts';
import type { StartZone } from '../../../shared/start-routes.ts';
import { byId } from '../find.ts';
import { mailTime } from './email.ts';
import { addDetail, firstName, namesOf, tell, type Person, zoneInHand } from './zone.ts';

const readAgainMs = 1500;
type Conversation = Pick<Group, 'canRead' | 'group' | 'rows'>;
interface Texting {
  /** With those who can be texted; absent until it is read. */
  group?: Conversation | undefined;
  way: 'group' | 'each';
  typed: string;
  isSending: boolean;
  /** The last text that went to each on their own, and the numbers that have it. */
  sent: { text: string; numbers: Set<string> };
}
const textings = new Map<string, Texting>();
asksBeforeLeaving(() => [...textings.values()].some(({ typed }) => typed.trim() !== ''));
function textingOf(zoneId: string): Texting {
  const texting = textings.get(zoneId) ?? { way: 'group', typed: '', isSending: false, sent: { text: '', numbers: new Set() } };
  textings.set(zoneId, texting);
  return texting;
}

/** Texts go through the Messages app; elsewhere each conversation says so. */
const canText = ({ id }: Person): boolean => on._smsSt(id).d?.platform === 'darwin';
const numberOf = (person: Person): string => (canText(person) && on._smsSt(person.id).d?.phones[0]?.display) || '';
const reachable = ({ people }: StartZone): Person[] => people.filter(numberOf);

export function textHtml({ people }: StartZone): Html {
  if (!people.length) return empty({ text: 'Nobody is on this Rudi Zadu yet. Add them on the Edit tab.' });
  const one = ({ id, name }: Person): Html =>
    card({
      title: name,
      body: on._smsCard(id),
      more: { 'data-person': id },
    });
  return html`<div id="ztAll"></div><div class="zt-people">${people.map(one)}</div>`;
}

/** Reads a conversation anew; what is typed in its box stays. */
async function readThread(id: string): Promise<void> {
  on._smsSt(id).d = null;
  const place = byId(`smsWrap_${id}`);
  if (place) place.innerHTML = empty({ text: 'Reading your texts…' }).text;
  await on._smsLoad(id);
}

export async function textLoad(zone: StartZone): Promise<void> {
  await Promise.all(zone.people.map(({ id }) => readThread(id)));
  if (zoneInHand()?.id !== zone.id) return;
  for (const one of zone.people) if (canText(one) && on._smsSt(one.id).d?.reason === 'no number') askForNumber(zone, one);
  paintAll(zone);
  await groupLoad(zone);
}

function askForNumber(zone: StartZone, person: Person): void {
  const place = byId(`smsWrap_${person.id}`);
  const words = `No mobile number for ${firstName(person.name)} yet. Add it and you can text them from here.`;
  if (place) place.innerHTML = html`${empty({ text: words })}${addDetail(zone.id, person, 'phone')}`.text;
}

async function groupLoad(zone: StartZone): Promise<void> {
  const people = reachable(zone);
  if (people.length < 2) return;
  const answer = await ask(groupThread, { contacts: people.map(({ id }) => id).join(',') });
  textingOf(zone.id).group = answer.ok ? answer : { canRead: false, group: null, rows: [] };
  paintAll(zone);
}

// What the group answers shows by itself, as in each one's own conversation.
wrap('onEvent', 'texts to everyone', (before) => (event) => {
  before(event);
  const zone = event.type === 'new_texts' && byId('ztAll') ? zoneInHand() : undefined;
  if (zone) void groupLoad(zone);
});

function paintAll(zone: StartZone): void {
  const place = byId('ztAll');
  const people = reachable(zone);
  if (!place || zoneInHand()?.id !== zone.id) return;
  if (people.length < 2) return place.replaceChildren();
  const { group, way, typed, isSending } = textingOf(zone.id);
  const box = byId<HTMLTextAreaElement>('ztAllBox');
  const caret = box && box === document.activeElement ? box.selectionStart : undefined;
  const ways = tabs({
    label: 'How it goes',
    look: 'caps',
    tabs: [
      { key: 'group', label: 'One group text' },
      { key: 'each', label: 'One text each' },
    ],
    on: way,
    press: (key) => call('_ztWay', zone.id, key),
  });
  const lines = way === 'group' ? (group?.rows ?? []).slice(-6) : [];
  place.innerHTML = card({
    title: `Text ${namesOf(people)}`,
    actions: ways,
    body: html`${lines.map(({ who, fromMe, text, at }) => html`<div class="zt-line"><b>${fromMe ? 'You' : who}</b><span class="grow">${text ? linked(text) : 'an attachment'}</span>${figure(mailTime(at), 'muted')}</div>`)}
      <div class="zt-write">${textArea({ label: 'Text to everyone', bare: true, rows: 2, value: typed, input: call('_ztAllTyped', zone.id, value), more: { id: 'ztAllBox', placeholder: 'Text message' } })}
      <div class="zt-row"><span class="grow"></span>${button({ label: isSending ? 'Sending…' : 'Send to everyone', icon: 'send', kind: 'line', disabled: isSending, press: call('_ztTextAll', element) })}</div></div>`,
  }).text;
  if (caret === undefined) return;
  const now = byId<HTMLTextAreaElement>('ztAllBox');
  now?.focus();
  now?.setSelectionRange(caret, caret);
}

export function _ztAllTyped(zoneId: string, text: string): void {
  textingOf(zoneId).typed = text;
}

export function _ztWay(zoneId: string, way: string): void {
  const zone = zoneInHand();
  if (zone?.id !== zoneId) return;
  textingOf(zoneId).way = way === 'each' ? 'each' : 'group';
  paintAll(zone);
}

async function textGroup(zone: StartZone, people: readonly Person[], text: string): Promise<boolean> {
  const answer = await ask(sendToGroup, { contacts: people.map(({ id }) => id), text });
  if (!answer.ok) {
    tell('error', 'Not sent', answer.error || 'Messages would not send it.');
    return false;
  }
  if (answer.mode === 'sent') {
    tell('success', 'Sent to the group', namesOf(people));
    setTimeout(() => void groupLoad(zone), readAgainMs);
  } else tell('info', 'Messages is open with your group text', 'Press Send there. After that, group texts go straight from here.');
  return true;
}

/** Whoever has the text already, after a send that did not reach everyone, gets it no second time; nor do two with one number. */
async function textEach({ id: zoneId }: StartZone, people: readonly Person[], text: string): Promise<boolean> {
  const texting = textingOf(zoneId);
  if (texting.sent.text !== text) texting.sent = { text, numbers: new Set() };
  const { numbers } = texting.sent;
  const went: Person[] = [];
  let failure = '';
  for (const one of people) {
    const phone = numberOf(one);
    if (numbers.has(phone)) continue;
    const answer = await ask(sendText, { contactId: one.id, phone, text });
    if (answer.ok) {
      numbers.add(phone);
      went.push(one);
    } else failure = answer.error || 'Messages would not send it';
  }
  if (!failure) tell('success', `Texted ${namesOf(people)}`, 'Each on their own.');
  else if (went.length) tell('warning', `Texted ${namesOf(went)}`, `Not to everyone: ${failure}`);
  else tell('error', 'Not sent', failure);
  setTimeout(() => went.forEach(({ id }) => void on._smsLoad(id)), readAgainMs);
  if (!failure) texting.sent = { text: '', numbers: new Set() };
  return !failure;
}

export async function _ztTextAll(pressed: HTMLButtonElement): Promise<void> {
  const zone = zoneInHand();
  const texting = zone && textingOf(zone.id);
  if (!zone || !texting || texting.isSending) return;
  const text = texting.typed.trim();
  if (!text) return byId('ztAllBox')?.focus();
  const label = pressed.textContent;
  texting.isSending = true;
  Object.assign(pressed, { disabled: true, textContent: 'Sending…' });
  const people = reachable(zone);
  const allWent = texting.way === 'group' ? await textGroup(zone, people, text) : await textEach(zone, people, text);
  texting.isSending = false;
  Object.assign(pressed, { disabled: false, textContent: label });
  if (allWent && texting.typed.trim() === text) texting.typed = '';
  paintAll(zone);
}

/** Somebody can be texted now. */
export async function takeNumber(zone: StartZone, contactId: string): Promise<void> {
  await readThread(contactId);
  paintAll(zone);
  await groupLoad(zone);
}
