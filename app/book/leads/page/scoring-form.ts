/** The working copy of the numbers behind a lead's score, and how it is drawn. */
import { call, element, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, card, checkbox, type Choice, empty, field, iconButton, sectionHead, select } from '#core/page/kit.ts';
import type { Inventory, ScoringKinds } from '../shared/lead-score.ts';
import { LEAD_ZONE_SIGNALS, type LeadAction, type LeadCondition, type LeadScoring, type LeadSource } from '../shared/lead-scoring.ts';

export const _lsState: {
  scoring?: LeadScoring;
  defaults?: LeadScoring;
  kinds?: ScoringKinds;
  configured?: boolean;
  dirty?: boolean;
  inv?: Inventory | undefined;
  adding?: boolean;
} = {};

export function _lsOriginLine(): string {
  const origin = _lsState.scoring?.origin || 'default';
  if (!_lsState.configured) return 'Running the numbers zovira ships with. Change anything below and it becomes yours.';
  if (origin.startsWith('pack:')) return `Set up by the ${origin.slice('pack:'.length).replaceAll('_', ' ')} pack when you installed it.`;
  return origin === 'dashchat' ? 'Last changed by the assistant.' : 'You have set these yourself.';
}

export function _lsWhenWords(when: LeadCondition): string {
  if (when.kind === 'room') return `In their room or Rudi Zadu: ${when.roomKind}`;
  if (when.kind === 'activity') return `A logged ${when.activityType} activity`;
  if (when.kind === 'zone') return `Rudi Zadu: ${when.signal.replaceAll('_', ' ')}`;
  if (when.kind !== 'field') return '';
  return `When ${when.field} is ${when.op === 'set' ? 'filled in' : `${when.op === 'gte' ? 'at least ' : ''}${when.value}`}`;
}

export const countsAsMeeting = (kind: string, key: string): boolean =>
  kind === 'activity' && _lsState.kinds?.meetingTypes.includes(key) === true;

/** Also what was never recorded yet: somebody who is setting up can price what they are about to collect. */
export function _lsSignalOpts(kind: string): Choice[] {
  const { roomKinds, activityTypes, zoneSignals, fields } = _lsState.inv ?? {};
  const recorded = kind === 'room' ? roomKinds : kind === 'activity' ? activityTypes : kind === 'zone' ? zoneSignals : fields;
  const known = kind === 'zone' ? LEAD_ZONE_SIGNALS : (kind === 'room' && _lsState.kinds?.room) || {};
  const signals = recorded?.length ? recorded : Object.entries(known).map(([key, label]) => ({ key, label, count: 0 }));
  return signals.map(({ key, label, count }) => ({
    value: key,
    label: `${label || key} (${count > 0 ? `${count} so far` : 'none yet'})${countsAsMeeting(kind, key) ? ' — already counts as a meeting' : ''}`,
  }));
}

const groups = [
  ['weights', 'How much each part weighs', { source: 'Source', engagement: 'Engagement', recency: 'Recency' }],
  ['points', 'Engagement points', { open: 'An open', click: 'A click', reply: 'A reply', meeting: 'A meeting' }],
  ['bonuses', 'Bonus points', { workEmail: 'Work email', phone: 'Phone number', attended: 'Attended', noShow: 'No-show' }],
  ['bands', 'Letters', { A: 'A from', B: 'B from', C: 'C from', D: 'D from' }],
] as const;

function number(label: string, path: string, now: number | undefined): Html {
  return field({ label, type: 'number', over: true, value: now, input: call('_lsSet', path, value) });
}

function sourceHtml({ match, label, score }: LeadSource, at: number): Html {
  return html`<div class="ls-line">
    ${field({ label: 'Name', over: true, value: label, input: call('_lsSourceSet', at, 'label', value) })}
    ${field({ label: 'Its source holds', over: true, value: match, input: call('_lsSourceSet', at, 'match', value), more: { placeholder: 'web|form' } })}
    ${number('Score', `sources.${at}.score`, score)}
    ${iconButton({ label: `Remove ${label || 'this source'}`, icon: 'close', small: true, press: call('_lsDrop', 'sources', at) })}
  </div>`;
}

function actionHtml({ label, when, points, repeat, cap }: LeadAction, at: number): Html {
  return html`<div class="ls-line">
    <div class="cell"><div class="over">${_lsWhenWords(when)}</div><span class="val">${label}</span></div>
    ${repeat ? number('Times at most', `actions.${at}.cap`, cap) : html`<div class="cell"><div class="over">Scores</div><span class="val">Once</span></div>`}
    ${number('Points', `actions.${at}.points`, points)}
    ${iconButton({ label: `Remove ${label}`, icon: 'close', small: true, press: call('_lsDrop', 'actions', at) })}
  </div>`;
}

export function signalPicker(kind: string): Html {
  return select({ label: 'Keys off', over: true, choices: _lsSignalOpts(kind), more: { id: 'lsAddSignal' } });
}

function addForm(): Html {
  const kinds = Object.entries({
    room: 'A zone visit',
    activity: 'A logged activity',
    zone: 'A Rudi Zadu signal',
    field: 'A field is filled in',
  });
  return html`<div id="lsAdd"><div class="form">
      ${select({ label: 'Kind', over: true, choices: kinds.map(([key, label]) => ({ value: key, label })), change: call('_lsAddKindChange', value), more: { id: 'lsAddKind' } })}
      ${signalPicker('room')}
      ${field({ label: 'Call it', over: true, more: { id: 'lsAddLabel', maxlength: 80 } })}
      ${field({ label: 'Points', type: 'number', over: true, value: 10, more: { id: 'lsAddPoints' } })}
    </div>
    <div class="row">${checkbox({ label: 'Scores each time', more: { id: 'lsAddRepeat' } })}<span class="grow"></span>
      ${button({ label: 'Cancel', small: true, press: call('_lsAdding', false) })}${button({ label: 'Add', small: true, kind: 'line', press: call('_lsAddDo') })}
    </div></div>`;
}

export function scoringHtml(scoring: LeadScoring): Html {
  const numbers = groups.map(([group, title, labels]) => {
    const now: { readonly [name: string]: number } = scoring[group];
    return html`${sectionHead({ title })}<div class="ls-numbers">${Object.entries(labels).map(([name, label]) => number(label, `${group}.${name}`, now[name]))}</div>`;
  });
  const add = (label: string, press: ReturnType<typeof call>): Html => button({ label, icon: 'plus', small: true, press });
  return card({
    title: 'Lead scoring',
    actions: [
      html`<span id="lsDirty" class="muted" ${!_lsState.dirty && 'hidden'}>Unsaved changes</span>`,
      button({ label: 'Reset', small: true, press: call('_lsReset') }),
      button({ label: 'Save', small: true, kind: 'line', press: call('_lsSave', element) }),
    ],
    body: html`<div class="ls-columns">
      <div><p class="hint">${_lsOriginLine()}</p>${numbers}${sectionHead({ title: 'What would move' })}<div id="lsPreview"></div></div>
      <div>
        ${sectionHead({ title: 'Sources', actions: add('Source', call('_lsSourceAdd')) })}
        ${scoring.sources.map(sourceHtml)}
        <div class="ls-numbers">${number('Any other source', 'sourceDefault', scoring.sourceDefault)}</div>
        ${sectionHead({ title: 'Scored actions', actions: add('Action', call('_lsAdding', true)) })}
        ${scoring.actions.map(actionHtml)}
        ${_lsState.adding ? addForm() : !scoring.actions.length && empty({ text: 'Give points for a visit, an activity or a filled field.' })}
      </div>
    </div>`,
  });
}
