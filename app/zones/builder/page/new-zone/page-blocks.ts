/** The page's blocks: added, ordered, hidden and edited. Only their list is drawn anew, so the preview beside it stays. */
import { ask } from '#core/page/ask.ts';
import { dataAddress } from '#core/page/data-address.ts';
import { gliding } from '#core/page/gliding.ts';
import { call, checked, element, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, checkbox, chip, field, iconButton, select, textArea } from '#core/page/kit.ts';
import { offerBack } from '#core/page/way-back.ts';
import { counted } from '#core/shared/counted.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { isUnwritten, type Block } from '#zones/hub/shared/blocks.ts';
import { titleOf } from '#zones/hub/shared/tabs.ts';
import { hasRows, znNewBlock, znRowsText, znTextRows } from '../../shared/new-zone/blocks.ts';
import { mine as ownSide, readParty, theirs, type Party } from '../../shared/party.ts';
import type { Prefill } from '../../shared/routes.ts';
import { laidOver } from '../../shared/templates.ts';
import { toldOf } from '../../shared/transcript.ts';
import { threadLabel } from '../blocks/calls.ts';
import { _rbFormLines, _rbQaIsOpen, _rbQaOpen } from '../blocks/questions.ts';
import { _RB_META } from '../kinds.ts';
import { byId, tell } from '../state.ts';
import { znPvSoon } from './preview.ts';
import { laidOut, onlyFor, type Options, readersOf, stage, type ZnView } from './state.ts';

const scrollAfterMs = 60;
const logoSide = 320;
const mostThreads = 3;
const mostCalls = 12;

const kinds = Object.entries(_RB_META).filter(([, { bz }]) => !bz);
const rowId = (id: string | undefined): string => `zvsZnB_${id}`;

function paint(view: ZnView): void {
  const place = document.getElementById('zvsZnBlocks');
  if (place) place.innerHTML = blocksHtml(view).text;
  znPvSoon();
}
function bringUp(id: string | undefined): void {
  setTimeout(() => byId<HTMLElement>(rowId(id))?.scrollIntoView({ behavior: gliding(), block: 'center' }), scrollAfterMs);
}
function change(id: string, edit: (block: Block, view: NonNullable<ReturnType<typeof laidOut>>) => unknown, redraw = true): void {
  const view = laidOut();
  const block = view?.o.blocks.find((one) => one.id === id);
  if (!view || !block) return;
  edit(block, view);
  if (redraw) paint(view);
  else znPvSoon();
}

export function _zvsZnAdding(): void {
  const view = laidOut();
  if (!view) return;
  view.adding = !view.adding;
  paint(view);
}

export function _zvsZnAdd(kind: string): void {
  const view = laidOut();
  if (!view) return;
  const block = znNewBlock(kind);
  view.o.blocks.push(block);
  Object.assign(view.o, { open: block.id });
  view.adding = false;
  paint(view);
  if (kind === 'about') void _zvsZnAbout(block.id!, ownSide);
  bringUp(block.id);
}

/** What was written can be brought back, as long as its zone is being made. */
function takeOut(block: Block, { o: { blocks } }: ZnView): void {
  const at = blocks.indexOf(block);
  blocks.splice(at, 1);
  const list = (): Block[] | undefined => (laidOut()?.o.blocks === blocks ? blocks : undefined);
  const redrawn = (): void => {
    const view = laidOut();
    if (view) paint(view);
  };
  if (!isUnwritten(block)) offerBack(`${titleOf(block)} removed`, { list, at, entry: block, redrawn });
}

export function _zvsZnBlk(id: string, deed: 'up' | 'down' | 'del' | 'open' | 'hide'): void {
  change(id, (block, view) => {
    const { o } = view;
    const at = o.blocks.indexOf(block);
    const to = deed === 'up' ? at - 1 : deed === 'down' ? at + 1 : at;
    if (deed === 'del') takeOut(block, view);
    else if (deed === 'hide') block.hidden = !block.hidden;
    else if (deed === 'open') o.open = o.open === id ? '' : id;
    else if (o.blocks[to]) o.blocks.splice(to, 0, ...o.blocks.splice(at, 1));
  });
}

const qaNote = (block: Block): Html => {
  const { length } = _rbQaOpen(block);
  return length
    ? html`<p class="hint soon">${counted(length, 'question')} without an answer. ${button({ label: 'Ask them these instead', small: true, press: call('_zvsZnQaMove', block.id ?? '') })}</p>`
    : html``;
};

export function _zvsZnB(id: string, key: string, given: string | boolean, redraw = false): void {
  change(
    id,
    (block) => {
      if (key === 'lines') block.rows = znTextRows(block.kind, String(given), block.rows);
      else if (key !== 'side') block[key] = given;
      else if (given) block.col = 'side';
      else delete block.col;
      const note = block.kind === 'qa' && byId<HTMLElement>(`zvsZnQaN_${id}`);
      if (note) note.innerHTML = qaNote(block).text;
    },
    redraw,
  );
}

type Picked = 'audIds' | 'threadKeys' | 'componentIds' | 'calls' | 'autoOff';

export function _zvsZnPickIn(id: string, key: Picked, given: string, isOn: boolean): void {
  change(id, (block, { pf }) => {
    if (key === 'calls') {
      const found = pf.calls.find((one) => one.id === given);
      const others = (block.calls ?? []).filter((one) => one.id !== given);
      const { subject, at = '', ai } = found ?? {};
      const made = {
        id: given,
        title: subject || 'Call',
        at: _cfDayOf(at),
        summary: toldOf(found ?? {}),
        url: '',
        ai,
      };
      block.calls = [...others, ...(isOn && found ? [{ ...made, ai: made.ai ?? false }] : [])].toSorted((a, b) =>
        (b.at ?? '').localeCompare(a.at ?? ''),
      );
      block.callIds = block.calls.slice(0, mostCalls).flatMap((one) => one.id ?? []);
      return;
    }
    // What happened by itself shows unless it is unticked.
    const isListed = key === 'autoOff' ? !isOn : isOn;
    const next = [...(block[key] ?? []).filter((one) => one !== given), ...(isListed ? [given] : [])];
    if (key === 'threadKeys' && next.length > mostThreads)
      return tell('info', 'Three threads at most', 'A zone carries up to three email threads.');
    block[key] = next;
  });
}

export function _zvsZnNotes(id: string, callId: string): void {
  change(id, (block, { pf }) => {
    const found = pf.calls.find((one) => one.id === callId);
    if (!found) return;
    Object.assign(block, { body: toldOf(found), callIds: [callId] });
    if (!block.title || block.title === 'Call notes') block.title = found.subject || 'Call notes';
    const day = new Date(found.at);
    if (!block.note && found.at && !Number.isNaN(day.getTime()))
      block.note = day.toLocaleDateString(undefined, { month: 'short', day: 'numeric', year: 'numeric' });
  });
}

const ofParty = ['name', 'tagline', 'blurb', 'site', 'location', 'logo', 'examples'] as const;
/** What the records told of the party that a block was filled for last. */
const toldOfParty = new WeakMap<Block, Partial<Party>>();

export async function _zvsZnAbout(id: string, given = ''): Promise<void> {
  const view = laidOut();
  const block = view?.o.blocks.find((one) => one.id === id);
  if (!view || !block) return;
  const party = given || String(block['party'] || ownSide);
  block['party'] = party;
  const answer = await ask(readParty, { party, entityType: view.ent.type, entityId: view.ent.id });
  if (laidOut() !== view || block['party'] !== party) return;
  if (!answer.ok) return tell('error', 'Their details could not be read', answer.error);
  // Another party's card shows nothing of the one before; what was typed stays where the records tell nothing.
  const before = toldOfParty.get(block) ?? {};
  for (const key of ofParty) {
    if (answer[key].length) Object.assign(block, { [key]: answer[key] });
    else if (block[key] === before[key]) delete block[key];
  }
  toldOfParty.set(block, answer);
  block.title = `About ${answer.name || (party === ownSide ? 'us' : '')}`.trim();
  paint(view);
}

export function _zvsZnTpl(templateId: string): void {
  const view = laidOut();
  const template = view?.tpls.find(({ id }) => id === templateId);
  const { blocks = [], goalLabel = '' } = template?.content ?? {};
  if (!view || !template) return;
  if (!blocks.length) return tell('info', `“${template.name}” is an older layout`, 'Open the full builder to use it.');
  view.o.blocks = laidOver(
    view.o.blocks,
    blocks.filter(({ kind }) => !kind.startsWith('bz_')),
  );
  Object.assign(view.o, { open: '', goalLabel: view.o.goalLabel || goalLabel });
  paint(view);
  tell('success', `Laid out from “${template.name}”`, 'Change anything below.');
}

/** Questions without an answer are for the reader: they go into the page's form. */
export function _zvsZnQaMove(id: string): void {
  const view = laidOut();
  const block = view?.o.blocks.find((one) => one.id === id);
  const moved = block ? _rbQaOpen(block) : [];
  if (!view || !block || !moved.length) return;
  block.rows = (block.rows ?? []).filter((row) => !_rbQaIsOpen(row));
  let form = view.o.blocks.find(({ kind, hidden }) => kind === 'form' && !hidden);
  if (!form) {
    form = znNewBlock('form');
    view.o.blocks.splice(view.o.blocks.indexOf(block) + 1, 0, form);
  }
  _rbFormLines(form);
  const before = form.body?.trimEnd();
  form.body = [...(before ? [before] : []), ...moved.map(({ q = '' }) => q.trim())].join('\n');
  if (view.step === 3) {
    view.o.open = form.id ?? '';
    bringUp(form.id);
  }
  paint(view);
  tell(
    'success',
    `Moved to “${form.title || 'Ask them'}”`,
    `${counted(moved.length, 'question')} they answer on the page. What they send back shows on the record.`,
  );
}

export async function _zvsZnLogo(which: 'logoMine' | 'logoTheirs', input: HTMLInputElement): Promise<void> {
  const [file] = input.files ?? [];
  const view = laidOut();
  if (!file || !view) return;
  if (!file.type.startsWith('image/')) return tell('error', 'A picture, please', 'PNG, JPEG or SVG.');
  const address = await dataAddress(file).catch(() => '');
  const logo = file.type === 'image/svg+xml' ? address : await smallPng(address);
  if (!logo) return tell('error', 'A picture, please', 'PNG, JPEG or SVG.');
  view.o[which] = logo;
  if (laidOut() === view) stage().render();
  znPvSoon();
}

/** A logo keeps what shines through it. */
async function smallPng(address: string): Promise<string> {
  const picture = new Image();
  picture.src = address;
  const isThere = await picture.decode().then(
    () => picture.naturalWidth > 0,
    () => false,
  );
  if (!isThere) return '';
  const part = Math.min(1, logoSide / Math.max(picture.naturalWidth, picture.naturalHeight));
  const canvas = document.createElement('canvas');
  canvas.width = Math.round(picture.naturalWidth * part);
  canvas.height = Math.round(picture.naturalHeight * part);
  canvas.getContext('2d')?.drawImage(picture, 0, 0, canvas.width, canvas.height);
  return canvas.toDataURL('image/png');
}

// How they are drawn.

const hints: { readonly [kind: string]: string } = {
  tasks: 'One step a line: what | its day, as 2027-01-31',
  pricing: 'One a line: item | price | note',
  qa: 'One a line: question | answer',
  updates: 'One a line',
  schedule: 'One time a line',
  cases: 'One customer a line: name | headline | address',
  links: 'One a line: label | address',
  docs: 'One a line: label | address',
};

function ticks(id: string, key: Picked, all: { id: string; label: string }[], on: readonly string[], none: string): Html {
  if (!all.length) return html`<p class="hint">${none}</p>`;
  return html`${all.map((one) => checkbox({ label: one.label, checked: on.includes(one.id), change: call('_zvsZnPickIn', id, key, one.id, checked) }))}`;
}

function pastSteps({ id = '', autoOff = [] }: Block, steps: Prefill['autoSteps'] = []): Html | false {
  const all = steps.map((one) => ({ id: one.id, label: [one.title, one.at].join(' · ') }));
  const on = all.map((one) => one.id).filter((step) => !autoOff.includes(step));
  return all.length > 0 && html`<p class="hint">Their page also shows what has happened:</p>${ticks(id, 'autoOff', all, on, '')}`;
}

const fieldOf = (block: Block, key: string, label: string): Html =>
  field({ label, value: String(block[key] ?? ''), input: call('_zvsZnB', block.id ?? '', key, value) });

const callsIn = (pf: Prefill | null | undefined): { id: string; label: string }[] =>
  (pf?.calls ?? []).map((one) => ({ id: one.id, label: [one.subject || 'Call', _cfDayOf(one.at)].join(' · ') }));

function rowsEditor(block: Block, pf: ZnView['pf']): Html {
  const { id = '', kind } = block;
  const lines = textArea({
    label: 'Rows',
    bare: true,
    rows: 5,
    value: znRowsText(kind, block.rows),
    hint: hints[kind],
    input: call('_zvsZnB', id, 'lines', value),
  });
  return html`${kind === 'qa' && html`<div id="zvsZnQaN_${id}">${qaNote(block)}</div>`}${lines}${kind === 'tasks' && pastSteps(block, pf?.autoSteps)}`;
}

function textEditor(block: Block, pf: ZnView['pf']): Html {
  const { id = '', kind } = block;
  if (kind === 'form') _rbFormLines(block);
  const calls = kind === 'notes' ? callsIn(pf) : [];
  const choices = [{ value: '', label: 'Pick a call' }, ...calls.map((one) => ({ value: one.id, label: one.label }))];
  return html`${calls.length > 0 && select({ label: 'Fill from', value: block.callIds?.[0], choices, change: call('_zvsZnNotes', id, value) })}
    ${textArea({ label: 'Text', bare: true, rows: 5, value: block.body, input: call('_zvsZnB', id, 'body', value), hint: kind === 'form' ? 'One question a line; “## ” begins a heading' : undefined })}`;
}

/** Of the kinds that consist of more than rows or a text. */
const editors: { readonly [kind: string]: (block: Block, pf: ZnView['pf']) => Html } = {
  emails({ id = '', threadKeys = [] }, pf) {
    const threads = (pf?.threads ?? []).map((thread) => ({ id: thread.key, label: threadLabel(thread) }));
    return ticks(id, 'threadKeys', threads, threadKeys, 'There is no mail with them yet.');
  },
  component({ id = '', componentIds = [] }, pf) {
    const data = (pf?.components ?? []).map((one) => ({ id: String(one.id), label: one.title }));
    return ticks(id, 'componentIds', data, componentIds, 'This account holds no such data yet.');
  },
  calllog({ id = '', calls = [] }, pf) {
    const on = calls.map((one) => one.id ?? '');
    return ticks(id, 'calls', callsIn(pf), on, 'There were no calls yet.');
  },
  about(block, pf) {
    const { id = '', blurb } = block;
    const partners = new Map((pf?.partnerRoster ?? []).map(({ orgId, org }) => [orgId, org]));
    const choices = [[ownSide, 'Us'], [theirs, 'Them'], ...partners].map(([party = '', label = '']) => ({ value: party, label }));
    return html`${select({ label: 'Who', value: String(block['party'] ?? ownSide), choices, change: call('_zvsZnAbout', id, value) })}
      ${fieldOf(block, 'name', 'Name')}${fieldOf(block, 'tagline', 'In a line')}
      ${textArea({ label: 'What they do', rows: 3, value: blurb, input: call('_zvsZnB', id, 'blurb', value) })}${fieldOf(block, 'site', 'Website')}${fieldOf(block, 'location', 'Where')}`;
  },
  video: (block) => fieldOf(block, 'url', 'Address'),
  embed: (block) => fieldOf(block, 'url', 'Address'),
  contacts: () => html`<p class="hint">It shows the people of this zone.</p>`,
};

const ownEditor = (block: Block, { pf }: ZnView): Html =>
  (hasRows(block.kind) ? rowsEditor : (editors[block.kind] ?? textEditor))(block, pf);

function editor(block: Block, view: ZnView): Html {
  const { id = '', title, tab, col, showFrom, showUntil, audIds = [] } = block;
  const readers = readersOf(view).map((one) => ({ id: one.id, label: one.name }));
  const left = audIds.filter((one) => !readers.some((reader) => reader.id === one));
  const nameOf = (one: string): string => view.pf?.contacts.find((person) => person.id === one)?.name ?? 'Somebody';
  readers.push(...left.map((one) => ({ id: one, label: `${nameOf(one)} · not in the zone` })));
  // Each tick draws it anew.
  const place = { open: Boolean(tab || showFrom || showUntil || col === 'side' || audIds.length) };
  return html`<div class="zvs-editor">
    ${field({ label: 'Heading', value: title, input: call('_zvsZnB', id, 'title', value) })}${ownEditor(block, view)}
    <details${attributes(place)}><summary>Where, when and for whom</summary>
      ${field({ label: 'Tab', value: tab, input: call('_zvsZnB', id, 'tab', value), more: { placeholder: 'Blocks of the same tab share it' } })}
      ${field({ label: 'Shown from', type: 'date', value: showFrom, change: call('_zvsZnB', id, 'showFrom', value) })}
      ${field({ label: 'Shown until', type: 'date', value: showUntil, change: call('_zvsZnB', id, 'showUntil', value) })}
      ${checkbox({ label: 'In the side column', checked: col === 'side', change: call('_zvsZnB', id, 'side', checked) })}
      <p class="hint">Only for these people; for everyone where nobody is ticked.</p>
      ${ticks(id, 'audIds', readers, audIds, 'Nobody is ticked for this zone yet.')}
    </details></div>`;
}

function blockRow(block: Block, at: number, view: ZnView): Html {
  const { id = '', kind, title, tab, col, audIds = [], showFrom, showUntil, hidden } = block;
  const label = _RB_META[kind]?.label ?? kind;
  const { open, blocks }: Options = view.o;
  const isOpen = open === id;
  const about = [
    title && title !== label && label,
    tab && `tab: ${tab}`,
    col === 'side' && 'side column',
    audIds.length > 0 && onlyFor(view, block),
    (showFrom || showUntil) && 'dated',
    hidden && 'hidden',
  ].filter(Boolean);
  const tool = (name: string, deed: 'up' | 'down' | 'del', tip: string, disabled = false): Html =>
    button({ label: name, small: true, disabled, press: call('_zvsZnBlk', id, deed), more: { title: tip, 'aria-label': tip } });
  const own = { id: rowId(id), class: ['zvs-blockrow', isOpen && 'on', hidden && 'faded'].filter(Boolean).join(' ') };
  return html`<div${attributes(own)}><div class="li can-press"><button type="button" class="two" onclick="${call('_zvsZnBlk', id, 'open')}"><span><b class="cut">${titleOf(block)}</b></span><span>${about.length > 0 && html`<span class="cut">${about.join(' · ')}</span>`}</span></button>
    ${tool('↑', 'up', 'Move up', at === 0)}${tool('↓', 'down', 'Move down', at === blocks.length - 1)}
    ${button({ label: hidden ? 'Show' : 'Hide', small: true, press: call('_zvsZnBlk', id, 'hide') })}
    ${button({ label: isOpen ? 'Done' : 'Edit', small: true, press: call('_zvsZnBlk', id, 'open') })}
    ${iconButton({ label: 'Take it off the page', icon: 'close', small: true, press: call('_zvsZnBlk', id, 'del') })}</div>
    ${isOpen && editor(block, view)}</div>`;
}

export function blocksHtml(view: ZnView): Html {
  const { o, adding } = view;
  const picker = stage().chips(
    kinds.map(([kind, { label, hint }]) => chip({ label, press: call('_zvsZnAdd', kind), more: { title: hint } })),
  );
  return html`${o.blocks.map((block, at) => blockRow(block, at, view))}
    ${stage().go(button({ label: adding ? 'Close' : 'Add a block', icon: adding ? 'close' : 'plus', small: true, kind: 'line', press: call('_zvsZnAdding') }))}${adding && picker}`;
}

export function logoField(which: 'logoMine' | 'logoTheirs', label: string, held: string): Html {
  const file = {
    type: 'file',
    class: 'unseen',
    accept: 'image/png,image/jpeg,image/svg+xml',
    onchange: call('_zvsZnLogo', which, element as never),
  };
  const shown = /^(?:https?:|data:image\/)/i.test(held) && html`<img class="zvs-logo" src="${held}" alt="" />`;
  return field({
    label,
    value: held.startsWith('data:') ? '' : held,
    input: call('_zvsZn', which, value),
    end: html`${shown}<label class="btn small">Upload<input${attributes(file)} /></label>`,
    more: { placeholder: held.startsWith('data:') ? 'Your picture' : 'https://…, or a file' },
  });
}
