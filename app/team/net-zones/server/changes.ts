// Makes a change of what the page sent, and applies one to a zone: the same for a change made here and a partner's.
import { randomBytes } from 'node:crypto';
import { longestName, MAX_FIELDS, merge, sent } from '#book/proposals/shared/quote-merge.ts';
import type { Act } from '#zones/hub/shared/acts.ts';
import { cut } from '#zones/hub/shared/cut.ts';
import type { Change, ChangeFields, SharedKind, SignedChange } from '../shared/change.ts';
import type { NetZone, Person } from '../shared/net-zone.ts';
import { agreementsOf } from './agreements.ts';
import { inOrder } from './ledger.ts';
import { refOf } from './people.ts';

export const OPS_KEEP = 4000;
export const ACT_KEEP = 1000;

export type PageRequest = Record<string, unknown>;
type Read = ChangeFields | { error: string };

/** As much as the hosted page takes: an answer goes by its whole question, and the reader is told that all were sent. */
const [longestQuestion, longestAnswer, mostAnswers] = [1000, 4000, 100];
const recordReference = /^[a-z_]{2,24}:[\w-]{1,32}$/;
const agreementForm = 'Agreement';
const stepNames: Record<string, string> = { sign: 'agreed', edit: 'changed the wording' };
const agreedEarlier = 'agreed to an earlier wording';
const stepWords: Record<string, string> = {
  agreed: 'agreed to',
  [agreedEarlier]: `${agreedEarlier} of`,
  'changed the wording': 'changed the wording of',
};

/** How the owner reads of a step of an agreement; empty for any other act. */
export function agreementWords({ kind, ref = '', formTitle, fields = {} }: Act): string {
  const { Agreement: title, Did } = fields;
  if (kind !== 'form' || formTitle !== agreementForm || !ref.startsWith('nz') || !title) return '';
  return `${(Did && Object.hasOwn(stepWords, Did) && stepWords[Did]) || 'proposed'} “${title}”`;
}

const tidy = (value: unknown, most: number): string => cut(value, most).trim();
const textsOf = (list: unknown, longest: number, most: number): string[] =>
  (Array.isArray(list) ? list : [])
    .map((entry) => tidy(entry, longest))
    .filter(Boolean)
    .slice(0, most);

function saying({ kind, text }: PageRequest, longest: number, more: ChangeFields = {}): Read {
  return tidy(text, longest) ? { text: tidy(text, longest), ...more } : { error: `empty ${kind}` };
}

/** An agreement is not among them: its steps come from the app's own panel, never from a page that somebody else wrote. */
const readers: Record<Exclude<SharedKind, 'agree'>, (request: PageRequest) => Read> = {
  comment: (request) => saying(request, 2000),
  question(request) {
    const about = tidy(request['about'], 60);
    return saying(request, 2000, recordReference.test(about) ? { about } : {});
  },
  answer(request) {
    const qid = tidy(request['qid'], 40);
    return qid ? saying(request, 2000, { qid }) : { error: 'missing question ref' };
  },
  request: (request) => saying(request, 2000, { category: tidy(request['category'], 60), to: textsOf(request['to'], 160, 12) }),
  form({ formTitle, fields }) {
    const entries = Object.entries(typeof fields === 'object' ? (fields ?? {}) : {})
      .map(([name, value]) => [tidy(name, longestQuestion), tidy(value, longestAnswer)] as const)
      .filter(([name, value]) => name && value);
    return entries.length
      ? { formTitle: tidy(formTitle, 80), fields: Object.fromEntries(entries.slice(0, mostAnswers)) }
      : { error: 'empty form' };
  },
  task: ({ taskId, done }) => (taskId ? { taskId: cut(taskId, 80), done: Boolean(done) } : { error: 'unknown task' }),
  quote: ({ fields, cleared, request }) => ({
    fields: sent(fields),
    cleared: textsOf(cleared, longestName, MAX_FIELDS),
    requested: Boolean(request),
  }),
};

export function newChange(kind: SharedKind, { email, name }: Person, now: number): Change {
  const opId = `op_${now.toString(36)}${randomBytes(5).toString('hex')}`;
  return { opId, at: new Date(now).toISOString(), kind, name: tidy(name, 80) || 'Someone', email, ref: refOf(email) };
}

/** Of two changes to one thing the later counts, so each must follow the one it was made after, whatever this computer's clock says. */
export function timeAfter(now: number, ...earlier: (string | undefined)[]): number {
  return Math.max(now, ...earlier.flatMap((at) => (at ? Date.parse(at) + 1 : [])));
}

/** When what a request replaces was written: a tick, or the pricing numbers. */
export function replacedAt({ taskState, quoteState }: NetZone, { kind, taskId }: PageRequest): string | undefined {
  return kind === 'quote' ? quoteState?.at : kind === 'task' ? taskState[String(taskId)]?.at : undefined;
}

/** Nothing for a beacon, which stays on this computer. */
export function opFrom(request: PageRequest, { email, name }: Person, now: number): Change | { error: string } | undefined {
  const kind = String(request['kind']) as keyof typeof readers;
  if (!Object.hasOwn(readers, kind)) return undefined;
  const fields = readers[kind](request);
  return 'error' in fields ? fields : { ...newChange(kind, { email, name: name || cut(request['name'], 80) }, now), ...fields };
}

function newest<Entry>(entries: Record<string, Entry>, keep: number, timeOf: (entry: Entry) => string): Record<string, Entry> {
  const all = Object.entries(entries);
  if (all.length <= keep) return entries;
  return Object.fromEntries(all.sort(([, a], [, b]) => timeOf(a).localeCompare(timeOf(b))).slice(-keep));
}

export function trim(zone: NetZone): void {
  zone.ops = newest(zone.ops, OPS_KEEP, (at) => at);
  zone.activity = newest(zone.activity, ACT_KEEP, ({ at }) => at);
}

function tick(zone: NetZone, { taskId = '', done = false, at }: Change, name: string): Partial<Act> | undefined {
  const { tasks = [], blocks = [] } = zone.payload ?? {};
  // The steps of a plan that is for some of the readers stand in its block alone.
  const task = [...tasks, ...blocks.flatMap(({ kind, rows = [] }) => (kind === 'tasks' ? rows : []))].find(({ id }) => id === taskId);
  if ((zone.taskState[taskId]?.at ?? '') <= at) zone.taskState = { ...zone.taskState, [taskId]: { done, at, name } };
  return task && { taskId, label: cut(task.label, 200), done };
}

/** The numbers follow from all saves in the order of their times, so that two who saved at once come to the same ones. */
function price(zone: NetZone, change: Change): Partial<Act> {
  const { sent: fields, diff: changedKeys } = merge(zone.quoteState?.fields, change.fields, change.cleared);
  const saves = [...Object.values(zone.log).filter(({ kind }) => kind === 'quote'), change].sort(inOrder);
  const { name, at, requested = false } = saves.at(-1)!;
  const numbers = saves.reduce((held, save) => merge(held, save.fields, save.cleared).fields, {});
  zone.quoteState = { fields: numbers, name: cut(name, 80), at, requested };
  return { fields, requested: change.requested ?? false, changedKeys };
}

/** Whether somebody signed before they heard of the wording that holds now: that agrees to nothing. */
function signsEarlier({ log }: NetZone, { action, agreeId, hash }: Change): boolean {
  const agreement = action === 'sign' ? agreementsOf(log).find(({ id }) => id === agreeId) : undefined;
  return agreement !== undefined && agreement.hash !== hash;
}

/** Changes the zone's state, and gives what the change's row tells of it. */
function carryOut(zone: NetZone, change: Change, name: string): Partial<Act> | undefined {
  if (change.kind === 'task') return tick(zone, change, name);
  if (change.kind === 'quote') return price(zone, change);
  const { text, about, qid, category, to, formTitle, fields, title, agreeId, action = '' } = change;
  if (change.kind !== 'agree') return { text, about, qid, category, to, formTitle, fields };
  const Did = signsEarlier(zone, change) ? agreedEarlier : Object.hasOwn(stepNames, action) ? stepNames[action]! : 'proposed';
  return { kind: 'form', formTitle: agreementForm, fields: { Agreement: cut(title || agreeId, 160), Did } };
}

/** Takes a change at most once; gives its row when there is something to tell of it. */
export function applyOp(zone: NetZone, change: SignedChange): Act | undefined {
  const { opId, kind, at, ref } = change;
  if (zone.ops[opId] || zone.log[opId]) return undefined;
  const name = cut(change.name, 80) || 'Someone';
  const told = carryOut(zone, change, name);
  zone.ops[opId] = at;
  zone.log[opId] = change;
  // Its author has another build of the page. Left out of the history, it would count as withheld.
  if (!told) return undefined;
  const row: Act = { kind, name, at, ...(ref && { ref }), ...told };
  if (kind === 'agree') return row;
  zone.activity[opId] = row;
  trim(zone);
  return row;
}
