import { ask } from '#core/page/ask.ts';
import { html, type Html } from '#core/page/html.ts';
import { on } from '#core/page/handlers.ts';
import { figure } from '#core/page/kit/marks.ts';
import { empty } from '#core/page/kit/waiting.ts';
import { registerSection } from '#core/page/sections.ts';
import { unread } from '#core/page/unread-card.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { _buildEmailVarMap, _sub } from '#mail/templates/shared/merge-variables.ts';
import { contactRelationship, type ContactRelationship, type ScheduledSend, type Touch } from '../../shared/contact-relationship.ts';
import './relationship.css';
import { dot, labelOf, lookOf } from './touch.ts';

/** How the user stands with the person whose page is open; on an account's page the same key holds that of the account. */
function relationIn(context: object): ContactRelationship | null {
  return (context as { rel?: ContactRelationship | null }).rel ?? null;
}

function scheduledRow({ date, kind, sequenceName, stepNum, totalSteps, subject: written = '' }: ScheduledSend, contact: object): Html {
  const subject = _sub(written, _buildEmailVarMap({ contact }), '', { into: 'text' });
  const step = stepNum && totalSteps ? `Step ${stepNum}/${totalSteps}` : '';
  return html`<div class="li scheduled"><i class="dot ring" title="Scheduled"></i>
    <span class="two"><span class="cut">${sequenceName || (kind === 'sequence' ? 'Sequence' : 'Follow-up')}</span><span class="cut">${[subject, step].filter(Boolean).join(' · ')}</span></span>
    ${figure(nearDay(date) || 'scheduled')}</div>`;
}

/** From the first touch to today, with every touch where it happened. */
function bar(touches: readonly Touch[]): Html {
  const times = touches.map(({ date }) => Date.parse(date));
  const start = Math.min(...times);
  const span = { start, length: Math.max(...times) - start };
  return html`<div class="touches"><div class="bar">${touches.map((touch) => dot(touch, span))}</div>
    <div class="ends">${figure(nearDay(touches[0]?.date ?? ''), 'muted')}${span.length > 0 && figure(nearDay(touches.at(-1)?.date ?? ''), 'muted')}</div></div>`;
}

/** What the colours of the bar stand for, and how often each happened. */
function legend(touches: readonly Touch[]): Html {
  const kinds = Map.groupBy(touches, (touch) => lookOf(touch).join('|'));
  return html`<p class="legend">${[...kinds.values()].map((all) => {
    const [colour, word] = lookOf(all[0]!);
    return html`<span><i class="dot" style="background:${colour}"></i>${word} ${figure(all.length, 'muted')}</span>`;
  })}</p>`;
}

function touchLine(touch: Touch): Html {
  return html`<div><dt class="cut">${figure(nearDay(touch.date))}</dt><dd class="cut">${labelOf(touch)}${touch.subject && touch.type !== 'meeting' && html`<span class="muted"> ${touch.subject}</span>`}</dd></div>`;
}

registerSection({
  type: 'contact_relationship',
  label: 'Relationship',
  desc: 'Every email, reply, call, meeting and note on one line, and what is scheduled',
  category: 'people',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 4, h: 4 },
  fits: ['contact'],
  tables: ['email', 'email_send', 'email_track', 'activity', 'note', 'scheduled_email'],
  async loadEntity({ type, id, record }) {
    const answer = type === 'contact' && (await ask(contactRelationship, { contactId: String(record.id || id) }));
    return { rel: answer && answer.ok ? answer : null } as object;
  },
  headerActions(context) {
    const { rating } = relationIn(context) ?? {};
    return rating && rating.score !== null ? on._scorePill('Relationship', rating.letter, rating.score) : '';
  },
  renderEntity(context) {
    const rel = relationIn(context);
    if (!rel) return unread('The relationship', 'contact_relationship');
    const { touches, scheduled } = rel;
    const foot = html`<div class="card-foot">${on._autoRespondHtml(context.record)}</div>`;
    if (!touches.length && !scheduled.length) return html`${empty({ text: 'You have not been in touch yet.' })}${foot}`;
    const written = touches.length > 0 && html`${bar(touches)}<p class="reason">${rel.rating.reason}</p>${legend(touches)}`;
    const all =
      touches.length > 0 &&
      html`<details class="kept-fields"><summary>Every touch</summary><dl class="facts">${touches.toReversed().map(touchLine)}</dl></details>`;
    return html`${written}${scheduled.map((send) => scheduledRow(send, context.record))}${all}${foot}`;
  },
});
