/** What happens when somebody clicks, opens or answers, and who never counts. */
import { ask } from '#core/page/ask.ts';
import { call, checked, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { checkbox, facts, field, row, textArea } from '#core/page/kit.ts';
import type { Refused } from '#core/shared/route.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import type { Part } from '#day/start/shared/walkthrough.ts';
import { readConfig } from '#frame/settings/shared/config-routes.ts';
import { type MailIdentity, _ownMailIdentity } from '#mail/mailbox/shared/own-mail.ts';
import { automations, saveRule } from '#outreach/automations/shared/routes.ts';
import { actionsOf, type Rule } from '#outreach/automations/shared/rule.ts';
import { engagementTriggers } from '#outreach/automations/shared/triggers.ts';
import {
  type Chosen,
  chosenActions,
  countOf,
  entriesIn,
  ignoreDomains,
  ruleFor,
  rulesPreview,
  type RulesPreview,
  ruleWith,
  type Signal,
  signalKeys,
} from '../../shared/engagement-rules.ts';
import { _zvsWizFlow, type FlowState, type Opened, type Walkthrough, whatHappens } from '../flow.ts';
import { setupChanged } from '../guide.ts';
import { _zvsWizKit as kit } from '../kit.ts';

interface State extends FlowState {
  o: Record<Signal, boolean> &
    Record<`${Signal}Acts`, Chosen> & {
      /** As typed. */
      opensN: string;
      approve: boolean;
      ignore: string;
      /** The stored rules that are taken over. */
      existing: Partial<Record<Signal, Rule>>;
      own: MailIdentity;
      /** Other rules for engagement that are on; they stay as they are. */
      others: Rule[];
    };
  prev?: ({ ok: true } & RulesPreview) | Refused | undefined;
  prevBusy?: boolean;
}

const defaults: Record<Signal, Chosen> = {
  click: { hot: true, task: true, draft: false },
  opens: { hot: true, task: false, draft: false },
  reply: { hot: true, task: false, draft: false },
};

function chosenIn(rule: Rule): Chosen {
  const types = new Set(actionsOf(rule).map(({ type }) => type));
  return { hot: types.has('flag_hot'), task: types.has('task'), draft: types.has('draft') };
}

function storedIn(rules: readonly Rule[]): State['o']['existing'] {
  const found = signalKeys.map((signal) => [signal, ruleFor(signal, rules)] as const);
  return Object.fromEntries(found.filter(([, rule]) => rule));
}

async function open(): Promise<Opened<State> | Refused> {
  const [stored, config] = await Promise.all([ask(automations, {}), ask(readConfig, {})]);
  if (!stored.ok) return { ok: false, error: kit.err(stored, 'The automations could not be read.') };
  if ('error' in config) return { ok: false, error: String(config.error) };
  const existing = storedIn(stored.rules);
  const taken = new Set(Object.values(existing).map(({ id }) => id));
  const acts = (signal: Signal): Chosen => (existing[signal] ? chosenIn(existing[signal]) : { ...defaults[signal] });
  const microsoft = config.outlookAccount ? { outlookOAuth: { account: config.outlookAccount } } : {};
  return {
    o: {
      click: existing.click?.enabled !== false,
      opens: existing.opens?.enabled !== false,
      reply: existing.reply?.enabled !== false,
      clickActs: acts('click'),
      opensActs: acts('opens'),
      replyActs: acts('reply'),
      opensN: String(countOf(existing.opens?.trigger?.count)),
      approve: Object.values(existing).some(({ approve }) => approve === true),
      ignore: (config.engIgnoreDomains ?? []).join('\n'),
      existing,
      own: _ownMailIdentity({ ...config, ...microsoft }),
      others: stored.rules.filter(
        ({ id, enabled, draft, trigger }) =>
          enabled !== false && !draft && !taken.has(id) && engagementTriggers.includes(trigger?.type ?? ''),
      ),
    },
  };
}

function wantedRules({ o }: State): Rule[] {
  return signalKeys.map((signal) => {
    const choice = { counts: o[signal], acts: o[`${signal}Acts`], count: countOf(o.opensN), approve: o.approve };
    return ruleWith(signal, choice, o.existing[signal]);
  });
}

const questions: { readonly [Of in Signal]: { counts: string; title: string; note?: string } } = {
  click: { counts: 'Somebody clicks a link in your mail', title: 'After a click' },
  opens: { counts: 'Somebody opens one email several times', title: 'After several opens' },
  reply: { counts: 'Somebody replies', title: 'After a reply', note: 'Their sequence is paused in any case.' },
};

function countsStep({ o }: State): Html {
  const one = (signal: Signal): Html =>
    checkbox({ label: questions[signal].counts, checked: o[signal], change: call('_zvsRu', signal, checked) });
  const opens = field({
    label: 'How many opens',
    type: 'number',
    value: o.opensN,
    input: call('_zvsRu', 'opensN', value),
    more: { min: 1 },
  });
  return html`${signalKeys.map(one)}${o.opens && opens}
    ${kit.help('Machines that fetch pictures ahead, and scanners that press every link, are told apart and never count.')}`;
}

function neverStep({ o }: State): Html {
  const { emails, domains } = o.own;
  return html`${facts([
    ['You', emails.join(', ') || 'no address of yours is known yet'],
    ['Colleagues', domains.map((domain) => `everyone at ${domain}`).join(', ') || 'known once your own domain is'],
    ['Events', 'hosts and helpers of your events'],
    ['Zones', 'your team on a zone'],
    ['Partners', 'people who work for a partner'],
  ])}
  ${textArea({
    label: 'Domains to ignore',
    value: o.ignore,
    rows: 4,
    hint: 'One a line, like agency.com',
    input: call('_zvsRu', 'ignore', value),
  })}`;
}

function actsStep({ o }: State): Html {
  const chip = (signal: Signal, name: keyof Chosen, label: string, tip?: string): Html => {
    const isOn = o[`${signal}Acts`][name];
    return kit.chip(label, call('_zvsRu', `${signal}Acts.${name}`, !isOn), isOn, tip);
  };
  const block = (signal: Signal): Html => {
    const { title, note } = questions[signal];
    const others = actionsOf(o.existing[signal] ?? { actions: [] }).filter(
      ({ type }) => type !== 'pause_sequence' && !Object.values<string>(chosenActions).includes(type),
    );
    return html`<section class="${o[signal] ? 'wiz-block' : 'wiz-block wiz-off'}">
      <b>${title}</b>${!o[signal] && html` <span class="muted">(off)</span>`}${note && kit.help(note)}
      <div class="wiz-chips">
        ${chip(signal, 'hot', 'Mark hot')}${chip(signal, 'task', 'Open a follow-up task')}
        ${chip(signal, 'draft', 'Draft a follow-up', 'The AI drafts a short follow-up for you to send or discard')}
      </div>
      ${others.length > 0 && kit.help(`Your rule also does this, and goes on doing it: ${others.map(on._autoWords.actionLabel).join(', ')}.`)}
    </section>`;
  };
  const ask_ = checkbox({
    label: 'Ask me first: matches wait in Automations for my OK',
    checked: o.approve,
    change: call('_zvsRu', 'approve', checked),
  });
  return html`${signalKeys.map(block)}<div class="wiz-block">${ask_}</div>`;
}

const reasons: { readonly [why: string]: string } = {
  self: 'your own addresses',
  colleague: 'colleagues',
  ignored: 'ignored domains',
  'zone-team': 'teams on zones',
  'event-team': 'event teams',
  partner: 'partners',
};

const andMore = (rest: number): Html | '' => (rest > 0 ? kit.help(`and ${rest} more`) : '');

function previewStep({ prev, prevBusy }: State): Html {
  if (prevBusy) return kit.help('Reading the mail of the last 30 days…');
  if (!prev?.ok) return html`<p class="soon" role="alert">${kit.err(prev, 'The last 30 days could not be read.')}</p>`;
  const { sends, people, excludedBy, sample, excludedSample } = prev;
  const why = Object.entries(excludedBy).map(([key, count]) => `${reasons[key] ?? key}: ${count}`);
  const flagged = sample.map((one) =>
    row({ title: one.name, detail: [one.company, one.why].filter(Boolean).join(' · '), detailFigure: nearDay(one.when) }),
  );
  return html`<p><b>${kit.plural(people.flagged, 'person', 'people')}</b> would have been flagged, from ${kit.plural(sends, 'tracked mail')}:
      ${people.clicked} clicked, ${people.opened} opened often enough.</p>
    ${flagged}${andMore(people.flagged - sample.length)}
    ${people.excluded > 0 && html`<p class="wiz-beside"><b>${kit.plural(people.excluded, 'person', 'people')}</b> left out (${why.join(', ')})</p>`}
    ${excludedSample.map((one) => row({ title: one.name, detail: one.label }))}${andMore(people.excluded - excludedSample.length)}
    ${kit.help('Domains that you have just typed count once they are saved.')}`;
}

function lastStep(state: State): Html {
  const domains = entriesIn(state.o.ignore);
  const others = state.o.others.map(({ name, trigger }) => name || on._autoTrigLabel(trigger));
  return whatHappens([
    domains.length ? `${kit.plural(domains.length, 'domain')} you named will be ignored.` : 'No extra domains are ignored.',
    ...wantedRules(state).map(({ name, enabled, approve }) => `${name}${enabled ? (approve ? ' — asks you first' : '') : ' — off'}`),
    others.length > 0 && `Left as they are: ${others.join(', ')}.`,
  ]);
}

function domainTrouble({ o }: State): string | undefined {
  const wrong = entriesIn(o.ignore).find((entry) => !entry.includes('.'));
  return wrong && `“${wrong}” is not a domain. One a line, like agency.com.`;
}

const flow = _zvsWizFlow<State>({
  key: 'rules',
  said: 'engagement rules',
  title: 'Engagement rules that fit you',
  onStep: '_zvsRuStep',
  open,
  steps: [
    {
      label: 'What counts',
      title: 'What is a sign of interest?',
      needs: ({ o }) => !signalKeys.some((signal) => o[signal]) && 'Pick at least one thing that counts, or nothing will ever be hot.',
      draw: countsStep,
    },
    { label: 'Who never counts', needs: domainTrouble, draw: neverStep },
    { label: 'What happens', title: 'What should happen then?', draw: actsStep },
    { label: 'The last 30 days', title: 'What that would have meant', draw: previewStep },
    { label: 'Here’s what happens', draw: lastStep, forward: () => ({ label: 'Save my rules', press: call('_zvsRuGo') }) },
  ],
  done: {
    title: ({ parts = [] }) => (parts.some(({ ok }) => ok === false) ? 'Not everything was saved' : 'Your rules are set'),
    buttons: () => [
      kit.btn(on._zvsWizCtx(), 'Back to Start', call('_zvsHome'), true),
      kit.btn(on._zvsWizCtx(), 'See them in Automations', call('_zvOpenAutomations')),
    ],
  },
});
export const rules: Walkthrough = flow.walkthrough;

/** Stores an option; `clickActs.hot` names one within a group. */
export function _zvsRu(key: string, given: string | boolean): void {
  flow.change(
    ({ o }) => {
      const [name = '', within] = key.split('.');
      const options = o as unknown as Record<string, unknown>;
      if (within) Object.assign(options[name] as object, { [within]: given });
      else options[name] = given;
    },
    // Text boxes keep the caret where it is.
    typeof given === 'boolean',
  );
}

async function loadPreview(state: State): Promise<void> {
  flow.update(state, { prev: undefined, prevBusy: true });
  const { click, opens, opensN } = state.o;
  const prev = await ask(rulesPreview, { days: 30, clicks: click ? 1 : 0, opens: opens ? countOf(opensN) : 0 });
  flow.update(state, { prev, prevBusy: false });
}

export function _zvsRuStep(to: number): void {
  flow.step(to);
  const state = flow.mine();
  if (to === 4 && state?.step === 4) void loadPreview(state);
}

export function _zvsRuGo(): Promise<void> {
  return flow.press('Saving…', async (state) => {
    const domains = entriesIn(state.o.ignore);
    const ignored = await ask(ignoreDomains, { domains });
    const first: Part = ignored.ok
      ? {
          ok: true,
          text: domains.length ? `Ignoring ${kit.plural(ignored.domains.length, 'domain')} you named.` : 'No extra domains to ignore.',
        }
      : { ok: false, text: `The ignored domains did not save: ${kit.err(ignored)}` };
    // What was changed on the Automations page since these steps were opened stays.
    const now = await ask(automations, {});
    if (now.ok) state.o.existing = storedIn(now.rules);
    const parts = [first];
    for (const rule of wantedRules(state)) {
      const saved = await ask(saveRule, { op: 'save', rule });
      const how = rule.enabled ? (rule.approve ? ' — asks you first' : '') : ' — off';
      parts.push(saved.ok ? { ok: true, text: `${rule.name}${how}` } : { ok: false, text: `${rule.name} did not save: ${kit.err(saved)}` });
    }
    void setupChanged();
    return parts;
  });
}
