import { call, checked, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, card, checkbox, empty, field, iconButton, icon, row, sectionHead, tabs, tryAgain, waitingRows } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';

import type { DayBuyer, DayHome, DayProof } from '../../shared/day-flow.ts';
import { minutesOf, timeOf } from '../../shared/clock.ts';
import { breakTimes, type BreakRow } from '../../shared/plan.ts';
import { breakKinds } from '../../shared/showing-day.ts';
import { shownBuyers } from './flow.ts';
import { sheet, type Flow } from './state.ts';

const stepNames = ['Who', 'Homes', 'When', 'Review'] as const;
const titles = ['Who are you showing homes to?', 'Which homes?', 'When?', 'A last look'] as const;
const mostBuyers = 30;

export const shortDay = (date: string): string =>
  date ? new Date(`${date.slice(0, 10)}T12:00`).toLocaleDateString('en-US', { weekday: 'short', month: 'short', day: 'numeric' }) : '';

export function titleOf({ step, result }: Flow): string {
  return result ? `${result.weekday} is set.` : titles[step - 1]!;
}

export function stepsBar({ step, buyer, picked, date, plan }: Flow): Html {
  const about = [
    buyer?.name ?? 'Pick a buyer',
    counted(picked.length, 'home'),
    [shortDay(date), plan?.range].filter(Boolean).join(' · '),
    'What happens',
  ];
  return html`<ol class="sdf-steps">${stepNames.map((name, at) => {
    const own = {
      type: 'button',
      class: at < step ? 'on' : '',
      disabled: at >= step,
      'aria-current': at + 1 === step ? 'step' : undefined,
      onclick: call('_sdfGo', at + 1),
    };
    return html`<li><button${attributes(own)}><b>${at + 1} · ${name}</b><span class="cut">${about[at]}</span></button></li>`;
  })}</ol>`;
}

function buyerCard({ key, name, sub, zone, zoneId }: DayBuyer, chosen: boolean): Html {
  const own = {
    type: 'button',
    class: chosen ? 'sdf-pick on' : 'sdf-pick',
    'aria-pressed': String(chosen),
    onclick: call('_sdfBuyer', key),
  };
  return html`<button${attributes(own)}><b class="cut">${name}</b>${sub && html`<span class="cut">${sub}</span>`}<span class="cut">${zoneId && 'Rudi Zadu · '}${zone}</span></button>`;
}

function whoStep(flow: Flow): Html {
  const { buyers, buyer, q, unread } = flow;
  const search = field({
    label: 'Search buyers',
    type: 'search',
    value: q,
    input: call('_sdfQ', value),
    more: { id: 'sdfQ', placeholder: 'Search buyers' },
    bare: true,
  });
  if (unread) return html`${search}${empty({ text: unread, action: tryAgain(call('_sdfAgain')), alert: true })}`;
  if (!buyers) return html`${search}${waitingRows({ title: 'Loading buyers…', rows: 4 })}`;
  const found = shownBuyers(flow).slice(0, mostBuyers);
  const none = buyers.length ? 'Nobody by that name.' : 'No buyers yet. A buyer is anyone with a Rudi Zadu or a buyer profile.';
  const { left } = sheet;
  const takeUp =
    left &&
    row({
      title: `Go on with the day for ${left.buyer?.name}`,
      detail: [counted(left.picked.length, 'home'), shortDay(left.date)].join(' · '),
      press: call('_sdfTakeUp'),
    });
  return html`${takeUp}${search}${found.length ? html`<div class="sdf-picks">${found.map((one) => buyerCard(one, one.key === buyer?.key))}</div>` : empty({ text: none })}`;
}

function homeRow(home: DayHome, isPicked: boolean): Html {
  const { id, addr, town, facts, price, status, thumb, _photo } = home;
  const picture = html`<span class="sdf-thumb">${icon('home')}<img src="${_photo || thumb}" alt="" loading="lazy" /></span>`;
  const own = { class: isPicked ? 'li can-press sdf-home on' : 'li can-press sdf-home', 'data-home': id };
  const mark = html`<span class="${isPicked ? 'sdf-tick' : 'muted'}">${icon(isPicked ? 'check' : 'plus', 's')}</span>`;
  return row({
    mark: html`${mark}${picture}`,
    title: html`<span class="cut">${addr}</span>${isPicked && html`<span class="unseen">Picked</span>`}`,
    detail: [town, facts, status].filter(Boolean).join(' · '),
    figure: price,
    press: call('_sdfPick', id),
    more: own,
  });
}

function homesStep({ tab, search, homes, picked, buyer, unread }: Flow): Html {
  const views = tabs({
    label: 'Where the homes come from',
    tabs: [
      { key: 'zone', label: `What ${buyer?.name ?? 'they'} liked and what fits` },
      { key: 'search', label: 'Search all homes' },
    ],
    on: tab,
    press: (key) => call('_sdfTab', key),
  });
  const box =
    tab === 'search' &&
    field({
      label: 'Search homes',
      type: 'search',
      value: search,
      input: call('_sdfSearch', value),
      more: { id: 'sdfHomeQ', placeholder: 'Address, town or MLS number' },
      bare: true,
    });
  const isPicked = ({ id }: DayHome): boolean => picked.some((one) => one.id === id);
  const others = picked.filter(({ id }) => !homes?.some((one) => one.id === id));
  const none =
    tab === 'zone'
      ? 'They liked no home yet, and none fits well. Search all homes.'
      : search.trim()
        ? 'No home holds these words.'
        : 'Type an address, a town or an MLS number.';
  const list = unread
    ? empty({ text: unread, action: tryAgain(call('_sdfAgain')), alert: true })
    : !homes
      ? waitingRows({ title: 'Loading homes…', rows: 5 })
      : homes.length
        ? html`${homes.map((home) => homeRow(home, isPicked(home)))}`
        : empty({ text: none });
  return html`${views}${box}${others.length > 0 && html`${sectionHead({ title: 'Picked', count: others.length })}${others.map((home) => homeRow(home, true))}`}${others.length > 0 && sectionHead({ title: tab === 'zone' ? 'Their homes' : 'Found' })}${list}`;
}

function breakRow({ label, time, mins }: BreakRow, at: number): Html {
  return row({
    mark: html`<span class="sdf-n">${icon('clock', 's')}</span>`,
    title: label,
    detail: `${time} · ${mins} min`,
    actions: iconButton({ label: `Take ${label} off`, icon: 'close', small: true, press: call('_sdfBreakOff', at) }),
  });
}

function stopCard(flow: Flow, id: string, n: number): Html {
  const home = flow.picked.find((one) => one.id === id);
  const stop = flow.plan?.stops.find((one) => one.id === id);
  if (!home || !stop) return html``;
  const { note = '', confirm = true } = flow.meta[id] ?? {};
  const end = timeOf((minutesOf(stop.at) ?? 0) + stop.mins);
  return html`<div class="sdf-stop">
    ${row({ mark: html`<span class="sdf-n num">${n}</span>`, title: home.addr, detail: [home.town, home.facts].filter(Boolean).join(' · '), figure: home.price })}
    <div class="sdf-fields">
      ${field({ label: 'From', type: 'time', value: stop.at, change: call('_sdfStart', id, value), more: { id: `sdfAt-${id}` } })}
      ${field({ label: 'To', type: 'time', value: end, change: call('_sdfEnd', id, value), more: { id: `sdfEnd-${id}` } })}
      ${field({ label: 'Private note', value: note, input: call('_sdfNote', id, value), more: { id: `sdfNote-${id}`, placeholder: 'Lockbox, parking, what to look at' } })}
      ${home.asksAgent && checkbox({ label: 'Ask the listing agent to confirm', checked: confirm, change: call('_sdfAsk', id, checked) })}
    </div>
  </div>`;
}

function whenStep(flow: Flow): Html {
  const { date, start, mins, plan, error } = flow;
  const settings = html`<div class="sdf-fields">
    ${field({ label: 'Day', type: 'date', value: date, change: call('_sdfSet', 'date', value), more: { id: 'sdfDate' } })}
    ${field({ label: 'First home at', type: 'time', value: start, change: call('_sdfSet', 'start', value), more: { id: 'sdfStart' } })}
    ${field({ label: 'Minutes a home', type: 'number', value: mins, change: call('_sdfSet', 'mins', value), more: { id: 'sdfMins', min: 5, max: 240, step: 5 } })}
  </div>`;
  if (!plan) return html`${settings}${!error && waitingRows({ title: 'Working out the times…', rows: flow.picked.length })}`;
  let [stops, breaks] = [0, 0];
  const last = plan.stops.length;
  const rows = plan.rows.map((one, at) => {
    if (one.kind === 'break') return breakRow(one, breaks++);
    stops += 1;
    const after = stops;
    const isFollowed = plan.rows[at + 1]?.kind === 'break';
    const add =
      after < last &&
      !isFollowed &&
      html`<div class="sdf-add">${breakKinds.map((kind) => button({ label: breakTimes[kind].label, icon: 'plus', kind: 'quiet', small: true, press: call('_sdfBreak', kind, after), more: { title: `${breakTimes[kind].label} after home ${after}` } }))}</div>`;
    return html`${stopCard(flow, one.id, after)}${add}`;
  });
  return html`${settings}${sectionHead({ title: [shortDay(date), plan.range].filter(Boolean).join(' · ') })}${rows}`;
}

function reviewStep({ buyer, picked, meta, plan, date }: Flow): Html {
  const asked = picked.filter(({ id, asksAgent }) => asksAgent && meta[id]?.confirm !== false).length;
  const notes = picked.filter(({ id }) => meta[id]?.note?.trim()).length;
  const name = buyer?.name ?? '';
  const lines: [when: string, what: string, detail: string][] = [
    ['Now', 'The day is created.', `${[counted(picked.length, 'home'), shortDay(date), plan?.range].filter(Boolean).join(', ')}.`],
    [
      'Now',
      buyer?.zoneId ? `It goes on ${buyer.zoneName || 'their Rudi Zadu'}.` : `A Rudi Zadu is made for ${name}.`,
      'Their one zone — the day’s homes and schedule show there.',
    ],
    ['Now', 'The Vozi Zevir goes live.', 'A private link for each of them, one card per home.'],
  ];
  if (asked)
    lines.push(['On the day', `${counted(asked, 'listing agent')} to confirm.`, 'Each stop shows as waiting until it is confirmed.']);
  for (const one of plan?.rows ?? [])
    if (one.kind === 'break')
      lines.push([one.time.split(' – ')[0] ?? '', `${one.label} is on the schedule.`, `${one.mins} min, between stops.`]);
  if (notes) lines.push(['Only you', `${counted(notes, 'private note')}.`, 'Kept on the day, never on the buyers’ pages.']);
  const one = ([when, what, detail]: (typeof lines)[number]): Html =>
    row({ mark: html`<span class="sdf-when">${when}</span>`, title: what, detail });
  return html`${lines.map(one)}`;
}

export function stepBody(flow: Flow): Html {
  return [whoStep, homesStep, whenStep, reviewStep][flow.step - 1]!(flow);
}

function proofCard(isDone: boolean, title: string, detail: string, link?: Html): Html {
  const mark = html`<span class="${isDone ? 'sdf-done' : 'sdf-open'}" aria-hidden="true">${isDone ? '✓' : '!'}</span>`;
  return card({ title: html`${mark} ${title}`, body: html`<p class="hint">${detail}</p>${link && html`<p>${link}</p>`}` });
}

export function proof({ dayId, name, date, range, homes, breaks, who, zone, zevir, confirmAsked }: DayProof): Html {
  const open = (label: string): Html => button({ label, small: true, press: call('_sdfOpenDay', dayId) });
  const preview =
    zevir.preview && html`<a class="btn small" href="${zevir.preview}" target="_blank" rel="noopener noreferrer">Preview the page</a>`;
  const line = `${counted(homes, 'home')} for ${who}, ${shortDay(date)}, ${range}${breaks ? ` · ${counted(breaks, 'break')}` : ''}.`;
  return html`<p class="sdf-line">${line}</p><div class="sdf-proof">
    ${proofCard(true, 'The day', name, open('Open the day'))}
    ${
      zone
        ? proofCard(
            true,
            'Rudi Zadu',
            `${zone.name || 'Their zone'}${zone.live ? ' — live' : ' — publish it from the zone'}`,
            button({ label: 'Open the Rudi Zadu', small: true, press: call('_openEntityPage', 'buyer_zone', zone.id) }),
          )
        : proofCard(false, 'Rudi Zadu not set', 'Link the buyers to a zone from the day.')
    }
    ${
      zevir.ok
        ? proofCard(
            true,
            'Vozi Zevir is live',
            zevir.people === 1 ? 'A private link for them.' : `A private link for each of ${zevir.people ?? 0} people.`,
            preview || open('Preview the page'),
          )
        : proofCard(false, 'Vozi Zevir not published', zevir.error ?? '', open('Publish from the day'))
    }
    ${
      confirmAsked
        ? proofCard(true, `${confirmAsked} to confirm`, 'Listing agents to confirm — tick each one on the day as it comes back.')
        : proofCard(true, 'No confirmations asked', 'You can ask from the day later.')
    }
  </div>`;
}

export function footer({ step, result, buyer, picked, plan, busy }: Flow): Html {
  if (result)
    return html`${button({ label: 'Done', press: call('_sdfClose') })}<span class="grow"></span>${button({ label: 'Open the day', kind: 'primary', press: call('_sdfOpenDay', result.dayId) })}`;
  const isReady = [buyer, picked.length, plan, !busy][step - 1];
  const note = step === 4 ? 'Nothing is made until you create it.' : step === 2 && !picked.length ? 'Add at least one home.' : '';
  const label = step < 4 ? 'Continue' : busy ? 'Creating…' : 'Create showing day';
  return html`${step > 1 && button({ label: 'Back', disabled: busy, press: call('_sdfGo', step - 1) })}<span class="hint grow">${note}</span>${button({ label, kind: 'primary', disabled: !isReady, press: call('_sdfNext'), more: { id: 'sdfMain' } })}`;
}
