// Two lines under a deal's rating: where its meetings were found, and which steps towards a decision are on file.
import { call } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { localDayOf } from '#book/records/shared/calendar-day.ts';
import type { MeetingSources, Milestones } from '../../shared/rating-routes.ts';

const found = [
  ['logged', 'logged'],
  ['fromNotes', 'from notes'],
  ['fromTranscripts', 'recorded'],
  ['fromDetected', 'detected'],
  ['fromDocuments', 'from documents'],
] as const;

/** Nothing where each meeting was logged: that needs no word. */
export function _dealMomentumSrc(sources: MeetingSources | undefined): Html | '' {
  if (!sources) return '';
  const parts = found.flatMap(([key, words]) => (sources[key] > 0 ? [`${sources[key]} ${words}`] : []));
  const unlogged = found.slice(1).reduce((sum, [key]) => sum + sources[key], 0);
  if (parts.length < 2 && !unlogged) return '';
  const evidence = sources.evidence.map(({ at, kind, label }) => [localDayOf(at), kind, label].join(' · ')).join('\n');
  const log = unlogged > 0 && sources.companyId && logLink(sources.companyId, unlogged);
  return html`<span class="muted" title="${evidence}">(${parts.join(', ')})</span>${log && html` ${log}`}`;
}

function logLink(companyId: string, count: number): Html {
  const title = 'Turn the meetings found in notes, transcripts and documents into logged activities on the timeline';
  return html`<button type="button" class="btn small" title="${title}" onclick="${call('_zvMeetBackfillOpen', companyId)}">Log ${count === 1 ? 'it' : 'them'}</button>`;
}

const chip = (words: string, state: 'held' | 'booked' | 'missing'): Html =>
  html`<span class="${{ held: 'ok', booked: 'soon', missing: 'muted' }[state]}">${{ held: '✓', booked: '◐', missing: '—' }[state]} ${words}</span>`;

function step(name: string, isHeld: boolean, isBooked: boolean): Html {
  if (isHeld) return chip(`${name} held`, 'held');
  return isBooked ? chip(`${name} booked`, 'booked') : chip(name, 'missing');
}

export function _dealMsLine(steps: Milestones | undefined): Html | '' {
  if (!steps) return '';
  const { nda, discovery, discoveryBooked, demoHeld, demoBooked } = steps;
  return html`<p class="sm"><b>Qualification receipts</b> · ${chip('NDA on file', nda ? 'held' : 'missing')} · ${step('Discovery', discovery, discoveryBooked)} ·
    ${step('Demo', demoHeld, demoBooked)} <span class="muted">— counted into the Qualification score alongside the deal-summary fields</span></p>`;
}
