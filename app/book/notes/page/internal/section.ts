import { ask } from '#core/page/ask.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, empty, icon, row } from '#core/page/kit.ts';
import { type CardContext, registerSection } from '#core/page/sections.ts';
import { unread } from '#core/page/unread-card.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { internalActivity, type InternalActivity, type InternalItem, type InternalSummary } from '../../shared/internal-routes.ts';

type Shown = InternalActivity & {
  /** Colleagues who were put on the account's team just now. */
  _autoAdded?: string[];
};
declare module '#core/page/sections.ts' {
  interface CardContext {
    internalData?: Shown | null;
    internalUnread?: boolean;
  }
}

/** Who was put on the team of each record while this window is open: nobody is added twice. */
export const _internalTeamAdded: { [recordId: string]: Set<string> } = {};

/** Puts colleagues who were in the account's internal meetings on its team; gives their names. */
function addToTeam({ type, id, record }: CardContext, { teamEmails }: InternalActivity): string[] {
  if (!type) return [];
  const team = Array.isArray(record['accountTeam']) ? (record['accountTeam'] as { email?: string }[]) : [];
  const known = new Set(team.map(({ email }) => email?.toLowerCase()));
  const added = (_internalTeamAdded[id] ??= new Set());
  const fresh = teamEmails.filter(({ email }) => email && !known.has(email.toLowerCase()) && !added.has(email.toLowerCase()));
  for (const { email, name } of fresh) {
    added.add(email.toLowerCase());
    void on._accountTeamSaveOp(type, id, { op: 'add', member: { name: name || '', email, role: 'Internal', source: 'internal-meeting' } });
  }
  return fresh.map(({ email, name }) => name || email);
}

async function load(context: CardContext): Promise<Partial<CardContext>> {
  const { mode, id, record } = context;
  if (mode === 'room' || !id) return { internalData: null };
  const account = { companyId: firstText(record, 'companyId', 'id') || id, name: firstText(record, 'companyName', 'name') };
  const answer = await ask(internalActivity, account);
  if (!answer.ok) return { internalData: null, internalUnread: true };
  const added = addToTeam(context, answer);
  return { internalData: { ...answer, ...(added.length && { _autoAdded: added }) } };
}

/** What happened stands in the record's history, where it is read. */
const item = ({ id, title, at }: InternalItem, mark: 'users' | 'note'): Html =>
  row({
    title: html`<span class="cut">${title}</span>`,
    detail: mark === 'users' ? 'Meeting' : 'Note',
    mark: icon(mark),
    detailFigure: nearDay(at),
    press: call('_zvNoteJumpTo', id),
  });

function draw({ internalData, internalUnread, record, id }: CardContext): Html {
  if (internalUnread) return unread('What your side did', 'internal_activity');
  const summary = record['internalSummary'] as InternalSummary | string | undefined;
  const text = typeof summary === 'string' ? summary : summary?.text;
  const { meetings = [], notes = [], _autoAdded } = internalData ?? {};
  if (!text && !meetings.length && !notes.length)
    return empty({
      text: 'Nothing internal about this account yet.',
      action: button({ label: 'Write a note', small: true, press: call('_zvNoteOpen') }),
    });
  const more = { 'data-cid': id, 'data-name': firstText(record, 'companyName', 'name') };
  const sum = button({
    label: text ? 'Sum up again' : 'Sum up',
    icon: 'sparkle',
    small: true,
    press: call('_internalSummarize', element),
    more,
  });
  return html`<div class="internal-summary">
      ${text && html`<p class="note-text">${text}</p>`}
      <div class="note-ways">${typeof summary === 'object' && html`<span class="num muted">${nearDay(summary.generatedAt)}</span>`}<span class="grow"></span>${notes.length > 0 && sum}</div>
    </div>
    ${_autoAdded && html`<p class="empty" role="status">${_autoAdded.join(', ')} joined the account team.</p>`}
    ${meetings.map((one) => item(one, 'users'))}${notes.map((one) => item(one, 'note'))}`;
}

registerSection({
  type: 'internal_activity',
  label: 'Internal activity',
  desc: 'What your own side did and noted about the account, and what comes next',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 4, h: 3 },
  fits: ['company'],
  tables: ['note', 'activity'],
  loadEntity: load,
  renderEntity: draw,
});
