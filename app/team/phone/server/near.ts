import { z } from 'zod';
import { accountWith } from '#book/companies/server/door.ts';
import { noteTime } from '#book/notes/shared/note-when.ts';
import { textOf, type Note } from '#book/notes/shared/note.ts';
import { heirs, notesOf } from '#book/records/server/door.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { displayName, personName } from '#book/records/shared/record-name.ts';
import { isUnderReview } from '#book/records/shared/under-review.ts';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { builtPage } from '#core/server/http/page.ts';
import { listOf } from '#core/server/list-reply.ts';
import { eachInSteps } from '#core/server/pause.ts';
import { refuse, Reply, storedJson } from '#core/server/reply.ts';
import { route, type Refused } from '#core/shared/route.ts';
import {
  captureAtEvent,
  firstAccounts,
  nearNote,
  nearOperation,
  nearRecord,
  phoneFields,
  snapshot,
  type NearRecord,
  type Target,
} from '../shared/near.ts';
import { _deviceTopAccountIds } from './bundle/choose.ts';
import { captureNote } from './capture.ts';
import { _deviceApplyEdit, oppUpdate } from './edits.ts';
import { addMet } from './events.ts';

const gone: Refused = { ok: false, error: 'That record no longer exists.' };
/** The companion app is a page of another origin; its token lets it in. */
const forPhones = { anyOrigin: true };

/** What an AI proposes is nobody's account yet. */
function* each<Row extends object>(rows: readonly Row[], entryOf: (row: Row) => object): Iterable<object> {
  for (const row of rows) if (!isUnderReview(row)) yield entryOf(row);
}

/** Written piece by piece, as it is sent. */
async function wholeBook(app: App): Promise<Reply> {
  const { store, now } = app;
  const companies = await store.findLiteSoon('company', ['companyName', 'name', 'companyUrl', 'url', '_pendingConfirm']);
  const latest = new Map((await _deviceTopAccountIds(app, firstAccounts)).map((id, at) => [id, at]));
  const [first, others]: [(typeof companies)[number][], (typeof companies)[number][]] = [[], []];
  await eachInSteps(companies, (row) => void (latest.has(row.id) ? first : others).push(row));
  first.sort((a, b) => latest.get(a.id)! - latest.get(b.id)!);
  const contacts = await store.findLiteSoon('contact', ['name', 'firstName', 'lastName', 'email', '_pendingConfirm']);
  function* pieces(): Iterable<string> {
    yield `{"ok":true,"at":"${new Date(now()).toISOString()}","companies":`;
    yield* listOf(
      each(first.concat(others), (row) => ({
        i: row.id,
        n: firstText(row, 'companyName', 'name'),
        d: firstText(row, 'companyUrl', 'url'),
      })),
    );
    yield ',"contacts":';
    yield* listOf(each(contacts, (row) => ({ i: row.id, n: personName(row) || firstText(row, 'name'), e: firstText(row, 'email') })));
    yield '}';
  }
  return storedJson(pieces());
}

/** What the phone calls a field, and the names it may be stored under. */
const shown = {
  company: {
    url: ['companyUrl', 'url'],
    phone: ['companyPhone', 'phone'],
    industry: ['companyIndustry', 'industry'],
    city: ['companyCity', 'city'],
    state: ['companyState', 'state'],
    owner: ['owner', 'accountOwner'],
  },
  contact: { email: ['email'], phone: phoneFields, title: ['jobTitle', 'title'], company: ['company'] },
};

/** A phone's list may be older than a merge. */
function standing({ store, use }: App, { type, id }: Target): Target | undefined {
  const heir = use(heirs)(id);
  return store.get(type, heir) ? { type, id: heir } : undefined;
}

async function readRecord(app: App, sent: Target): Promise<NearRecord | undefined> {
  const { store } = app;
  const { type, id } = standing(app, sent) ?? sent;
  const record = store.get(type, id);
  if (!record) return undefined;
  const fields = Object.entries(shown[type]).map(([name, stored]) => [name, firstText(record, ...stored)]);
  const account = type === 'contact' ? accountWith(store, firstText(record, 'companyId', 'partnerId')) : undefined;
  // As on the record's page: also what was written elsewhere and names them.
  const written = await notesOf(store, id);
  // A bare day is one of this computer's, whatever the phone makes of it.
  const momentOf = (note: Note): string => new Date(noteTime(note, app.now()) || 0).toISOString();
  const notes = written.map((note) => ({
    at: momentOf(note),
    text: textOf(note) || firstText(note, 'title'),
    system: note.system === true,
  }));
  return {
    type,
    rec: {
      id,
      name: displayName(type, record),
      ...Object.fromEntries(fields),
      ...(account && { company: account.name }),
    },
    notes: notes.sort((a, b) => Date.parse(b.at) - Date.parse(a.at)),
  };
}

/** As long as a phone is paired: away from the network, what its browser kept is all that can open. */
const pageKeptS = 30 * 86_400;

function phonePage(app: App): Reply {
  const built = app.use(builtPage)('/pages/phone');
  if (!built) return refuse(503, 'The phone page is not built.');
  return new Reply(
    200,
    { 'content-type': 'text/html; charset=utf-8', 'cache-control': `private, max-age=${pageKeptS}`, 'referrer-policy': 'no-referrer' },
    built.body,
  );
}

const target = { type: z.enum(['company', 'contact']), id: z.string().min(1) };
const [words, values] = [z.string().trim().optional(), z.record(z.string(), z.unknown())];
const time = z.iso.datetime({ offset: true }).optional().catch(undefined);
const operation = z.discriminatedUnion('op', [
  z.object({
    op: z.literal('edit'),
    payload: z.object({ entityType: words, entityId: words, fields: values, base: values.optional(), capturedAt: time }),
  }),
  z.object({
    op: z.literal('oppUpdate'),
    payload: z.object({ id: words, oppId: words, stage: words, amount: z.union([words, z.number()]), closeDate: words, nextStep: words }),
  }),
]);

export const answerNear: Answered[] = [
  // The page holds no data, and drops its token from the address: a reload comes without one.
  answer(route('GET', '/m'), {}, (_, app) => phonePage(app), { admits: () => true }),
  answer(snapshot, {}, (_, app) => wholeBook(app), forPhones),
  answer(
    nearRecord,
    target,
    async (sent, app) => {
      const read = await readRecord(app, sent);
      return read ? { ok: true, ...read } : gone;
    },
    forPhones,
  ),
  answer(
    nearNote,
    { ...target, text: z.string().trim().min(1, 'A note needs some text.'), key: z.string().min(16).max(100).optional() },
    async ({ text, key, ...sent }, app) => {
      const target = standing(app, sent);
      const { capturedAt = '', mobileUnfiled } = await captureNote(app, { text, key, ...(target && { target }) });
      return { ok: true, at: capturedAt, ...(mobileUnfiled && { isUnfiled: true }) };
    },
    forPhones,
  ),
  answer(
    nearOperation,
    operation,
    async ({ op, payload }, app) => ({ ok: true, ...(await (op === 'edit' ? _deviceApplyEdit(app, payload) : oppUpdate(app, payload))) }),
    forPhones,
  ),
  answer(
    captureAtEvent,
    { eventId: words, name: z.string().trim().min(1), email: words, jobTitle: words, company: words },
    async (met, app) => ({ ok: true, ...(await addMet(app, met)) }),
    forPhones,
  ),
  ...(['GET', 'POST'] as const).map((method) =>
    answer(route(method, '/api/m/:other'), {}, () => refuse(404, 'unknown m route'), forPhones),
  ),
];
