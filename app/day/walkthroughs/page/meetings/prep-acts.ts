/** What the controls of the meeting prep do. */
import { ask } from '#core/page/ask.ts';
import { cleanHtml } from '#core/page/clean-html.ts';
import { copyRich } from '#core/page/copy-text.ts';
import { on } from '#core/page/handlers.ts';
import { typedSearch } from '#core/page/typing-pause.ts';
import { request } from '#core/shared/route.ts';
import {
  buildPrepDoc,
  type CalendarStatus,
  type PrepSettings,
  readPrep,
  readPrepDoc,
  savePrepSettings,
  syncCalendar,
  writePrep,
} from '#day/meetings/shared/prep.ts';
import { isFreeMail } from '#mail/mailbox/shared/free-mail.ts';
import { writeConfig } from '#frame/settings/shared/config-routes.ts';
import { findWhoWith, keepPrep } from '../../shared/meeting-prep.ts';
import { partsOf } from '../flow.ts';
import { _zvsWizKit as kit } from '../kit.ts';
import type { Chosen, PrepState, ShownPrep } from './prep-state.ts';
import { flow, readMeetings } from './prep.ts';

const idle = { busy: false, busyText: '' };
const holdsText = (prep: ShownPrep | null | undefined): prep is ShownPrep => prep?.sections.some(({ text }) => text.trim()) === true;

/** The state when a new piece of work may begin. */
function free(): PrepState | undefined {
  const state = flow.mine();
  return state?.busy || state?.unread ? undefined : state;
}

export function _zvsMpStep(to: number): void {
  flow.step(to);
}

export function _zvsMpShow(what: 'showInternal' | 'showSettings'): void {
  flow.change((state) => (state[what] = !state[what]));
}

const search = typedSearch(
  220,
  (q) => ask(findWhoWith, { q }),
  (answer, q) => {
    const state = flow.mine();
    if (state?.q !== q) return;
    flow.update(state, answer.ok ? { hits: answer.hits, foundFor: q } : { hits: [], error: kit.err(answer) });
  },
);

export function _zvsMpFind(typed: string): void {
  const state = flow.mine();
  if (!state) return;
  state.q = typed;
  if (typed.trim().length >= 2) return search.search(typed);
  search.cancel();
  flow.update(state, { hits: [], ...(!typed && state.unlinked && { unlinked: undefined, error: '' }) });
}

export async function _zvsMpMeeting(meetingId: string): Promise<void> {
  const state = free();
  const meeting = state?.meetings.find(({ id }) => id === meetingId);
  if (!state || !meeting) return;
  const { rec, subject = '', startsAt = '', url = '', external, prep } = meeting;
  if (!rec) {
    const [{ name, domain } = { name: '', domain: '' }] = external;
    // Half the world is at gmail.com.
    const q = isFreeMail(domain) ? name : (domain.split('.')[0] ?? '');
    flow.update(state, { q, unlinked: meeting, error: 'This meeting is not linked to an account yet — type who it is with.' });
    if (q) search.search(q);
    return;
  }
  const { type, id, name, company = '' } = rec;
  const o = { meetingId, type, id, name, company, title: subject, when: startsAt, url, external };
  flow.update(state, { step: 2, error: '', unlinked: undefined, o });
  await (prep?.sections.length ? openSaved(state, { meetingId }) : write(state));
}

export async function _zvsMpPick(
  type: string,
  id: string,
  name: string,
  company: string,
  title: string,
  when: string,
  meetingId: string,
): Promise<void> {
  const state = free();
  if (!state) return;
  const called = title || `Meeting with ${name || company}`;
  const { url = '', external = [] } = state.meetings.find((one) => one.id === meetingId) ?? {};
  const o = { meetingId, type, id, name, company, title: called, when, url, external };
  flow.update(state, { step: 2, error: '', unlinked: undefined, o });
  await openSaved(state, meetingId ? { meetingId } : { type, id });
}

async function openSaved(state: PrepState, which: { meetingId: string } | { type: string; id: string }): Promise<void> {
  flow.update(state, { busy: true, busyText: 'Opening the prep…' });
  const answer = await ask(readPrep, which);
  // A new prep must not take the place of one that could not be read.
  if (!answer.ok) return flow.update(state, { ...idle, error: kit.err(answer, 'The prep could not be opened.'), step: 1 });
  if (!holdsText(answer.prep)) return write(state);
  const { title = '', when } = state.o;
  const { prep } = answer;
  await show(state, {
    ...state.o,
    prep,
    title: !title || title.startsWith('Meeting with ') ? prep.subject || title : title,
    when: when || prep.startsAt,
  });
}

async function write(state: PrepState, prompts?: string[]): Promise<void> {
  const { o, chosen } = state;
  const running = chosen.join(', ') || 'your Meeting Prep prompt';
  flow.update(state, { busy: true, busyText: `Running ${running} on ${o.name || 'the record'}…`, error: '' });
  const { meetingId = '', type = '', id = '', name = '', company = '', title = '', when = '' } = o;
  const answer = await ask(writePrep, { meetingId, type, id, name, company, title, when, ...(prompts && { prompts }) });
  if (!answer.ok) return flow.update(state, { ...idle, error: kit.err(answer, 'The prep could not be written.') });
  const { doc: _before, ...rest } = o;
  await show(state, { ...rest, prep: answer.prep });
}

async function show(state: PrepState, o: Partial<Chosen>): Promise<void> {
  flow.update(state, { ...idle, o, docError: '', docNote: '' });
  // Each prompt that failed says why in its place.
  if (holdsText(o.prep)) await loadDocument(state);
}

/** The prompts as they are ticked, saved or not. */
export async function _zvsMpRun(): Promise<void> {
  const state = free();
  if (state?.o.id) await write(state, state.promptsDirty ? state.chosen : undefined);
}

const keyOf = ({ o }: PrepState): string => o.meetingId || o.prep?.meetingId || '';

async function loadDocument(state: PrepState): Promise<void> {
  const meetingId = keyOf(state);
  if (!meetingId || flow.mine() !== state) return;
  flow.update(state, { docBusy: true });
  const answer = await ask(readPrepDoc, { meetingId });
  if (keyOf(state) !== meetingId) return;
  if (answer.ok && answer.doc) flow.update(state, { docBusy: false, o: { ...state.o, doc: answer.doc } });
  else if (flow.mine() === state) await build(state, meetingId);
  else flow.update(state, { docBusy: false });
}

async function build(state: PrepState, meetingId: string): Promise<void> {
  flow.update(state, { docBusy: true, docError: '', docNote: '' });
  const answer = await ask(buildPrepDoc, { meetingId });
  if (keyOf(state) !== meetingId) return;
  if (answer.ok) flow.update(state, { docBusy: false, o: { ...state.o, doc: answer.doc } });
  else flow.update(state, { docBusy: false, docError: kit.err(answer, 'The prep document could not be put together.') });
}

export async function _zvsMpDoc(act: 'rebuild' | 'email' | 'copy' | 'pdf' | 'open'): Promise<void> {
  const state = flow.mine();
  const meetingId = state && keyOf(state);
  if (!state || state.docBusy || !meetingId) return;
  if (act === 'rebuild') return build(state, meetingId);
  const { doc } = state.o;
  if (!doc) return;
  if (act === 'email') return writeMail(state, doc);
  if (act === 'copy') {
    const isCopied = await copyRich(cleanHtml(doc.body), doc.text);
    const outcome = isCopied
      ? 'Copied — paste it into Outlook, Teams or Slack.'
      : 'Copy did not work here — use Open full page and copy from there.';
    return flow.update(state, { docNote: outcome });
  }
  open(request(readPrepDoc, { meetingId, format: 'html', ...(act === 'pdf' && { print: '1' }) }).path, '_blank');
}

async function writeMail(state: PrepState, { title, body, companyId }: NonNullable<Chosen['doc']>): Promise<void> {
  try {
    await on._mailCompose({ subject: title, bodyHtml: body, companyId, source: 'meeting_prep' });
  } catch (error) {
    flow.update(state, { docNote: `The email could not be opened: ${error instanceof Error ? error.message : String(error)}` });
  }
}

export function _zvsMpPrompt(name: string): void {
  flow.change((state) => {
    state.chosen = state.chosen.includes(name) ? state.chosen.filter((one) => one !== name) : [...state.chosen, name];
    state.promptsDirty = true;
  });
}
export async function _zvsMpSaveSettings(patch?: Partial<PrepSettings>): Promise<void> {
  const state = flow.mine();
  if (!state) return;
  const prompts = state.chosen;
  const answer = await ask(savePrepSettings, patch ?? { prompts });
  if (!answer.ok) return flow.update(state, { error: kit.err(answer) });
  const isSaved = !patch && state.chosen === prompts;
  flow.update(state, { settings: answer.settings, error: '', ...(isSaved && { promptsDirty: false }) });
}
export function _zvsMpAuto(auto: boolean): Promise<void> {
  return _zvsMpSaveSettings({ auto });
}

/** Whether only a published link can tell of the calendar, and there is none yet. */
const needsLink = ({ newOutlook, unsupported, noFeed }: CalendarStatus): boolean => noFeed && (newOutlook || unsupported);

function saidBy(calendar: CalendarStatus): string {
  const { ok, errors, notRunning, unsupported } = calendar;
  if (needsLink(calendar)) return '';
  if (errors.length && !ok) return `Your calendar link did not answer: ${errors[0]}`;
  if (notRunning) return 'Outlook is not open — open it and refresh to read your calendar.';
  return unsupported && !ok ? 'Calendar reading needs Outlook for Mac.' : '';
}

export async function _zvsMpSync(): Promise<void> {
  const state = free();
  if (!state) return;
  flow.update(state, { busy: true, busyText: 'Reading your calendar…', error: '' });
  const answer = await ask(syncCalendar, {});
  if (!answer.ok) return flow.update(state, { ...idle, error: kit.err(answer) });
  const { calendar } = answer;
  const read = await readMeetings();
  const found = 'ok' in read ? { error: read.error } : read;
  // Prompts that were ticked meanwhile stay.
  const own = state.promptsDirty ? { chosen: state.chosen } : {};
  flow.update(state, { ...idle, ...found, ...own, feedAsk: needsLink(calendar), note: saidBy(calendar) });
}

export async function _zvsMpFeed(): Promise<void> {
  const state = free();
  const typed = document.querySelector<HTMLInputElement>('#zvsMpFeed')?.value ?? '';
  const link = typed.trim().replace(/^webcal:/i, 'https:');
  if (!state) return;
  if (!/^https:\/\/\S+$/.test(link))
    return flow.update(state, { note: 'That is not a calendar link — it starts with https:// and usually ends in .ics.' });
  const answer = await ask(writeConfig, { calIcsOutlook: link });
  if (!answer.ok) return flow.update(state, { note: kit.err(answer) });
  flow.update(state, { feedAsk: false });
  await _zvsMpSync();
}

export function _zvsMpKeepSet(what: 'note' | 'task', isOn: boolean): void {
  flow.change(({ keep }) => (keep[what] = isOn), false);
}

export function _zvsMpKeep(): Promise<void> {
  return flow.press('Saving…', async ({ o, keep }) => {
    // A prompt that failed has a name and nothing to keep.
    const written = (o.prep?.sections ?? []).filter(({ text: said }) => said.trim());
    const text = o.doc?.text ?? written.map(({ name, text: said }) => `${name}\n${said}`).join('\n\n');
    if (keep.note && !text && !keep.task) return 'There is nothing to keep: no prep was written.';
    const { type = '', id = '', title = '', when = '', meetingId = '' } = o;
    return partsOf(await ask(keepPrep, { type, id, title, when, meetingId, task: keep.task, prep: keep.note ? text : '' }));
  });
}
