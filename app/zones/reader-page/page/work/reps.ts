// The reps who share accounts with the reader: their tiles, their pages, and a manager's lane of them.
import { attributes, html, type Html } from '#core/page/html.ts';
import type { Sender, Work, WorkAccount } from '#zones/hub/shared/work.ts';
import { act } from '../base/act.ts';
import { avatar, button, card, dotted, figures, firstName, noteLine, tally, type Content, type Markup } from '../base/markup.ts';
import { personName } from '../cards/people.ts';
import type { Pane } from '../sections.ts';
import { homeButton, isPrevious, tiles } from './account.ts';
import { trackRecord } from './sales.ts';
import { wzMoney, wzRepKey } from './send.ts';
import { wzReachHtml } from './tools.ts';

export interface Rep extends Sender {
  key: string;
  name: string;
  /** How many of their accounts are current, and previous. */
  cur: number;
  prev: number;
  accounts: WorkAccount[];
}

export function wzReps({ accounts = [], senders = [] }: Work): Rep[] {
  const reps = new Map<string, Rep>();
  function sight(sender: Sender = {}): Rep | undefined {
    const name = sender.name || sender.email;
    if (!name) return undefined;
    const key = wzRepKey(sender);
    const rep = reps.get(key) ?? { ...sender, key, name, cur: 0, prev: 0, accounts: [] };
    for (const field of ['photo', 'title', 'kpis', 'phone', 'record', 'forecast'] as const)
      Object.assign(rep, { [field]: rep[field] || sender[field] });
    reps.set(key, rep);
    return rep;
  }
  for (const account of accounts) {
    for (const sender of [account.sender, ...(account.colleagues ?? [])]) {
      const rep = sight(sender);
      rep?.accounts.push(account);
      if (rep) rep[isPrevious(account) ? 'prev' : 'cur'] += 1;
    }
  }
  senders.forEach((sender) => sight(sender));
  return [...reps.values()];
}

const countLine = ({ cur, prev }: Rep): Html => dotted(`${cur} current`, prev && `${prev} previous`);

function nameplate(rep: Rep, below: Content): Html {
  return html`<div class="zp-person">${avatar(rep.name, rep.photo)}<div>${button(rep.name, act('wzGo', rep.key), { class: 'zp-covering' })}${below}</div></div>`;
}

export function wzRepBox(rep: Rep): Html {
  return html`<div class="zp-box" data-key="${rep.key}">${nameplate(rep, [rep.title && html`<small>${rep.title}</small>`, html`<small>${countLine(rep)}</small>`])}</div>`;
}

export function wzRepRows(reps: readonly Rep[]): Html {
  const cell = (value: Content, caption: string, isFlagged = false): Html =>
    html`<div${attributes({ 'data-tone': isFlagged && 'soon' })}><b>${value ?? 0}</b><small>${caption}</small></div>`;
  const rows = reps.map((rep) => {
    const {
      pipeline,
      current = rep.cur,
      openDeals = 0,
      movedWeek,
      idle = 0,
      meetingsWeek = 0,
      won = 0,
      lost = 0,
      wonAmount,
    } = rep.kpis ?? {};
    const cells = [
      cell(wzMoney(pipeline), `${current} current`),
      cell(...tally(openDeals, 'deal')),
      cell(movedWeek, 'this week'),
      cell(idle, '14+ days', idle > 0),
      cell(...tally(meetingsWeek, 'meeting')),
      cell(`${won} / ${lost}`, wzMoney(wonAmount)),
    ];
    return html`<div class="zp-lane" data-key="${rep.key}">${nameplate(rep, html`<small>${rep.title}</small>`)}${cells}</div>`;
  });
  const headings = ['Rep', 'Pipeline', 'Open', 'Moved', 'Idle', 'This week', 'Won / lost'].map((heading) => html`<div>${heading}</div>`);
  return html`<div><div class="zp-lane zp-label">${headings}</div>${rows}</div>`;
}

export function wzRepKpis({ kpis }: Sender): Markup {
  if (!kpis) return '';
  const { pipeline, openDeals = 0, movedWeek = 0, idle = 0, meetingsWeek = 0, won = 0, lost = 0 } = kpis;
  return figures([
    [wzMoney(pipeline), 'open pipeline'],
    tally(openDeals, 'open deal'),
    [movedWeek, 'moved this week'],
    [idle, 'idle 14+ days'],
    tally(meetingsWeek, 'meeting this week', 'meetings this week'),
    [`${won} / ${lost}`, 'won / lost'],
  ]);
}

export function wzRepPane(rep: Rep): Pane {
  const { key, name, email, title, photo, cur, accounts } = rep;
  const body = (): Content => [
    html`<section class="zp-card">${homeButton()}
      <div class="zp-person">${avatar(name, photo, 'zp-avatar zp-large')}<div><h2>${name}</h2><small>${dotted(title, email && personName({ email }), countLine(rep))}</small></div></div>
      ${wzReachHtml(rep)}${wzRepKpis(rep)}
    </section>`,
    card(`Accounts from ${firstName(name)}`, [
      tiles(
        'Current',
        accounts.filter((account) => !isPrevious(account)),
      ) || noteLine(`No current accounts from ${name}.`),
      tiles('Previous', accounts.filter(isPrevious)),
    ]),
    trackRecord(rep),
  ];
  return { key, label: name, count: cur, body };
}
