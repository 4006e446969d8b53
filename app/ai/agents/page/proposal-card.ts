import { call, element } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, figure } from '#core/page/kit.ts';
import { capital } from '#core/shared/capital.ts';
import { counted } from '#core/shared/counted.ts';
import { text } from '#book/records/shared/first-text.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import { percent } from '#outreach/sequences/shared/ab-test.ts';
import { dueDay } from '../shared/days.ts';
import { wordsOfKey } from '../shared/field-words.ts';
import { CHAT_TOOL, kindOf, mayBeAutomatic, needsAgents } from '../shared/kinds.ts';
import type { Preview, Proposal, TaskToAdd } from '../shared/proposal.ts';
import { agentsAgo } from './words.ts';

const change = (name: string, before: unknown, after: unknown): Html =>
  html`<p><span class="muted">${name}</span> <del>${text(before) || '(empty)'}</del> → <ins>${text(after)}</ins></p>`;

function previewHtml(preview: Preview): Html {
  switch (preview.kind) {
    case 'email':
      return html`<p><span class="muted">To</span> ${preview.to}</p><p><b>${preview.subject}</b></p><p class="qvl-words">${preview.body}</p>`;
    case 'field':
      return change(capital(wordsOfKey(preview.field)), preview.before, preview.after);
    case 'companies':
      return html`${preview.companies.map(
        ({ name, domain, industry, city, state, why }) =>
          html`<p>${name} <span class="muted">${[domain, industry, city, state, why].filter(Boolean).join(' · ')}</span></p>`,
      )}`;
    case 'abcall':
      return html`${preview.arms.map(({ key, subject, name, n, openRate, clickRate, replyRate }) => {
        const rates = `${counted(n, 'send')} · ${percent(openRate)} open · ${percent(clickRate)} click · ${percent(replyRate)} reply`;
        return html`<p>${key === preview.winner ? html`<b>${key} · ${subject || name}</b>` : `${key} · ${subject || name}`} ${figure(rates, 'muted')}</p>`;
      })}`;
    case 'tune':
      return html`${preview.rewrites.map(({ stepNum, before, after }) => [
        change(stepNum ? `Step ${stepNum}` : 'Subject', before.subject, after.subject),
        after.opening && change('Opening', before.opening, after.opening),
      ])}
        <p class="muted">${preview.test ? 'Approving starts an A/B test: the present words keep sending beside these.' : 'Approving saves the rewrite as a new template; the present one is kept.'}</p>`;
    default:
      return html`<p class="qvl-words">${preview.text}</p>`;
  }
}

function tasksHtml(tasks: readonly TaskToAdd[]): Html | '' {
  const lines = tasks.map(
    ({ subject, date }) => html`<p>☐ ${subject}${date && html`<span class="muted"> · due ${nearDay(dueDay(date, Date.now()))}</span>`}</p>`,
  );
  return tasks.length ? html`<div class="qvl-tasks"><p class="muted">Also adds ${counted(tasks.length, 'task')}:</p>${lines}</div>` : '';
}

function actsHtml({ id, kind, action }: Proposal, dry: boolean): Html {
  const disabled = dry && needsAgents(kind);
  const act = (verb: 'approve' | 'skip' | 'edit' | 'eml') => call('_qvlAct', id, verb, { draftId: action?.draftId ?? '' }, element);
  const whyNot = disabled ? { title: 'Nothing can be approved while the agents are off' } : {};
  return html`<div class="qvl-acts">
    ${button({ label: kindOf(kind).verb, kind: 'line', small: true, disabled, press: act('approve'), more: whyNot })}
    ${
      action?.draftId && [
        button({ label: 'Edit', small: true, disabled, press: act('edit') }),
        button({ label: 'Save as .eml', small: true, disabled, press: act('eml') }),
      ]
    }
    ${button({ label: 'Decline', small: true, press: act('skip') })}
    ${mayBeAutomatic(kind) && button({ label: 'Always do this', kind: 'quiet', small: true, press: call('_qvlPolicy', kind, 'auto') })}
  </div>`;
}

/** What the chat would run, in the program's own words: folded where the first reason says what it does. */
function callHtml(preview: Preview, [first = '']: readonly string[]): Html {
  return html`<details ${first.startsWith('asked for') && 'open'}><summary class="muted">The exact call</summary>${previewHtml(preview)}</details>`;
}

/** One proposal, with all that is needed to decide on it. */
export function _qvlItemHtml(proposal: Proposal, dry: boolean): Html {
  const { id, kind, title, who, why, preview, action, entityType, entityId, at } = proposal;
  const opens = entityId !== '' && entityType !== 'sequence' && entityType !== 'followup';
  const whose = opens
    ? html`<button type="button" class="qvl-link" onclick="${call('_edGoRecordFor', entityType, entityId)}">${who || 'Open the record'}</button>`
    : who;
  const isCall = kind === CHAT_TOOL;
  // The call stands in the preview.
  const reasons = isCall ? why.filter((reason) => !/^(?:tool|input): /.test(reason)) : why;
  const tasks = action?.tasksDone ? [] : (preview?.tasks ?? action?.tasks ?? []);
  return html`<article class="qvl-item" data-pid="${id}" tabindex="-1">
    <div>
      <h3>${title}</h3>
      <p class="muted">${whose}${whose && ' · '}${agentsAgo(at)}</p>
      <ul>${reasons.map((reason) => html`<li>${reason}</li>`)}</ul>
    </div>
    <div class="qvl-what">${preview && html`<div class="qvl-preview">${isCall ? callHtml(preview, why) : previewHtml(preview)}</div>`}${tasksHtml(tasks)}</div>
    ${actsHtml(proposal, dry)}
  </article>`;
}
