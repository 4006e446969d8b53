/** The page Waiting on you, and its list where other pages show it. */
import { ask } from '#core/page/ask.ts';
import { rememberFocus } from '#core/page/focus-again.ts';
import { call, element, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, empty, field, pageHead, pill, row, partHead, select, tabs, tryAgain } from '#core/page/kit.ts';
import { rewrite, wasTouched } from '#core/page/rewrite.ts';
import { shownPanel } from '#core/page/panels.ts';
import { counted } from '#core/shared/counted.ts';
import { CHAT_TOOL, CLAUDE_DRAFT, kindOf, mayBeAutomatic } from '../shared/kinds.ts';
import type { Proposal } from '../shared/proposal.ts';
import { proposalQueue, type Queue } from '../shared/queue-routes.ts';
import { agentStatus, qvlTrouble, workDone, type AgentStatus, type Rollup } from '../shared/runs.ts';
import { ranges } from '../shared/settings.ts';
import { drawPill } from './presence.ts';
import { _qvlItemHtml } from './proposal-card.ts';
import { agentsAgo, doneLabel, worthHtml } from './words.ts';

type Tab = 'waiting' | 'done' | 'settings';
interface Loaded {
  status: AgentStatus;
  queue: Omit<Queue, 'ok'>;
  worth: Rollup | { ok: false };
}

/** What was read last; nothing before the first read, and after one that failed. */
export let loaded: Loaded | undefined;
let tab: Tab = 'waiting';
let reads = 0;
const embedded = new Set<string>();
/** The kinds that are being approved as a whole: their lists are drawn anew with each one that is done. */
const approving = new Set<string>();

export async function whileApproving<Answer>(kind: string, approve: () => Promise<Answer>): Promise<Answer> {
  approving.add(kind);
  return approve().finally(() => approving.delete(kind));
}

/** Stands in the place of a kind for what was approved and could not leave. */
const UNSENT = 'unsent';

/** Those that one press approves, and what the button calls that. */
export function inBulk(kind: string): { ids: string[]; verb: string } {
  const { pending = [], unsent = [] } = loaded?.queue ?? {};
  const all = kind === UNSENT ? unsent : pending.filter((one) => one.kind === kind);
  return { ids: all.map(({ id }) => id), verb: kind === UNSENT ? 'Send' : kindOf(kind).verb };
}

function bulkButton(kind: string, verb: string, count: number): Html {
  const isAtWork = approving.has(kind);
  const label = isAtWork ? 'Working…' : `${verb} all ${count}`;
  return button({ label, small: true, disabled: isAtWork, press: call('_qvlBulk', kind, element) });
}

function groupsHtml(pending: readonly Proposal[], dry: boolean): Html {
  const groups = [...Map.groupBy(pending, ({ kind }) => kind)].map(([kind, all]) => {
    const actions = all.length > 1 && !dry ? bulkButton(kind, kindOf(kind).verb, all.length) : [];
    return html`${partHead({ title: `${kindOf(kind).label} · ${all.length}`, actions })}${all.map((one) => _qvlItemHtml(one, dry))}`;
  });
  return html`${groups}`;
}

/** What was approved and could not leave: its draft still can. */
function unsentHtml(unsent: readonly Proposal[]): Html | '' {
  const actsOn = ({ id, action }: Proposal): Html =>
    html`${[
      button({ label: 'Send again', small: true, press: call('_qvlAct', id, 'approve', {}, element) }),
      button({ label: 'Open the draft', small: true, press: call('_inboxOpenDraft', action?.draftId ?? '') }),
    ]}`;
  const actions = unsent.length > 1 ? bulkButton(UNSENT, 'Send', unsent.length) : [];
  return unsent.length > 0
    ? html`${partHead({ title: 'Approved, not sent', count: unsent.length, actions })}${unsent.map((one) => doneHtml(one, actsOn(one)))}`
    : '';
}

function waitingHtml({ status: { dry, last }, queue: { pending, unsent } }: Loaded): Html {
  if (pending.length || unsent.length) return html`${unsentHtml(unsent)}${groupsHtml(pending, dry)}`;
  const text = last
    ? 'No proposal is waiting. The agents look after the people and deals that are on file.'
    : 'The agents read your mail, deals and meetings, and leave drafts and tasks here. Nothing acts without your yes.';
  return empty({ text, action: button({ label: dry ? 'Try a dry run' : 'Run now', small: true, press: call('_qvlRunNow', element) }) });
}

function doneHtml(proposal: Proposal, action?: Html): Html {
  const { title, kind, error, expiredReason, status, resolvedAt, at } = proposal;
  return html`<div class="qvl-done">
    <span>${pill(doneLabel(proposal), status === 'ran' ? 'green' : status === 'failed' ? 'red' : 'muted')}</span>
    <span class="grow">${title || kindOf(kind).label}${error && html` — <span class="qvl-failed">${error}</span>`}${expiredReason && html` <span class="muted">— ${expiredReason}</span>`}</span>
    <span class="num muted">${agentsAgo(resolvedAt ?? at)}</span>${action}
  </div>`;
}

function workDoneHtml({ worth, queue: { resolved } }: Loaded): Html {
  const recent = (worth.ok ? worth.recent : []).slice(0, 20).map(
    ({ title, label, how, minutes, at }) => html`<div class="qvl-done">
    <span class="grow">${title || label}</span><span class="num muted">${doneLabel({ how, status: 'ran' })} · ${minutes} min · ${agentsAgo(at)}</span>
  </div>`,
  );
  return html`<p class="qvl-worth">${worthHtml(worth)}</p>
    <p class="qvl-note muted">Hours are an estimate: a fixed number of minutes per kind of action (reply 6, itinerary 5, confirmation 3, offer read 4, publish 2).</p>
    ${recent}
    ${resolved.length > 0 && [partHead({ title: 'Settled lately', count: resolved.length }), resolved.map((one) => doneHtml(one))]}`;
}

function policyRow(kind: string, label: string, policy = ''): Html {
  const choices = [
    { value: 'ask', label: 'Ask me' },
    ...(mayBeAutomatic(kind) ? [{ value: 'auto', label: 'Always do it' }] : []),
    { value: 'off', label: 'Off' },
  ];
  const chosen = choices.find((choice) => choice.value === policy)?.value ?? 'ask';
  return row({
    title: label,
    detail: mayBeAutomatic(kind)
      ? `About ${counted(kindOf(kind).minutes, 'minute')} saved each time`
      : 'Built from what others wrote, so you always see it first',
    actions: select({ label, bare: true, choices, value: chosen, change: call('_qvlPolicy', kind, value) }),
  });
}

function settingsHtml({ status: { settings, kinds } }: Loaded): Html {
  const number = (name: keyof typeof ranges, id: string, label: string, hint: string): Html =>
    html`<div>${field({ label, hint, over: true, type: 'number', value: settings[name], more: { id, min: ranges[name][0], max: ranges[name][1] } })}</div>`;
  const ofJobs = Object.entries(kinds).filter(([kind]) => kind !== CHAT_TOOL && kind !== CLAUDE_DRAFT);
  return html`<div class="qvl-form">
      ${number('hour', 'qvlHour', 'Daily run at', 'The hour, from 0 to 23')}
      ${number('idleMin', 'qvlIdle', 'Run when idle for', 'Minutes; at most every six hours')}
      ${number('budget', 'qvlBudget', 'AI calls a run', '0 sets no limit')}
      <div class="qvl-acts">
        ${checkbox({ label: 'Mask names, addresses and phone numbers sent to cloud AI, except in chats and web searches', checked: settings.mask, more: { id: 'qvlMask' } })}
        <span class="grow"></span>${button({ label: 'Save', kind: 'line', press: call('_qvlSaveSettings', element) })}
      </div>
    </div>
    ${partHead({ title: 'What the agents may do' })}
    <div class="qvl-policies">${ofJobs.map(([kind, { label }]) => policyRow(kind, label, settings.policies[kind]))}</div>`;
}

function stateHtml({ dry, running, last, settings }: AgentStatus): Html {
  const trouble = last && qvlTrouble(last);
  const schedule = `They run at ${settings.hour}:00 and after ${settings.idleMin} idle minutes`;
  return html`<p class="qvl-note muted">
      ${dry ? html`<span class="qvl-dry">The agents are off: a run only shows what they would do, and nothing they proposed can be approved.</span>` : html`<button type="button" class="qvl-link" onclick="${call('_qvlSettings')}">${schedule}.</button>`}
      ${running ? 'Running now…' : last && `Last run ${agentsAgo(last.endedAt)}: ${counted(last.proposals, 'proposal')}.`}
    </p>
    ${trouble && html`<p class="qvl-note qvl-failed" role="alert">${trouble}</p>`}`;
}

const bodies: { readonly [Name in Tab]: (loaded: Loaded) => Html } = { waiting: waitingHtml, done: workDoneHtml, settings: settingsHtml };

function pageHtml(read: Loaded): Html {
  const { dry, running, pending } = read.status;
  const actions = [
    button({ label: running ? 'Running…' : 'Run now', disabled: running, press: call('_qvlRunNow', element) }),
    button({ label: dry ? 'Turn agents on' : 'Turn off', ...(dry && { kind: 'primary' }), press: call('_qvlToggle', element) }),
  ];
  const views = [
    { key: 'waiting', label: 'Waiting' },
    { key: 'done', label: 'Work done' },
    { key: 'settings', label: 'Settings' },
  ];
  return html`${pageHead({ title: 'Waiting on you', count: pending, actions })}${stateHtml(read.status)}
    ${tabs({ label: 'The agents', tabs: views, on: tab, press: (key) => call('_qvlTab', key) })}
    <div class="qvl-body" data-tab="${tab}">${bodies[tab](read)}</div>`;
}

function drawPage(mount: HTMLElement, read: Loaded): void {
  const before = mount.querySelector<HTMLElement>(`.qvl-body[data-tab="${tab}"]`);
  // What was typed into the form and not saved yet outlasts a redraw.
  const typed = [...(before?.querySelectorAll<HTMLInputElement>('.qvl-form input') ?? [])].filter((input) =>
    input.type === 'checkbox' ? input.checked !== input.defaultChecked : input.value !== input.defaultValue,
  );
  const scrollTop = before?.scrollTop ?? 0;
  const focusAgain = rememberFocus();
  // A choice that was refused must not stand there as if it held.
  if (tab === 'settings') wasTouched(mount);
  if (!rewrite(mount, pageHtml(read))) return;
  for (const { id, value: entered, checked } of typed) Object.assign(mount.querySelector(`#${id}`) ?? {}, { value: entered, checked });
  mount.querySelector('.qvl-body')?.scrollTo({ top: scrollTop });
  focusAgain(mount);
}

function renderWaitingInto(place: HTMLElement, { status: { dry }, queue: { pending, unsent } }: Loaded): void {
  const count = pending.length + unsent.length;
  const head = html`<p class="qvl-note"><b>⏳ Waiting on you · ${count}</b>
    ${dry && html`<span class="qvl-dry">dry run — nothing sends until Quorvel agents are on</span>`}
    <span class="grow"></span><button type="button" class="qvl-link" onclick="${call('goPanel', 'qvl')}">Done, settings →</button></p>`;
  place.hidden = !count;
  rewrite(place, html`${count > 0 && html`<div class="qvl-embedded">${head}${unsentHtml(unsent)}${groupsHtml(pending, dry)}</div>`}`);
}

/** Whether the list shows on another page just now. */
export const isEmbedded = (): boolean => [...embedded].some((id) => document.getElementById(id)?.closest('.panel.active'));

/** Reads the status and the queue anew, and draws them wherever they show. */
export async function load(): Promise<void> {
  const read = ++reads;
  const [status, queue, worth] = await Promise.all([ask(agentStatus, {}), ask(proposalQueue, {}), ask(workDone, { days: 7 })]);
  if (read !== reads) return;
  const mount = document.getElementById('qvlMount');
  loaded = status.ok && queue.ok ? { status, queue, worth } : undefined;
  if (!loaded) {
    if (mount)
      mount.innerHTML = html`${pageHead({ title: 'Waiting on you' })}${empty({
        text: 'What waits on you could not be read.',
        action: tryAgain(call('_panelAgain', 'qvl')),
        alert: true,
      })}`.text;
    return;
  }
  drawPill(loaded.status);
  if (mount) drawPage(mount, loaded);
  for (const place of [...embedded].flatMap((id) => document.getElementById(id) ?? [])) renderWaitingInto(place, loaded);
}

export async function _qvlOpen(place: HTMLElement): Promise<void> {
  if (!place.querySelector('#qvlMount')) place.innerHTML = '<div id="qvlMount"></div>';
  await load();
}

/** Resolves when the tab is drawn. */
export async function _qvlTab(name: string): Promise<void> {
  tab = Object.hasOwn(bodies, name) ? (name as Tab) : 'waiting';
  if (shownPanel() !== 'qvl') await on.goPanel('qvl');
  await load();
}

/** Draws the waiting list into an element of another page, and keeps it current from then on. */
export function _qvlWaitingInto(elementId: string): Promise<void> {
  embedded.add(elementId);
  return load();
}
