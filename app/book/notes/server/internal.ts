import { z } from 'zod';
import { outsideWriting } from '#ai/mcp/server/door.ts';
import { assistant } from '#ai/models/server/door.ts';
import { activitiesFor, activityList } from '#day/calendar/shared/activity-routes.ts';
import type { App } from '#core/server/app.ts';
import { answer, type Answered } from '#core/server/feature.ts';
import { refuse } from '#core/server/reply.ts';
import { _domainFromEmail } from '#mail/mailbox/shared/domain-from-email.ts';
import { _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import type { Refused } from '#core/shared/route.ts';
import { noteList } from '#book/records/shared/record-routes.ts';
import { _isAiNote } from '../shared/ai-note.ts';
import type { Activity } from '../shared/activity.ts';
import { internalActivity, internalSummary, notesSummary, type InternalItem, type WrittenSummary } from '../shared/internal-routes.ts';
import { textOf, type Note } from '../shared/note.ts';
import { _noteTs, _sortNotesDesc, _zvNoteFirstLine } from '../shared/row.ts';
import { _meetingScope, guestsOf, isInternalMeeting } from '../shared/scope.ts';
import { _ntPrefix, _zvSellerIdentityLines, _zvShapeSummary } from '../shared/summary-rules.ts';

interface Found {
  meetings: Activity[];
  notes: Note[];
}

function isInternalNote(note: Note, domains: readonly string[]): boolean {
  const { scopeOverride, internal, system } = note;
  if (scopeOverride || system || _isAiNote(note)) return scopeOverride === 'internal';
  return internal === true || _meetingScope(textOf(note), domains).internal;
}

async function find(app: App, companyId: string): Promise<Found> {
  const { domains } = _ownMailIdentity(app.loadConfig());
  const [activities, notes] = await Promise.all([
    app.api(activityList, activitiesFor('company', companyId)),
    app.api(noteList, { about: companyId }),
  ]);
  return {
    meetings: activities.ok ? activities.activities.filter((one) => isInternalMeeting(one, domains)) : [],
    notes: 'records' in notes ? _sortNotesDesc((notes.records as Note[]).filter((one) => isInternalNote(one, domains))) : [],
  };
}

const newest = (items: InternalItem[]): InternalItem[] => items.toSorted((a, b) => b.at.localeCompare(a.at));
const longestText = 60_000;
const shape = `Say where the account stands in two to four short lines that begin with "- ", then name one to three next steps in lines that begin with "→ ".
Use only what the notes say.`;
const tasks = {
  internalSummary: `Below are a seller's internal notes about one account, the newest first: what their own side knows, has decided and does next. ${shape}`,
  notesSummary: `Below are a seller's notes about one account, the newest first. ${shape}`,
};

/** Has notes summed up, and keeps that on their account. */
async function sumUp(
  app: App,
  field: 'internalSummary' | 'notesSummary',
  { companyId, name }: { companyId: string; name: string },
  notes: readonly Note[],
): Promise<WrittenSummary | Refused> {
  const text = notes.map((note) => `${new Date(_noteTs(note)).toDateString()}: ${_ntPrefix(note)}${textOf(note)}`).join('\n\n');
  const today = `Today is ${new Date(app.now()).toDateString()}.`;
  const order = [tasks[field], today, ..._zvSellerIdentityLines(app.loadConfig())].join('\n');
  const since = app.now();
  const said = await app
    .use(assistant)
    .answer({ task: 'summarize', text: `${order}\n\nThe account: ${name}\n\n${text.slice(0, longestText)}`, history: [], context: '' });
  if (!said.ok) return said;
  const wasOvertaken = field === 'internalSummary' && app.use(outsideWriting).savedSince('account_summary', companyId, since);
  const theirs = wasOvertaken && app.store.get('company', companyId)?.internalSummary;
  const written = theirs || { text: _zvShapeSummary(said.text), generatedAt: new Date(app.now()).toISOString() };
  if (!written.text) return { ok: false, error: 'The AI gave no summary. Try again.' };
  const kept = await app.store.patch('company', companyId, { [field]: written }, { actor: 'system' });
  if (!kept) return { ok: false, error: 'This company is not on file any more.' };
  return { ok: true, summary: written.text, generatedAt: written.generatedAt };
}

const account = { companyId: z.string().min(1), name: z.string() };
export const answerInternal: Answered[] = [
  answer(internalActivity, account, async ({ companyId }, app) => {
    const { meetings, notes } = await find(app, companyId);
    const { domains } = _ownMailIdentity(app.loadConfig());
    const guests = meetings.flatMap(guestsOf).filter(({ email }) => domains.includes(_domainFromEmail(email)));
    return {
      ok: true,
      meetings: newest(
        meetings.map(({ id, subject, meetingStart, dueDate, date }) => ({
          id,
          title: subject || 'Internal meeting',
          at: meetingStart || dueDate || date || '',
        })),
      ),
      notes: notes.map((note) => ({ id: note.id, title: _zvNoteFirstLine(textOf(note)), at: new Date(_noteTs(note)).toISOString() })),
      teamEmails: [...new Map(guests.map((guest) => [guest.email, guest])).values()],
    };
  }),
  answer(internalSummary, { ...account, claudeFirst: z.boolean().optional() }, async (about, app) => {
    const { notes } = await find(app, about.companyId);
    if (!notes.length) return refuse(400, 'There are no internal notes about this account yet.');
    const held = about.claudeFirst && (await app.use(outsideWriting)._cfHold('account_summary', about.companyId, about.name));
    return held || sumUp(app, 'internalSummary', about, notes);
  }),
  answer(notesSummary, account, async (about, app) => {
    const found = await app.api(noteList, { about: about.companyId });
    const notes =
      'records' in found
        ? _sortNotesDesc((found.records as Note[]).filter((note) => !_isAiNote(note) && !note.system && textOf(note).trim()))
        : [];
    return notes.length ? sumUp(app, 'notesSummary', about, notes) : refuse(400, 'There are no notes about this account yet.');
  }),
];
