/** What the user set on the card of a walkthrough that is shown as an answer, a line for each field. */
import { html } from '#core/page/html.ts';
import type { WalkState } from '../../shared/walkthrough.ts';
import { stage } from '../stage/state.ts';
import { openWalkthrough, type Walkthrough } from '../stage/walkthroughs.ts';
import { ST } from '../stage/state.ts';

interface Noted {
  def: Walkthrough;
  /** By the place of the field on the card; empty once it was cleared. */
  acts: { [field: string]: string };
}
type Field = HTMLInputElement | HTMLSelectElement | HTMLTextAreaElement;
const fields = 'input, select, textarea';

const labelOf = (field: Field): string =>
  (field.labels?.[0]?.textContent ?? field.ariaLabel ?? field.getAttribute('placeholder') ?? '').trim().replace(/:$/, '');

function lineOf(field: Field): string {
  const label = labelOf(field);
  if (field instanceof HTMLInputElement && /^(?:checkbox|radio)$/.test(field.type)) return field.checked ? label || 'On' : '';
  const value = (field instanceof HTMLSelectElement ? field.selectedOptions[0]?.text : field.value)?.trim();
  return value ? (label ? `${label}: ${value}` : value) : '';
}

function show({ acts }: Noted): void {
  const lines = Object.values(acts).filter(Boolean);
  const card = stage()?.querySelector('.cf-wrap');
  card?.querySelector('.zvs-noted')?.remove();
  if (lines.length)
    card?.insertAdjacentHTML('beforeend', html`<p class="zvs-noted muted" aria-live="polite">You set ${lines.join(' · ')}</p>`.text);
}

/** Notes a field of the open card once it was set. */
function typedOn({ target }: Event): void {
  const card = stage()?.querySelector('.cf-wrap');
  const def = openWalkthrough();
  if (!def || !(target instanceof Element) || !card?.contains(target) || !target.matches(fields)) return;
  const field = target as Field;
  if (field.type === 'password') return;
  const state = ST.cur as WalkState & { _cf?: Noted };
  const noted = (state._cf ??= { def, acts: {} });
  noted.acts[`f${[...card.querySelectorAll(fields)].indexOf(field)}`] = lineOf(field);
  show(noted);
}
addEventListener('change', typedOn);
