// Files what readers send from their pages: on the Work Zone's record, and on the accounts.
import { createHash } from 'node:crypto';
import type { App } from '#core/server/app.ts';
import { pause } from '#core/server/pause.ts';
import { reasonOf } from '#core/server/trouble.ts';
import { notes } from '#book/notes/server/door.ts';
import type { Contact } from '#book/contacts/shared/contact.ts';
import { addressesHeld } from '#book/contacts/shared/other-addresses.ts';
import { splitName } from '#book/contacts/shared/person-name.ts';
import { _ctNameKey } from '#book/contacts/shared/same-person.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { viewerOf, type Act } from '#zones/hub/shared/acts.ts';
import { cut } from '#zones/hub/shared/cut.ts';
import { someReader } from '#zones/hub/shared/work-forms.ts';
import type { Zone } from '#zones/hub/shared/zone.ts';
import { turns, type Arrival } from '#zones/hub/server/door.ts';
import type { ReaderTodo, WorkZone } from '#zones/hub/shared/work-zone.ts';
import type { WorkTodo } from '#zones/hub/shared/work.ts';
import { personKey, readersOf } from '../shared/rules.ts';
import { dayText } from '../shared/updates.ts';
import { workZones, type Filing, type ReaderForm } from './door.ts';
import { dayOf } from './record.ts';
import '../shared/from-reader.ts';

const mostFiled = 400;
/** A pasted transcript comes whole. */
const longestText = 20_000;
const mostDrops = 200;
const mostAcks = 400;
type FileForm = (form: ReaderForm, filing: Filing) => unknown;

const channels: { readonly [channel: string]: string } = {
  call: 'Call',
  meeting: 'Meeting',
  email: 'Email',
  text: 'Text',
  teams: 'Teams',
  huddle: 'Slack huddle',
};
const channelOf = ({ channel = '' }: ReaderForm['fields']): string => (Object.hasOwn(channels, channel) ? channel : 'call');

/** Colleagues who feed a page each file what is sent from it, on accounts that they share: by one id it is one record. */
function idFor(prefix: 'Note-' | 'Act-' | 'Cont', { sending, title, fields }: ReaderForm): string {
  const source = [sending, title, fields['accountId']].join(' ');
  return prefix + createHash('sha256').update(source).digest('hex').slice(0, 16);
}

function tick({ id = '' }: ReaderForm['fields'], on: boolean, by: string, at: string, { zone, zones, app }: Filing): unknown {
  const isIt = (todo: ReaderTodo): boolean => todo.id === id || todo.key === id;
  if (zone.todos?.some(isIt))
    return zones.change(zone, ({ todos = [] }) => ({ todos: todos.map((todo) => (isIt(todo) ? { ...todo, done: on } : todo)) }));
  // A task of the owner's is done only where it was offered on this very page.
  const offered =
    offeredOn(app.store.get('prospect_room', zone.roomId ?? '')).some((one) => one.id === id) || Object.hasOwn(zone.ticked ?? {}, id);
  if (!offered) return undefined;
  if (app.store.get('activity', id)?.activityType)
    void app.store.patch('activity', id, on ? { status: 'done', completedAt: at } : { status: 'open', completedAt: undefined }, {
      actor: 'zone',
    });
  return zones.change(zone, ({ ticked = {} }) => ({
    ticked: on ? { ...ticked, [id]: { by, at } } : Object.fromEntries(Object.entries(ticked).filter(([key]) => key !== id)),
  }));
}

function offeredOn(room: Pick<Zone, 'content'> | null): WorkTodo[] {
  const { suggested = [], accounts = [] } = room?.content?.work ?? {};
  return [...suggested, ...accounts.flatMap(({ todos = [] }) => todos)].filter(({ own }) => !own);
}

async function addContact(form: ReaderForm, { app: { store } }: Filing): Promise<void> {
  const { fields, by, at } = form;
  const { accountId: companyId = '', name = '', title = '', phone = '' } = fields;
  const email = personKey(fields['email']);
  if (!name.trim()) return;
  const { first: firstName, last: lastName } = splitName(cut(name.trim(), 120));
  const key = _ctNameKey(firstName, lastName);
  const isNamed = (one: Contact): boolean =>
    key ? _ctNameKey(one.firstName ?? '', one.lastName ?? '') === key : personKey(one.name) === personKey(name);
  const people = await store.find('contact', { companyId });
  const known =
    people.find((one) => addressesHeld(one).includes(email)) ??
    people.find((one) => isNamed(one) && !(email && addressesHeld(one).length > 0));
  const typed = { jobTitle: cut(title.trim(), 120), phone: cut(phone.trim(), 60), email };
  // What the owner has on file stands; the reader only fills what is missing.
  const missing = Object.entries(typed).filter(([field, value]) => value && !(known && Reflect.get(known, field)));
  const added = Object.fromEntries(missing);
  if (known) {
    if (missing.length) await store.patch('contact', known.id, added, { actor: 'zone' });
    return;
  }
  const company = store.get('company', companyId);
  await store.put(
    'contact',
    {
      id: idFor('Cont', form),
      firstName,
      lastName,
      companyId,
      company: company?.companyName ?? '',
      source: `Added by ${by} on ${_cfDayOf(at)}`,
      ...added,
    },
    { actor: 'zone' },
  );
}

/** On the account, as held by the reader. */
function logReach(form: ReaderForm, { zone, app }: Filing, subject: string, text: string, talkedTo: string): unknown {
  const { fields, by, at } = form;
  const [id, { accountId = '' }] = [idFor('Act-', form), fields];
  if (app.store.get('activity', id)) return undefined;
  return app.use(notes).addActivityToEntity('company', accountId, {
    id,
    activityType: channelOf(fields),
    subject,
    notes: text,
    status: 'done',
    date: at,
    completedAt: at,
    source: 'work_zone',
    readerName: by,
    readerZone: zone.id,
    talkedTo,
  });
}

async function propose({ fields, by, at }: ReaderForm, { zone, zones, fileTask }: Filing): Promise<void> {
  const { accountId: cid = '', stage = '', closeDate = '', note = '' } = fields;
  const day = dayOf(closeDate);
  if (!stage && !day) return;
  const change = [stage && `stage → ${cut(stage, 40)}`, day && `close ${dayText(day)}`].filter(Boolean).join(', ');
  const subject = `${by} proposes for ${cut(fields['deal'], 120) || 'a deal'}: ${change}`;
  const taskId = await fileTask({
    cid,
    at,
    subject,
    notes: [cut(note, 300), 'Apply it on the deal, or pass and close this task.'].filter(Boolean).join('\n'),
  });
  await zones.addProposal(zone, { ...fields, cid, by, taskId });
}

/** Those of the records and accounts themselves; other features bring theirs. */
export const ownForms: { readonly [title: string]: FileForm } = {
  wz_todo: ({ fields, by }, { zone, zones }) =>
    fields['text']?.trim() &&
    zones.addTodo(zone, { text: fields['text'].trim(), due: fields['due'], cid: fields['accountId'], key: fields['key'], by }),
  wz_todo_done: ({ fields, by, at }, filing) => tick(fields, true, by, at, filing),
  wz_todo_undo: ({ fields, by, at }, filing) => tick(fields, false, by, at, filing),
  wz_accept: ({ fields, by }, { zone, zones }) => zones.acceptTask(zone, fields['id'] ?? '', by, true),
  wz_decline: ({ fields, by }, { zone, zones }) => zones.acceptTask(zone, fields['id'] ?? '', by, false),
  wz_archive: ({ fields, by }, { zone, zones }) => zones.archive(zone, fields['accountId'] ?? '', by, true),
  wz_restore: ({ fields, by }, { zone, zones }) => zones.archive(zone, fields['accountId'] ?? '', by, false),
  wz_propose: propose,
  wz_ack: ({ fields: { id = '' }, at }, { zone, zones }) =>
    id &&
    zones.change(zone, ({ acks = {}, updates = [] }) => {
      const text = updates.find((entry) => entry.id === id)?.text ?? '';
      return { acks: Object.fromEntries([...Object.entries(acks), [id, { at, text }] as const].slice(-mostAcks)) };
    }),
  wz_note(form, { zone, app }) {
    const { by, at } = form;
    const [id, { accountId = '', text = '' }] = [idFor('Note-', form), form.fields];
    if (!text.trim() || app.store.get('note', id)) return undefined;
    return app.use(notes).addNoteToEntity('company', accountId, {
      id,
      title: `From ${by}`,
      text: cut(text.trim(), longestText),
      date: at,
      source: 'work_zone',
      readerName: by,
      readerZone: zone.id,
    });
  },
  wz_log(form, filing) {
    const { who = '', text = '' } = form.fields;
    const subject = `${channels[channelOf(form.fields)]} with ${cut(who, 120) || 'the customer'}, logged by ${form.by}`;
    return text.trim() && logReach(form, filing, subject, cut(text.trim(), longestText), cut(who, 120));
  },
  wz_contact: addContact,
  wz_reach(form, filing) {
    const to = cut(form.fields['to'], 120);
    if (!form.fields['accountId']) return undefined;
    return logReach(form, filing, `${form.by} reached out${to && ` to ${to}`} (${channels[channelOf(form.fields)]})`, '', to);
  },
};

/** Whoever comes by the link without a name is the one whose page it is, unless several read it. */
function formOf(act: Act, room: Zone, zone: WorkZone): ReaderForm {
  const viewer = viewerOf(room, act.ref);
  const named = act.name === someReader ? '' : act.name;
  const onlyReader = named || readersOf(zone).length ? undefined : zone;
  return {
    title: act.formTitle ?? '',
    fields: act.fields ?? {},
    by: cut(named || viewer?.name || onlyReader?.name || someReader, 90),
    email: personKey(viewer?.email || act.email || onlyReader?.email),
    at: act.at,
    sending: `${room.roomToken} ${act.at}`,
  };
}

function keepDrop(act: Act, zone: WorkZone, filing: Filing): unknown {
  const { h = '', label = 'File', size = 0, at, about = '' } = act;
  const drop = { h, name: cut(label, 160), size, cid: cut(about.replace(/^account:/, ''), 48), at };
  return filing.zones.change(zone, ({ drops = [] }) => ({
    drops: drops.some((one) => one.h === h && one.cid === drop.cid) ? drops : [...drops, drop].slice(-mostDrops),
  }));
}

/** Files all that came since the last form that was filed, one after another, so that a stop in between loses none. */
async function fileWaiting(zoneId: string, { zone: room, fileTask }: Arrival, app: App): Promise<void> {
  const zones = app.use(workZones);
  const handlers = new Map(app.gather('workZones').flatMap(({ forms = {} }) => Object.entries(forms)));
  const expanded = (form: ReaderForm): ReaderForm[] => {
    for (const { expand } of app.gather('workZones')) {
      const several = expand?.(form, app);
      if (several) return several;
    }
    return [form];
  };

  let read: { version: number; zone: WorkZone | undefined } | undefined;
  /** As it is now. A record of many accounts takes long to read, and few forms change it. */
  function zoneNow(): WorkZone | undefined {
    const version = app.store.tableVersion('work_zone');
    if (read?.version !== version) read = { version, zone: zones.get(zoneId) };
    return read.zone;
  }

  /** Adds to `marks` what tells the form from one that comes again. */
  async function file(form: ReaderForm, marks: string[]): Promise<void> {
    const zone = zoneNow();
    const handler = handlers.get(form.title);
    if (!zone || !handler) return;
    const { key = '', accountId = '' } = form.fields;
    const mark = key && `${form.title} ${key} ${form.fields['part'] ?? ''}`.trim();
    if (mark && zone.filed?.includes(mark)) return;
    // Only the install that holds an account files what is about it, and only where it is on this page.
    const isOnPage = (): boolean =>
      zone.accounts.some(({ cid }) => cid === accountId) || Boolean(room.content?.work?.accounts?.some(({ cid }) => cid === accountId));
    if (accountId && !(app.store.get('company', accountId) && isOnPage())) return;
    await handler(form, { zone, zones, app, fileTask });
    if (mark) marks.push(mark);
  }

  const { filedUntil = '' } = zones.get(zoneId) ?? {};
  const waiting = (room.activity ?? [])
    .filter((act) => act && act.at > filedUntil && (act.kind === 'drop' || (act.kind === 'form' && act.formTitle?.startsWith('wz_'))))
    .toSorted((a, b) => a.at.localeCompare(b.at));
  for (const act of waiting) {
    const zone = zoneNow();
    if (!zone) return;
    const marks: string[] = [];
    try {
      if (act.kind === 'drop') await keepDrop(act, zone, { zone, zones, app, fileTask });
      else
        for (const form of expanded(formOf(act, room, zone))) {
          await pause();
          await file(form, marks);
        }
    } catch (error) {
      app.log(`[work-zone] ${act.formTitle || act.kind} of ${zone.email} was not filed: ${reasonOf(error)}`);
    }
    await zones.change(zone, ({ filed = [] }) => ({
      filedUntil: act.at,
      ...(marks.length && { filed: [...filed, ...marks].slice(-mostFiled) }),
    }));
  }
}

export async function fileForms(arrival: Arrival, app: App): Promise<void> {
  const { entityType, entityId = '', teamZone } = arrival.zone;
  if (entityType !== 'work_zone' || teamZone || !app.store.get('work_zone', entityId)) return;
  await app.use(turns)(`forms of ${entityId}`, () => fileWaiting(entityId, arrival, app));
}
