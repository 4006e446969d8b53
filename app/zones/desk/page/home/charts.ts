import { html, type Call, type Html } from '#core/page/html.ts';
import { empty, figure } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import { inGroups, sum, type ActType, type Counts, type Day, type Tallied } from '../../shared/board.ts';

export const actTypes: Record<ActType, { name: string; colour: string }> = {
  visits: { name: 'Visits', colour: '#3b82f6' },
  read: { name: 'Sections read', colour: 'var(--accent)' },
  click: { name: 'Documents', colour: 'var(--green)' },
  ask: { name: 'Asked', colour: 'var(--amber)' },
};
export const allTypes = Object.keys(actTypes) as ActType[];
const actions = allTypes.slice(1);

export function visitBars(visits: number[], days: Day[]): Html {
  const [most, every] = [Math.max(1, ...visits), Math.ceil(days.length / 10)];
  const bar = ({ label, ofMonth }: Day, at: number): Html => {
    const count = visits[at] ?? 0;
    const style = count ? `height:${Math.max(3, (count / most) * 92)}px;--k:${actTypes.visits.colour}` : 'height:2px';
    return html`<div title="${label}: ${counted(count, 'visit')}">${count > 0 && days.length <= 31 && figure(count)}<i style="${style}"></i>
      <small>${at % every === 0 && (at === 0 || ofMonth === 1 ? label : ofMonth)}</small></div>`;
  };
  return html`<div class="zone-columns">${days.map(bar)}</div>`;
}

export function stackedBars(bars: (Counts & { label: string })[]): Html {
  const most = Math.max(1, ...bars.map((bar) => sum(allTypes.map((type) => bar[type]))));
  const one = (bar: Counts & { label: string }, at: number): Html => {
    const parts = allTypes.filter((type) => bar[type]).reverse();
    return html`<div title="${[bar.label, ...parts.map((type) => `${actTypes[type].name}: ${bar[type]}`)].join(' · ')}">
      ${parts.length ? parts.map((type) => html`<i style="height:${(bar[type] / most) * 104}px;--k:${actTypes[type].colour}"></i>`) : html`<i style="height:2px"></i>`}
      <small>${at % 4 === 0 && bar.label}</small></div>`;
  };
  return html`<div class="zone-columns">${bars.map(one)}</div>`;
}

export function spark(visits: number[]): Html {
  const size = Math.max(1, Math.ceil(visits.length / 14));
  const full = Math.max(1, ...visits) * size;
  const bar = (count: number): Html =>
    html`<i style="height:${Math.max(2, (count / full) * 22)}px${count > 0 && `;--k:${actTypes.visits.colour}`}"></i>`;
  return html`<span class="zone-spark" aria-hidden="true">${inGroups(visits, size).map(sum).map(bar)}</span>`;
}

export const cellsOf = (visits: number[]): number[] => inGroups(visits, Math.ceil(visits.length / 15)).map(sum);

/** `most` is the fullest cell of all zones. */
export function strip(visits: number[], most: number): Html {
  const cell = (count: number): Html =>
    html`<i style="${count > 0 && `--k:${actTypes.visits.colour};opacity:${0.3 + 0.7 * Math.min(1, count / most)}`}"></i>`;
  return html`<span class="zone-strip" aria-hidden="true">${cellsOf(visits).map(cell)}</span>`;
}

export function barList(entries: (Tallied & { press?: Call })[], type: ActType, none: string, most = 10): Html {
  if (!entries.length) return empty({ text: none });
  const greatest = Math.max(1, ...entries.map(({ n }) => n));
  const one = ({ label, n, extra, press }: Tallied & { press?: Call }): Html => {
    const words = html`${label}${extra && html` <span class="sm muted">no longer on the page</span>`}`;
    return html`<div class="zone-rank" title="${label}">${press ? html`<button type="button" class="cut" onclick="${press}">${words}</button>` : html`<span class="cut">${words}</span>`}
      <span class="row"><i style="width:${Math.max(2, (n / greatest) * 80)}%${n > 0 && `;--k:${actTypes[type].colour}`}"></i>${figure(n)}</span></div>`;
  };
  return html`${entries.slice(0, most).map(one)}${entries.length > most && html`<p class="zone-note">${entries.length - most} more</p>`}`;
}

export function ring(counts: Counts): Html {
  const total = sum(actions.map((type) => counts[type]));
  let from = 0;
  const segments = actions
    .filter((type) => counts[type])
    .map((type) => {
      const to = from + (counts[type] / total) * 100;
      const segment = `${actTypes[type].colour} ${from}% ${to - 0.8}%, transparent 0 ${to}%`;
      from = to;
      return segment;
    });
  const spoken = actions.map((type) => `${actTypes[type].name}: ${counts[type]}`).join(', ');
  const legend = actions.map(
    (type) =>
      html`<li class="row"><i style="--k:${actTypes[type].colour}"></i><span class="grow">${actTypes[type].name}</span>${figure(counts[type])}</li>`,
  );
  return html`<div class="zone-ring"><div role="img" aria-label="${spoken}" style="${total > 0 && `background:conic-gradient(${segments.join()})`}">
    <span>${figure(total)}<small class="muted">actions</small></span></div><ul class="grow">${legend}</ul></div>`;
}
