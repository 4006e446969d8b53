// The banner's line in the builder's form, and the editor in which its lines are read before anybody else sees them.
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, field, openDialog, textArea } from '#core/page/kit.ts';
import { keepsTyped } from '#core/page/questions.ts';
import { counted } from '#core/shared/counted.ts';
import {
  cleanLines,
  highlightsStatus,
  longest,
  mostPoints,
  saveHighlights,
  shownLines,
  writeHighlights,
  type BannerState,
  type Line,
} from '../../shared/highlights.ts';
import { byId, tell } from '../state.ts';

/** What each row was last drawn from. */
const states = new Map<string, BannerState>();
const failed = (error: string): void => tell('error', 'Highlights', error || 'That did not work.');

function draw(id: string, state: BannerState): void {
  const row = document.querySelector<HTMLElement>(`.zv-hl[data-id="${CSS.escape(id)}"]`);
  if (!row) return;
  states.set(id, state);
  row.hidden = !state.eligible;
  const { on: isOn, items, needsPublish } = state;
  const shown = shownLines(state).length;
  const text = shown
    ? `A banner at the top of the zone rotates ${counted(shown, 'highlight')}: what the product does for this customer.`
    : items.length
      ? 'Written, not shown. Turn it on to put the banner at the top of the zone.'
      : 'A rotating banner at the top of the zone: what the product does for this customer, written from your org resources and what they are trying to do. You see every line first.';
  const buttons = items.length
    ? html`${button({ label: 'Edit', kind: 'line', small: true, press: call('_zvZoneHlEdit', id) })}${button({ label: isOn ? 'Turn off' : 'Turn on', small: true, press: call('_zvZoneHlOn', id, !isOn) })}`
    : button({ label: 'Write them', kind: 'line', small: true, press: call('_zvZoneHlWrite', id, element) });
  row.innerHTML =
    html`<p class="sm strong">HIGHLIGHTS</p><p class="hint">${text}${needsPublish && html` <b class="soon">${shown ? 'Goes live' : 'Comes off'} with the next Update.</b>`}</p><div class="rb-choices">${buttons}</div>`.text;
}

/** Hidden until it is known whether the zone can carry a banner. */
export function _zvZoneHlRow(id: string): Html {
  void ask(highlightsStatus, { id }).then((answer) => answer.ok && draw(id, answer));
  return html`<div class="zv-hl" data-id="${id}" hidden></div>`;
}

function lineFields({ title, line, source, more, on: isOn }: Line): Html {
  const one = (name: string, label: string, held: string, maxlength: number): Html =>
    field({ label, value: held, more: { class: name, maxlength } });
  return html`<fieldset class="zvZhIt">${checkbox({ label: 'Shown', checked: isOn, more: { class: 'chk on' } })}${one('ti', 'Title', title, longest.title)}
    ${textArea({ label: 'Line', over: true, rows: 2, value: line, more: { class: 'li', maxlength: longest.line } })}${one('so', 'From', source, longest.source)}
    ${textArea({ label: 'More, one a line', over: true, rows: 2, value: more.join('\n'), more: { class: 'mo' } })}</fieldset>`;
}

const pointsIn = (lines: Partial<Line>[]): string[] =>
  lines.flatMap(({ title, more = [] }) => (title?.trim() ? more.filter((point) => point.trim()) : []));

const typedLines = (): Partial<Line>[] =>
  [...document.querySelectorAll('#zvZhModal .zvZhIt')].map((row) => {
    const text = (name: string): string => row.querySelector<HTMLInputElement>(`.${name}`)?.value ?? '';
    const isOn = row.querySelector<HTMLInputElement>('input.on')?.checked ?? true;
    return { title: text('ti'), line: text('li'), source: text('so'), on: isOn, more: text('mo').split('\n') };
  });

function openEditor(id: string, lines: readonly Line[], note = ''): void {
  byId<HTMLDialogElement>('zvZhModal')?.close();
  const dialog = openDialog({
    id: 'zvZhModal',
    title: 'Highlights',
    width: 640,
    body: html`${note && html`<p class="hint">${note}</p>`}${lines.map(lineFields)}`,
    actions: html`${button({ label: 'Cancel', press: call('_dialogClose', element) })}${button({ label: 'Save', kind: 'primary', press: call('_zvZoneHlSave', id, element) })}`,
  });
  const before = JSON.stringify(typedLines());
  keepsTyped(dialog, () => JSON.stringify(typedLines()) !== before);
}

export async function _zvZoneHlWrite(id: string, pressed?: HTMLButtonElement): Promise<void> {
  const done = atWork(pressed, 'Writing…');
  tell('info', 'Highlights', 'Reading your resources and what this account needs…');
  const answer = await ask(writeHighlights, { id });
  done();
  if (!answer.ok) return failed(answer.error);
  const { docs, needs, customer } = answer.from;
  const why = needs
    ? ` and what ${customer || 'this account'}’s brief says they are trying to do`
    : ' (no brief on this account yet, so these are general)';
  const note = `Written from ${docs} of your org ${docs === 1 ? 'resource' : 'resources'}${why}. Edit anything, untick what you do not want. Nothing is on the zone until you save.`;
  openEditor(id, answer.proposed, note);
}

/** What is saved now: another window may have changed it since the row was drawn. */
async function savedLines(id: string): Promise<Line[]> {
  const answer = await ask(highlightsStatus, { id });
  return (answer.ok ? answer : states.get(id))?.items ?? [];
}

export async function _zvZoneHlEdit(id: string): Promise<void> {
  openEditor(id, await savedLines(id));
}

async function save(id: string, items: Partial<Line>[], isOn: boolean): Promise<boolean> {
  const answer = await ask(saveHighlights, { id, items, on: isOn });
  if (!answer.ok) {
    failed(answer.error);
    return false;
  }
  draw(id, answer);
  on._rbLiveKick(true);
  return true;
}

export async function _zvZoneHlSave(id: string, pressed?: HTMLButtonElement): Promise<void> {
  // One without a title is taken out; the others would go without a word.
  const lines = typedLines();
  const missing = lines.filter(({ title }) => title?.trim()).length - cleanLines(lines).length;
  if (missing)
    return tell(
      'warn',
      `${counted(missing, 'line')} can’t be shown yet`,
      'Each needs a title of its own and at least 12 characters, and none may read as internal or unfinished. Clear a title to leave its line out.',
    );
  const isTooLong = pointsIn(lines).some((point) => point.trim().length > longest.point);
  const lost = pointsIn(lines).length - pointsIn(cleanLines(lines)).length;
  if (lost || isTooLong)
    return tell(
      'warn',
      'Not every further point can be shown',
      `A line has up to ${mostPoints} different ones, each of 12 to ${longest.point} characters, and none may read as internal or unfinished.`,
    );
  const done = atWork(pressed, 'Saving…');
  const isSaved = await save(id, lines, true);
  done();
  if (!isSaved) return;
  byId<HTMLDialogElement>('zvZhModal')?.close();
  tell('success', 'Highlights saved', 'Update the zone to put the banner live.');
}

export async function _zvZoneHlOn(id: string, isOn: boolean): Promise<void> {
  await save(id, await savedLines(id), isOn);
}
