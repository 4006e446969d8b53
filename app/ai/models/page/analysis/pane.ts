import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button } from '#core/page/kit/button.ts';
import { figure, pill } from '#core/page/kit/marks.ts';
import { empty } from '#core/page/kit/waiting.ts';
import { counted } from '#core/shared/counted.ts';
import { textOf, type Note } from '#book/notes/shared/note.ts';
import { isAccount } from '#book/records/shared/entity-type.ts';
import { localFormat } from '#book/records/shared/local-format.ts';
import { _aiAnswerHtml } from '../answer.ts';
import type { Entry } from '../../shared/analyses.ts';
import { accountId } from './draft.ts';
import { peopleIn } from './people.ts';

const times = localFormat(undefined, { month: 'short', day: 'numeric', year: 'numeric', hour: 'numeric', minute: '2-digit' });

export function timeOf({ createdAt, date }: Note): string {
  return createdAt || date || '';
}

function shownTime(run: Note): string {
  const at = Date.parse(timeOf(run));
  return at ? times.format(at) : '';
}

/** A run; the newest is open, earlier ones show when they are pressed. */
export function _aiaRunCardHtml(run: Note, newest: boolean): Html {
  const buttons = html`<div class="acts">
    ${button({ label: 'Copy', icon: 'copy', small: true, press: call('_aiaEmailText', run.id) })}
    ${button({ label: 'Write an email', icon: 'mail', small: true, press: call('_aiaEmailOpen', run.id) })}
  </div>`;
  return html`<details${attributes({ class: 'run', open: newest })}><summary>${figure(shownTime(run), 'muted')}</summary>${_aiAnswerHtml(textOf(run))}${buttons}</details>`;
}

function content(entry: Entry, runs: readonly Note[]): Html | Html[] {
  if (runs.length) return runs.map((run, at) => _aiaRunCardHtml(run, at === 0));
  if (!entry.runnable) return empty({ text: 'No runs recorded.' });
  return html`<p class="muted none">Not run yet — click “Run now” to generate the first ${entry.label} for this account.</p>`;
}

/** The analysis that shows: what it is, its button, and what came of it. */
export function _aiaPaneHtml(index: number): Html | '' {
  const entry = on._aiaData?.prompts[index];
  if (!entry) return '';
  const runs = on._aiaData?.runsByKey[entry.key] ?? [];
  const web = entry.webSearch && html`<span title="Web search enabled">${pill('web', 'muted')}</span>`;
  const run = button({
    label: 'Run now',
    icon: 'sparkle',
    small: true,
    kind: 'line',
    press: call('_aiaRun', index),
    more: { id: 'aiaRunBtn' },
  });
  return html`<div class="aia-head"><h3>${entry.label}</h3>${web}<span class="muted sm">${counted(runs.length, 'run')}</span><span class="grow"></span>${entry.runnable ? run : html`<span class="muted sm">saved runs</span>`}</div>
    <div id="aiaActions" class="acts">${actions(index)}</div><div id="aiaPeople">${peopleIn(runs[0])}</div>${content(entry, runs)}`;
}

/** What else can be done with an analysis. */
function actions(index: number): Html | '' {
  const entry = on._aiaData?.prompts[index];
  const hasRuns = entry && on._aiaData?.runsByKey[entry.key]?.length;
  if (!hasRuns) return '';
  const people =
    isAccount(on._aiaData?.entityType ?? '') &&
    button({ label: 'Find people in this', icon: 'useradd', small: true, press: call('_aiaFindPeople', index, element) });
  // What an analysis tells is kept on accounts and their people.
  const fill =
    accountId() !== '' &&
    button({ label: 'Fill in the record from this', icon: 'wand', small: true, press: call('_aiaEnrichScan', index) });
  return html`${fill}${people}`;
}

export function _aiaLoadActions(index: number): void {
  const place = document.getElementById('aiaActions');
  if (place) place.innerHTML = String(actions(index));
}

export function listItem(entry: Entry, index: number): Html {
  const runs = on._aiaData?.runsByKey[entry.key]?.length ?? 0;
  const chosen = on._aiaData?.sel === index;
  const own = {
    type: 'button',
    class: chosen ? 'on' : undefined,
    'aria-current': chosen && 'true',
    'data-at': index,
    onclick: call('_aiaSelect', index),
  };
  return html`<button${attributes(own)}><span class="cut grow">${entry.label}</span>${runs > 0 && figure(runs, 'muted')}</button>`;
}

/** Shows an analysis and remembers it, also for when the card is drawn anew. */
export function _aiaSelect(index: number): void {
  const data = on._aiaData;
  const entry = data?.prompts[index];
  if (!data || !entry) return;
  data.sel = index;
  on._aiaSelKey = entry.key;
  on._aiaSelEnt = data.entityId;
  const pane = document.getElementById('aiaPane');
  if (pane) pane.innerHTML = String(_aiaPaneHtml(index));
  on._aiaLoadActions(index);
  for (const item of document.querySelectorAll<HTMLElement>('#aiaList [data-at]')) {
    const chosen = Number(item.dataset['at']) === index;
    item.classList.toggle('on', chosen);
    item.ariaCurrent = chosen ? 'true' : null;
  }
}
