/** The settings of a Rudi Zadu over its editor: one line, or the form with the people who read it. */
import { atWork } from '#core/page/at-work.ts';
import { ask, noServer } from '#core/page/ask.ts';
import { rememberFocus } from '#core/page/focus-again.ts';
import { call, checked, element, event, on, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { avatar, button, chip, empty, field, iconButton, row, sectionHead, select, textArea, toggle, tryAgain } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { typedSearch } from '#core/page/typing-pause.ts';
import { isFullAddress } from '#core/shared/header-addresses.ts';
import { tableName } from '#core/shared/records.ts';
import { text } from '#book/records/shared/first-text.ts';
import { linkRecords, oneRecord, saveFieldValue } from '#book/records/shared/record-routes.ts';
import { type RecordHit, recordSearch } from '#book/search/shared/record-search.ts';
import { saveContactData } from '#book/notes/shared/contact-data.ts';
import { contactLookup } from '#mail/capture/shared/mail-clips.ts';
import { type ZoneDraft, zoneDraft } from '../../shared/buyer-zone.ts';
import type { BuyerZone } from '../../shared/home-records.ts';
import { openEditor, park, rebuildEditor } from './editor.ts';
import { byId } from './find.ts';

const table = tableName('buyer_zone');
const states = ['Active', 'Paused', 'Closed'];

/** The record as it was read last. */
export let _zeRec: BuyerZone | undefined;
interface Read {
  id: string;
  record: BuyerZone;
  /** Absent when it could not be read. */
  draft?: ZoneDraft | undefined;
}
let last: Read | undefined;
const isFormOpen = new Map<string, boolean>();
/** What stands in the form's fields and is not saved yet, by their ids. */
const typed = new Map<string, string>();
let hits: RecordHit[] = [];

const tell = (kind: 'success' | 'warning' | 'error', title: string, msg?: string): void => void on.showToast({ kind, title, msg });

function say(words: string, isBad = false): void {
  const line = byId('zeSaid');
  if (line) Object.assign(line, { textContent: words, className: `sm ${isBad ? 'late' : 'muted'}` });
}

/** A record that is asked for by its id is refused only when there is none. */
const isGone = (answer: { ok: boolean; error?: string }): boolean => !answer.ok && answer.error !== noServer;

export async function settingsLoad(zoneId: string): Promise<void> {
  const [found, draft] = await Promise.all([ask(oneRecord, { type: table, id: zoneId }), ask(zoneDraft, { recordId: zoneId })]);
  const place = byId('zeSettings');
  if (place?.dataset['zone'] !== zoneId) return;
  if (!found.ok) {
    const said = isGone(found)
      ? { text: 'This Rudi Zadu is not on file any more.' }
      : {
          text: `The settings could not be read: ${found.error}`,
          action: tryAgain(call('_zeSettings', zoneId, isFormOpen.get(zoneId) ?? false)),
        };
    place.innerHTML = empty({ ...said, alert: true }).text;
    return;
  }
  _zeRec = found.record as BuyerZone;
  if (last?.id !== zoneId) {
    typed.clear();
    hits = [];
  }
  last = { id: zoneId, record: _zeRec, draft: draft.ok ? draft : undefined };
  paint();
}

function paint(): void {
  const place = byId('zeSettings');
  if (!last || place?.dataset['zone'] !== last.id) return;
  if (last.draft && !last.draft.buyers.length) isFormOpen.set(last.id, true);
  const focusAgain = rememberFocus();
  place.innerHTML = (isFormOpen.get(last.id) ? form(last) : summary(last)).text;
  focusAgain(place);
}

function warnings({ draft }: Read): Html {
  const asks = (draft?.signInAsks ?? []).map(({ email, name }, at) => html`${at > 0 && ', '}<b>${email}</b>${name && ` (${name})`}`);
  return html`${asks.length > 0 && html`<p class="soon">Signed in but not on this zone: ${asks}. Add them under Settings to let them in.</p>`}
    ${draft?.me === false && html`<p class="soon">Your listings will not show on their page: no contact carries your email. Open the <b>You</b> block in the editor below and pick who you are.</p>`}`;
}

function summary(read: Read): Html {
  const { id, record, draft } = read;
  const parts = [
    draft?.buyers.map(({ name }) => name).join(', '),
    record.signIn ? 'Sign-in required' : 'Their link opens it, no sign-in',
    text(record.status) || 'Active',
  ];
  const change = chip({
    label: 'Change',
    press: call('_zeSettings', id, true),
    more: { title: 'Name, status, the people on it, sign-in, your note' },
  });
  return html`<div class="ze-line"><b>Settings</b><span class="grow cut">${parts.filter(Boolean).join(' · ')}</span>${change}</div>${warnings(read)}`;
}

function form(read: Read): Html {
  const { id, record, draft } = read;
  const status = text(record.status) || 'Active';
  const close = Boolean(draft?.buyers.length) && button({ label: 'Done', small: true, press: call('_zeSettings', id, false) });
  const typedIn = (name: string, stored = ''): string => typed.get(name) ?? stored;
  const fresh = (label: string, name: string, type = 'text'): Html =>
    field({ label, type, over: true, value: typedIn(name), more: { id: name } });
  const one = ({ id: person, name, email }: ZoneDraft['buyers'][number]): Html =>
    row({
      mark: avatar({ name, size: 28 }),
      title: name,
      detail: email || 'No email on file',
      press: call('_openEntityPage', 'contact', person),
      actions: iconButton({ label: `Take ${name} off`, icon: 'close', small: true, press: call('_zeUnlink', id, person, name) }),
    });
  return html`${sectionHead({ title: 'Settings', actions: html`<span id="zeSaid" class="sm muted" role="status"></span>${close}` })}
    <div class="ze-form"${attributes({ oninput: call('_zeTyped', event) })}><div>
      ${field({ label: 'Name', value: typedIn('zeName', text(record.name)), change: call('_zeSave', id, 'name', value), more: { id: 'zeName' } })}
      ${select({ label: 'Status', value: status, choices: [...new Set([...states, status])], change: call('_zeSave', id, 'status', value) })}
      ${toggle({ label: 'They must sign in to open it', checked: record.signIn === true, change: call('_bzSignIn', id, checked, element) })}
      ${textArea({ label: 'Your note', over: true, rows: 2, value: typedIn('zeNote', text(record.agentNote)), change: call('_zeSave', id, 'agentNote', value), hint: 'Only you read it.', more: { id: 'zeNote' } })}
      ${button({ label: 'Delete this Rudi Zadu', small: true, kind: 'danger', press: call('_zeDelete', id) })}
    </div><div>
      ${draft ? html`${draft.buyers.map(one)}${!draft.buyers.length && empty({ text: 'Nobody is on it yet. Add who it is for.' })}` : empty({ text: 'The people on it could not be read.', action: tryAgain(call('_zeSettings', id, true)), alert: true })}
      ${field({ label: 'Add a contact', value: typedIn('zeAddQ'), input: call('_zeFind', value), more: { id: 'zeAddQ', placeholder: 'A name or an email address' } })}
      <div id="zePick">${found()}</div>
      <div class="ze-new">${fresh('First name', 'zeNewFirst')}${fresh('Last name', 'zeNewLast')}${fresh('Email', 'zeNewEmail', 'email')}</div>
      ${button({ label: 'Add them', small: true, kind: 'line', press: call('_zeNew', id, element) })}
    </div></div>${warnings(read)}`;
}

function found(): Html {
  const onIt = new Set(last?.draft?.buyers.map(({ id }) => id));
  const add = (id: string): Html =>
    button({ label: 'Add', small: true, kind: 'line', press: call('_zeLink', last?.id ?? '', id, element) });
  return html`${hits
    .filter(({ id }) => !onIt.has(id))
    .map(({ id, name, email, sub }) => row({ mark: avatar({ name, size: 28 }), title: name, detail: email || sub, actions: add(id) }))}`;
}

/** Keeps what is typed, so that it outlives a drawing of the page. */
export function _zeTyped({ target }: Event): void {
  if (target instanceof HTMLInputElement || target instanceof HTMLTextAreaElement) if (target.id) typed.set(target.id, target.value);
}

const finding = typedSearch(
  220,
  (q) => ask(recordSearch, { type: 'contact', q, mode: 'work' }),
  (answer) => {
    if (!answer.ok) return say(`The search did not answer: ${answer.error}`, true);
    hits = answer.results.filter(({ entityType, otherSide }) => entityType === 'contact' && !otherSide).slice(0, 8);
    const place = byId('zePick');
    if (place) place.innerHTML = found().text;
  },
);
export function _zeFind(words: string): void {
  finding.cancel();
  if (words.trim().length >= 2) return finding.search(words.trim());
  hits = [];
  byId('zePick')?.replaceChildren();
}

export function _zeSettings(zoneId: string, isOpen: boolean): void {
  isFormOpen.set(zoneId, isOpen);
  if (last?.id === zoneId) paint();
  void settingsLoad(zoneId);
}

export async function _zeReopen(): Promise<void> {
  const zoneId = byId('zeSettings')?.dataset['zone'];
  if (zoneId) await openEditor(zoneId);
}

export async function _zeSave(zoneId: string, key: string, given: string): Promise<void> {
  const stored = key === 'name' ? given.trim() : given;
  if (key === 'name' && !stored) {
    // The next drawing shows the name that it still has.
    typed.delete('zeName');
    return say('A Rudi Zadu needs a name.', true);
  }
  say('Saving…');
  const answer = await ask(saveFieldValue, { entityType: table, entityId: zoneId, key, value: stored });
  if (!answer.ok) return say(`Not saved: ${answer.error || 'try again'}`, true);
  const box = key === 'name' ? 'zeName' : 'zeNote';
  if (key !== 'status' && typed.get(box) === given) typed.delete(box);
  if (last?.id === zoneId) Object.assign(last.record, { [key]: stored });
  say('Saved');
  if (key === 'name') await on._zvsZoneChanged(zoneId);
}

async function link(zoneId: string, contactId: string): Promise<void> {
  const answer = await ask(linkRecords, { type: table, action: 'link', fromId: zoneId, toId: contactId });
  if (!answer.ok) throw new Error(answer.error);
}

/** Does what adds somebody while its button says so; the button comes back when it fails. */
async function adding(zoneId: string, pressed: HTMLButtonElement, add: () => Promise<string>): Promise<void> {
  const done = atWork(pressed, 'Adding…');
  try {
    await peopleChanged(zoneId, await add());
  } catch (error) {
    tell('error', 'Could not add them', (error as Error).message);
  }
  done();
}

export function _zeLink(zoneId: string, contactId: string, pressed: HTMLButtonElement): Promise<void> {
  return adding(zoneId, pressed, async () => {
    await link(zoneId, contactId);
    typed.delete('zeAddQ');
    return contactId;
  });
}

async function contactOf(email: string, firstName: string, lastName: string): Promise<string> {
  const known = await ask(contactLookup, { email });
  if (!known.ok) throw new Error(known.error);
  const person = known.matches.find(({ via, id }) => via === 'email' && id);
  if (person) return person.id;
  const made = await ask(saveContactData, { type: 'contact', key: email, fields: { firstName, lastName } });
  if (!made.ok || !made.entityId) throw new Error((!made.ok && made.error) || 'the contact was not made');
  return made.entityId;
}

const newFields = ['zeNewFirst', 'zeNewLast', 'zeNewEmail'];
export async function _zeNew(zoneId: string, pressed: HTMLButtonElement): Promise<void> {
  const [first = '', lastName = '', address = ''] = newFields.map((id) => byId<HTMLInputElement>(id)?.value.trim() ?? '');
  const email = address.toLowerCase();
  if (!isFullAddress(email)) {
    tell('warning', 'Their email, please', 'Their link and their sign-in go to it.');
    return byId('zeNewEmail')?.focus();
  }
  await adding(zoneId, pressed, async () => {
    const contactId = await contactOf(email, first, lastName);
    await link(zoneId, contactId);
    for (const id of newFields) typed.delete(id);
    return contactId;
  });
}

export async function _zeUnlink(zoneId: string, contactId: string, name: string): Promise<void> {
  const lines = ['Their contact stays as it is.', 'Press Update the Rudi Zadu in the editor so their page catches up.'];
  if (!(await showConfirm(`Take ${name} off this Rudi Zadu?`, lines, 'Take them off'))) return;
  const answer = await ask(linkRecords, { type: table, action: 'unlink', fromId: zoneId, toId: contactId });
  if (!answer.ok) return tell('error', 'Could not take them off', answer.error);
  await peopleChanged(zoneId, '');
}

/** The builder's list of people is fixed when it opens, so it opens anew. */
async function peopleChanged(zoneId: string, newcomer: string): Promise<void> {
  finding.cancel();
  hits = [];
  typed.delete('zeAddQ');
  await Promise.all([settingsLoad(zoneId), on._zvsZoneChanged(zoneId)]);
  await rebuildEditor(zoneId, newcomer);
}

export async function _zeDelete(zoneId: string): Promise<void> {
  // Without its page's id only the record would go, and the page would stay public.
  const draft = await ask(zoneDraft, { recordId: zoneId });
  if (!draft.ok) return tell('error', 'Could not delete it', draft.error);
  await on._reZoneDelete(zoneId, draft.roomId, (_zeRec?.id === zoneId && text(_zeRec.name)) || 'this Rudi Zadu');
  const still = await ask(oneRecord, { type: table, id: zoneId });
  if (!isGone(still)) return;
  park(true);
  on._zvsBack();
}
