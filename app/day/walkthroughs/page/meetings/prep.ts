/** Prepares the user for one meeting: who it is with, what is known, and one document to take along. */
import { ask } from '#core/page/ask.ts';
import { cleanHtml } from '#core/page/clean-html.ts';
import { call, checked, on, value } from '#core/page/handlers.ts';
import { type Call, html, type Html } from '#core/page/html.ts';
import { button, checkbox, field, row, toggle } from '#core/page/kit.ts';
import type { Refused } from '#core/shared/route.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { type MeetingCandidate, prepCandidates } from '#day/meetings/shared/prep.ts';
import { _zvsWizFlow, type Flow, type Opened, type Walkthrough } from '../flow.ts';
import { _zvsWizKit as kit } from '../kit.ts';
import type { PrepOptions, PrepState } from './prep-state.ts';
import { meetingWhen } from './when.ts';

type Read = Pick<PrepState, 'meetings' | 'settings' | 'chosen' | 'library' | 'syncedAt'>;

export async function readMeetings(): Promise<Read | Refused> {
  const answer = await ask(prepCandidates, {});
  if (!answer.ok) return { ok: false, error: kit.err(answer, 'The meetings could not be read.') };
  const { meetings, settings, prompts, library, calendarSyncedAt } = answer;
  return { meetings, settings, chosen: prompts, library, syncedAt: calendarSyncedAt };
}

async function open(): Promise<Opened<PrepState> | Refused> {
  const read = await readMeetings();
  if ('ok' in read) return read;
  const closed = { showInternal: false, showSettings: false, promptsDirty: false, feedAsk: false, docBusy: false };
  return { ...read, ...closed, q: '', hits: [], note: '', docError: '', docNote: '', o: {}, keep: { note: true, task: false } };
}

const calendars: { readonly [source: string]: string } = { google: 'Google Calendar', feed: 'Calendar link', outlook: 'Outlook' };

function prepMark({ prep }: MeetingCandidate): Html | '' {
  if (prep?.ok) return html`<span class="ok">Ready</span>`;
  return prep?.error ? html`<span class="soon">Failed</span>` : '';
}

function tile(meeting: MeetingCandidate): Html {
  const { id, subject, startsAt, url, source = '', calendar, rec, external } = meeting;
  const from = calendars[calendar || source] ?? calendar;
  const line = [meetingWhen(startsAt), from].filter(Boolean).join(' · ') + (url ? ' · video' : '');
  const company = rec?.company && rec.company !== rec.name ? ` · ${rec.company}` : '';
  const names = external.flatMap(({ name, email, declined }) => (declined ? [] : name || email));
  const others = names.length > 3 ? ` +${names.length - 3}` : '';
  return html`<button type="button" onclick="${call('_zvsMpMeeting', id)}"><b>${subject || 'A meeting'} ${prepMark(meeting)}</b>
    <small>${line}</small>
    ${rec ? html`<small>${rec.name}${company}</small>` : html`<small class="soon">not linked to an account</small>`}
    ${names.length > 0 && html`<small>With ${names.slice(0, 3).join(', ')}${others}</small>`}</button>`;
}

function calendarLine({ note, feedAsk, syncedAt }: PrepState): Html {
  const link =
    feedAsk &&
    html`${kit.help('Your calendar can’t be read directly here. Publish it in Outlook (Settings, Shared calendars) and paste its link.')}
      ${field({
        label: 'Calendar link',
        more: { id: 'zvsMpFeed', 'data-enter': true, placeholder: 'https://….ics' },
        end: button({ label: 'Save', small: true, kind: 'line', press: call('_zvsMpFeed') }),
      })}`;
  return html`<p class="wiz-beside muted">${syncedAt ? `Calendar read ${nearDay(syncedAt)}` : 'The calendar was not read yet'}
    ${kit.chip('Read it again', call('_zvsMpSync'))}${kit.chip('Prep settings', call('_zvsMpShow', 'showSettings'))}</p>
    ${note && html`<p class="soon" role="status">${note}</p>`}${link}`;
}

function settingsBlock({ settings, library, chosen, promptsDirty }: PrepState): Html {
  const prompts = library.map(({ name, webSearch }) =>
    kit.chip(webSearch ? `${name} · web` : name, call('_zvsMpPrompt', name), chosen.includes(name)),
  );
  const save = promptsDirty && button({ label: 'Save these prompts', small: true, kind: 'line', press: call('_zvsMpSaveSettings') });
  return html`<section class="wiz-block">
    ${toggle({ label: 'Prepare customer meetings by itself', checked: settings.auto, change: call('_zvsMpAuto', checked) })}
    ${kit.lbl('A prep runs these prompts')}
    <div class="wiz-chips">${prompts.length ? prompts : kit.help('Your library has no prompt yet; the one made for meetings runs.')}${save}</div>
  </section>`;
}

function pickStep(state: PrepState): Html {
  const { meetings, showInternal, showSettings, q, hits, foundFor, unlinked } = state;
  const isInternal = ({ rec, external }: MeetingCandidate): boolean => !rec && !external.length;
  const shown = meetings.filter((one) => showInternal || !isInternal(one));
  const internal = meetings.filter(isInternal).length;
  const { subject = '', startsAt = '', id: meetingId = '' } = unlinked ?? {};
  const pick = (...who: [type: string, id: string, name: string, company: string]): Call =>
    call('_zvsMpPick', ...who, subject, startsAt, meetingId);
  const label = showInternal ? 'Hide internal meetings' : `Show ${kit.plural(internal, 'internal meeting')}`;
  return html`${field({
    label: unlinked ? `Who is “${unlinked.subject || 'this meeting'}” with?` : 'Find who it is with',
    type: 'search',
    value: q,
    input: call('_zvsMpFind', value),
    more: { id: 'zvsMpQ', placeholder: 'A person, a company or a deal' },
  })}
    ${foundFor === q && !hits.length && kit.help(`Nothing matches “${q.trim()}”.`)}
    ${hits.map(({ type, id, name, company }) =>
      row({ title: name, detail: company !== name ? company : '', press: pick(type, id, name, company) }),
    )}
    ${hits.length > 0 ? '' : shown.length ? html`<div class="wiz-tiles wide">${shown.map(tile)}</div>` : kit.help('No meeting with anybody outside in the next two weeks.')}
    ${internal > 0 && html`<p class="wiz-beside">${kit.chip(label, call('_zvsMpShow', 'showInternal'))}</p>`}
    ${calendarLine(state)}${showSettings && settingsBlock(state)}`;
}

function prepText({ o, docBusy }: PrepState): Html {
  if (o.doc) return html`<div class="wiz-doc">${cleanHtml(o.doc.body)}</div>`;
  const sections = o.prep?.sections ?? [];
  return html`${docBusy && kit.help('Putting the document together…')}${sections.map(
    ({ name, text, error }) =>
      html`<section class="wiz-block"><h3>${name}</h3>${text ? on._aiAnswerHtml(text) : html`<p class="soon">${error || 'Nothing came of this prompt.'}</p>`}</section>`,
  )}`;
}

function documentActs({ o, docBusy }: PrepState): Html {
  const act = (label: string, does: 'email' | 'copy' | 'pdf' | 'open' | 'rebuild'): Html =>
    button({ label, small: true, kind: 'line', press: call('_zvsMpDoc', does), disabled: docBusy });
  const hasKey = Boolean(o.meetingId || o.prep?.meetingId);
  return html`<div class="wiz-chips">
    ${o.doc && html`${act('Email', 'email')}${act('Copy', 'copy')}${act('Print', 'pdf')}${act('Open full page', 'open')}`}
    ${hasKey && act('Build it again', 'rebuild')}${button({ label: 'Write a new prep', small: true, kind: 'line', press: call('_zvsMpRun') })}
  </div>`;
}

function prepStep(state: PrepState): Html {
  const { o, busy, docError, docNote, keep } = state;
  const with_ = [o.name, o.company !== o.name && o.company, meetingWhen(o.when)].filter(Boolean).join(' · ');
  const join = o.url && html` · <a href="${o.url}" target="_blank" rel="noopener">Join</a>`;
  const about = html`<p class="muted">${with_}${join}</p>`;
  if (busy || !o.prep) return about;
  return html`${about}${documentActs(state)}
    ${docError && html`<p class="soon" role="alert">${docError}</p>`}${docNote && html`<p class="muted" role="status">${docNote}</p>`}
    ${prepText(state)}
    <section class="wiz-block">
      ${checkbox({ label: 'Keep it as a note on the record', checked: keep.note, change: call('_zvsMpKeepSet', 'note', checked) })}
      ${checkbox({ label: 'Add a task to prepare, due the day before', checked: keep.task, change: call('_zvsMpKeepSet', 'task', checked) })}
    </section>`;
}

export const flow: Flow<PrepState> = _zvsWizFlow<PrepState>({
  key: 'meeting_prep',
  said: 'meeting prep',
  title: 'Meeting prep',
  subtitle: ({ o, step }) => (step > 1 && o.title) || '',
  onStep: '_zvsMpStep',
  open,
  steps: [
    {
      label: 'Which meeting',
      needs: ({ o }) => !o.id && 'Pick a meeting, or find who it is with.',
      draw: pickStep,
      forward: ({ o }) => (o.id ? { label: '', press: call('_zvsMpStep', 2) } : null),
    },
    {
      label: 'The prep',
      title: ({ o }) => o.title || 'The prep',
      draw: prepStep,
      forward: ({ o, busy }) => (o.prep && !busy ? { label: 'Save', press: call('_zvsMpKeep') } : null),
    },
  ],
  done: {
    title: ({ parts = [] }) => (parts.every(({ ok }) => ok !== false) ? 'You are prepared' : 'Not all of it was saved'),
    buttons: ({ o }) => [
      kit.btn(on._zvsWizCtx(), `Open ${o.name || 'the record'}`, call('_edGoRecordFor', o.type ?? '', o.id ?? '', ''), true),
      kit.btn(on._zvsWizCtx(), 'Another meeting', call('_zvsWizOpen', 'meeting_prep')),
      kit.btn(on._zvsWizCtx(), 'Back to Start', call('_zvsHome')),
    ],
  },
});

export const meetingPrep: Walkthrough = {
  ...flow.walkthrough,
  async open(context, options: PrepOptions) {
    await flow.walkthrough.open(context, options);
    const state = flow.mine();
    if (!state || state.unread) return;
    const { meetingId = '', type, id, name = '', company = '', title = '', when = '' } = options;
    if (state.meetings.some((meeting) => meeting.id === meetingId)) await on._zvsMpMeeting(meetingId);
    else if (type && id) await on._zvsMpPick(type, id, name, company, title, when, meetingId);
  },
};
