// The page builder: the blocks and questions of an event's registration page on the left, the page itself on the right.
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { changedSince } from '#core/page/changed-fields.ts';
import { call, checked, element, on, value } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, checkbox, field, iconButton, movers, openDialog, openMenu, sectionHead, select, stayWithMoved } from '#core/page/kit.ts';
import { rememberFocus } from '#core/page/focus-again.ts';
import { closeOrAsk, keepsTyped } from '#core/page/questions.ts';
import { offerBack } from '#core/page/way-back.ts';
import { counted } from '#core/shared/counted.ts';
import { tableName } from '#core/shared/records.ts';
import { saveRecord } from '#book/records/shared/record-routes.ts';
import type { EventRecord } from '../../shared/event.ts';
import {
  blockId,
  blockKinds,
  defaultBlocks,
  fieldTypes,
  fixedBlocks,
  longest,
  mostPictures,
  normalizeBlocks,
  questionKey,
  type BlockKind,
  type FormField,
  type PageBlock,
} from '../../shared/page-design.ts';
import { draftOf, settleDraft } from '../card/draft.ts';
import { asked } from '../card/page-card.ts';
import { _epHostsLoad } from '../look/hosts.ts';
import { _epPreviewDoc, evFromCard, headerNow, paint } from '../look/view.ts';
import { editorOf } from './editors.ts';
import { encodeImg, pick } from './images.ts';
import { D, type DraftField } from './state.ts';

const kindWords: { readonly [Kind in BlockKind]: string } = {
  when: 'Day and time',
  countdown: 'Countdown',
  text: 'Text',
  agenda: 'Agenda',
  speakers: 'Speakers',
  partners: 'Partners',
  hosts: 'Hosts',
  faq: 'Questions and answers',
  gallery: 'Pictures',
  video: 'Video',
  map: 'Place and map',
  button: 'Button',
  closing: 'After registering',
};
const typeWords: { readonly [Type in FormField['type']]: string } = {
  text: 'Line of text',
  textarea: 'Longer text',
  select: 'Choice',
  checkbox: 'Tick box',
  email: 'Email',
  tel: 'Phone',
  number: 'Number',
  date: 'Date',
};

const byId = <Type extends HTMLElement>(id: string): Type | null => document.getElementById(id) as Type | null;

/** What a block holds, in a few words. */
function summaryOf(block: PageBlock): string {
  const { kind, title } = block;
  const name = kindWords[kind];
  if (title && title !== name) return name;
  if (kind === 'when' || kind === 'map') return 'From the event’s card';
  if (kind === 'countdown') return 'Until the event begins';
  if (kind === 'partners') return 'Their logos';
  if (kind === 'text') return block.useDescription ? 'The event’s description' : block.text || 'Empty';
  if (kind === 'agenda') return counted(block.rows?.length ?? 0, 'line');
  if (kind === 'speakers') return counted(block.people?.length ?? 0, 'speaker');
  if (kind === 'gallery') return counted(block.images?.length ?? 0, 'picture');
  if (kind === 'faq') return counted(block.items?.length ?? 0, 'question');
  return kind === 'video' || kind === 'button' ? block.url || 'No link yet' : '';
}

function blockWords(block: PageBlock): Html {
  const name = block.title || kindWords[block.kind];
  return html`<span><span class="cut">${name}</span></span><span><span class="cut">${summaryOf(block)}</span></span>`;
}

function blockRow(block: PageBlock, at: number): Html {
  const { id, kind, on: isOn } = block;
  const isOpen = Boolean(D.open[id]);
  const own = {
    type: 'checkbox',
    role: 'switch',
    class: 'switch',
    checked: isOn,
    'aria-label': `Show ${kindWords[kind]}`,
    onchange: call('_epdSwitch', at, 'on', checked),
  };
  const press = { type: 'button', class: 'two', 'aria-expanded': String(isOpen), onclick: call('_epdOpenBlock', id) };
  return html`<div${attributes({ class: isOn ? 'epd-block' : 'epd-block off', 'data-at': at })}>
    <div class="li can-press" draggable="true">
      <button${attributes(press)}>${blockWords(block)}</button>
      ${movers({ list: 'epdBlocks', what: kindWords[kind], at, count: D.blocks.length, press: (by) => call('_epdMove', at, at + by) })}
      ${!isLastFixed(block) && iconButton({ label: 'Remove', icon: 'trash', small: true, press: call('_epdRemove', at), more: { 'aria-label': `Remove: ${kindWords[kind]}` } })}
      <input${attributes(own)} />
    </div>
    ${isOpen && html`<div class="epd-editor">${editorOf(block, at)}</div>`}
  </div>`;
}

/** These would come back by themselves: they are switched off, not removed. */
function isLastFixed({ kind }: PageBlock): boolean {
  return fixedBlocks.includes(kind) && D.blocks.filter((one) => one.kind === kind).length === 1;
}

function fieldRow({ label, type, required, options = [] }: DraftField, at: number): Html {
  const choices = Array.isArray(options) ? options.join(', ') : options;
  return html`<div class="epd-entry"><div class="form">
      ${field({ label: 'Question', over: true, value: label, input: call('_epdField', at, 'label', value), more: { id: `epdQ_${at}`, maxlength: longest.question } })}
      ${select({
        label: 'Answer',
        over: true,
        value: type,
        choices: fieldTypes.map((one) => ({ value: one, label: typeWords[one] })),
        change: call('_epdField', at, 'type', value),
      })}
      ${type === 'select' && field({ label: 'Choices', over: true, full: true, value: choices, input: call('_epdField', at, 'options', value), more: { placeholder: 'Red, white, none' } })}
      ${checkbox({ label: 'Must be answered', checked: required, change: call('_epdFieldRequired', at, checked) })}
    </div>
    ${iconButton({ label: 'Remove', icon: 'close', small: true, press: call('_epdFieldRemove', at) })}</div>`;
}

function draw(): void {
  const place = byId('epdList');
  if (!place) return;
  const focusAgain = rememberFocus();
  place.innerHTML =
    html`${sectionHead({ title: 'Page', actions: button({ label: 'Add', icon: 'plus', small: true, press: call('_epdAddMenu', element) }) })}
    ${D.blocks.map(blockRow)}
    ${sectionHead({ title: 'Questions for guests', actions: button({ label: 'Add', icon: 'plus', small: true, press: call('_epdFieldAdd') }) })}
    <p class="muted epd-fixed">Name, email and company are always asked.</p>${D.form.fields.map(fieldRow)}`.text;
  focusAgain(place);
  paintPreview();
}

/** Choices stand between commas or on lines of their own. Where a blank follows the commas, that of `$1,200` is none of them. */
function listOf(options: DraftField['options'] = []): string[] {
  const between = /,\s/.test(String(options)) ? /,(?!\d{3}(?!\d))|\n/ : /[,\n]/;
  return (Array.isArray(options) ? options : options.split(between)).map((one) => one.trim()).filter(Boolean);
}

/** The questions as they are stored; one without words is none. */
function cleanFields(fields: readonly DraftField[] = D.form.fields): FormField[] {
  const clean: FormField[] = [];
  for (const { key, label, type, required, options } of fields) {
    if (!label.trim()) continue;
    const field = { key: key || questionKey(label, clean), label: label.trim(), type: type || 'text', required: Boolean(required) };
    clean.push(type === 'select' ? { ...field, options: listOf(options) } : field);
  }
  return clean;
}

function paintPreview(): void {
  const ev = evFromCard(D.rec);
  paint(byId('epdPrev'), _epPreviewDoc({ ev, blocks: D.blocks, fields: cleanFields(), img: headerNow(), accent: ev.brand.accent }));
}

let waiting: ReturnType<typeof setTimeout> | undefined;

/** Notes a change; what is typed shows in the preview a moment later. */
function changed(): void {
  D.dirty = true;
  clearTimeout(waiting);
  waiting = setTimeout(paintPreview, 200);
}

type Holder = { [key: string]: unknown };

/** Stores what was typed in the block at a position; the key may lead into one of its lists. */
export function _epdSet(at: number, key: string, typed: unknown): void {
  const block = D.blocks[at];
  const path = key.split('.');
  const last = path.pop() ?? '';
  const isFirstLink = key === 'url' && Boolean(block && !block.on && 'url' in block && !block.url && typed);
  let holder = block as unknown as Holder | undefined;
  for (const part of path) holder = holder?.[part] as Holder | undefined;
  if (!block || !holder) return;
  holder[last] = typed;
  const line = document.querySelector(`.epd-block[data-at="${at}"] .two`);
  if (line) line.innerHTML = blockWords(block).text;
  changed();
  if (isFirstLink) _epdSwitch(at, 'on', true);
}

export function _epdSwitch(at: number, key: string, isOn: boolean): void {
  _epdSet(at, key, isOn);
  draw();
}

export function _epdOpenBlock(id: string): void {
  if (D.open[id]) delete D.open[id];
  else D.open[id] = true;
  draw();
}

export function _epdAdd(kind: BlockKind): void {
  const usual = defaultBlocks().find((block) => block.kind === kind) ?? { kind };
  const own = kind === 'text' ? { useDescription: false, title: '' } : {};
  const block = { ...structuredClone(usual), id: blockId(), on: true, ...own } as PageBlock;
  const closing = D.blocks.findIndex((one) => one.kind === 'closing');
  D.blocks.splice(closing === -1 ? D.blocks.length : closing, 0, block);
  D.open[block.id] = true;
  D.dirty = true;
  draw();
  const added = document.querySelector(`.epd-block[data-at="${D.blocks.indexOf(block)}"]`);
  writeNext(added, added?.querySelector('.epd-editor'));
}

/** Shows what was added, with the cursor where it is written. */
function writeNext(added: Element | null | undefined, fields: Element | null | undefined): void {
  added?.scrollIntoView({ block: 'nearest' });
  fields?.querySelector<HTMLElement>('input, textarea, select, button')?.focus({ preventScroll: true });
}

export function _epdAddMenu(pressed: HTMLElement): void {
  const offered = blockKinds.filter((kind) => !fixedBlocks.includes(kind));
  openMenu(
    pressed,
    offered.map((kind) => ({ label: kindWords[kind], run: () => _epdAdd(kind) })),
    'Add to the page',
  );
}

export function _epdMove(from: number, to: number): void {
  const [block] = D.blocks.splice(from, 1);
  if (!block) return;
  D.blocks.splice(to, 0, block);
  D.dirty = true;
  draw();
  stayWithMoved('epdBlocks', to, to < from ? -1 : 1);
}

/** Takes an entry out of a list of the design. What was written can be brought back, as long as the design is open. */
function takeOut<Entry>(listed: () => Entry[] | undefined, at: number, what: string, isWritten: boolean): void {
  const { blocks } = D;
  const list = (): Entry[] | undefined => (D.blocks === blocks && byId('epdList') ? listed() : undefined);
  const redrawn = (): void => {
    D.dirty = true;
    draw();
  };
  const [entry] = list()?.splice(at, 1) ?? [];
  redrawn();
  if (entry && isWritten) offerBack(`${what} removed`, { list, at, entry, redrawn });
}

export function _epdRemove(at: number): void {
  const block = D.blocks[at];
  if (block) takeOut(() => D.blocks, at, kindWords[block.kind], true);
}

const fresh: { readonly [list: string]: object } = {
  rows: { time: '', item: '', who: '' },
  people: { name: '', title: '', company: '', linkedin: '', photo: '', blurb: '' },
  items: { q: '', a: '' },
};

const entryWords: { readonly [list: string]: string } = {
  rows: 'Line',
  people: 'Speaker',
  items: 'Question',
  images: 'Picture',
};

/** The list of a block, made when it has none yet. */
function entriesOf(at: number, key: string): unknown[] {
  const block = D.blocks[at] as unknown as Holder;
  return (block[key] ??= []) as unknown[];
}

/** A block that had no entry shows on the page with its first. */
function addEntry(at: number, key: string, entry: unknown): void {
  const [block, list] = [D.blocks[at], entriesOf(at, key)];
  if (block && !list.length) block.on = true;
  list.push(entry);
}

export function _epdEntryAdd(at: number, key: string): void {
  addEntry(at, key, { ...fresh[key] });
  D.dirty = true;
  draw();
  const added = [...document.querySelectorAll(`.epd-block[data-at="${at}"] .epd-entry`)].at(-1);
  writeNext(added, added);
}

export function _epdEntryRemove(at: number, key: string, index: number): void {
  const block = D.blocks[at];
  if (!block) return;
  const isWritten = Object.values(entriesOf(at, key)[index] as object).some((part) => String(part).trim());
  const listed = (): unknown[] | undefined => (D.blocks.includes(block) ? entriesOf(D.blocks.indexOf(block), key) : undefined);
  takeOut(listed, index, entryWords[key] ?? 'Entry', isWritten);
}

export function _epdPictures(at: number): Promise<void> {
  const block = D.blocks[at];
  return pick('image/*', true, async (files) => {
    let left = 0;
    for (const file of files) {
      await encodeImg(file, 1000, (dataUrl) => {
        const now = block ? D.blocks.indexOf(block) : -1;
        if (now === -1) return;
        if (entriesOf(now, 'images').length < mostPictures) addEntry(now, 'images', dataUrl);
        else left += 1;
      });
    }
    const msg = `A gallery holds ${mostPictures}.`;
    if (left) on.showToast({ kind: 'warning', title: `${counted(left, 'picture')} left out`, msg });
    D.dirty = true;
    draw();
  });
}

export function _epdPhoto(at: number, index: number): Promise<void> {
  const person = entriesOf(at, 'people')[index] as Holder | undefined;
  return pick('image/*', false, ([file]) =>
    encodeImg(
      file!,
      240,
      (photo) => {
        if (person) person['photo'] = photo;
        D.dirty = true;
        draw();
      },
      90_000,
    ),
  );
}

export function _epdPhotoClear(at: number, index: number): void {
  _epdSet(at, `people.${index}.photo`, '');
  draw();
}

export function _epdFieldAdd(): void {
  D.form.fields.push({ label: '', type: 'text', required: false });
  D.dirty = true;
  draw();
  byId(`epdQ_${D.form.fields.length - 1}`)?.focus();
}

export function _epdFieldRemove(at: number): void {
  takeOut(() => D.form.fields, at, 'Question', Boolean(D.form.fields[at]?.label.trim()));
}

export function _epdField(at: number, key: 'label' | 'type' | 'options', typed: string): void {
  Object.assign(D.form.fields[at] ?? {}, { [key]: typed });
  changed();
  if (key === 'type') draw();
}

export function _epdFieldRequired(at: number, required: boolean): void {
  Object.assign(D.form.fields[at] ?? {}, { required });
  changed();
}

export async function _epdKeep(pressed: HTMLButtonElement): Promise<void> {
  const { id, type } = D;
  const [design, typedList] = [{ pageBlocks: structuredClone(D.blocks), pageForm: { fields: cleanFields() } }, new Map(draftOf(id))];
  // What is typed while the design travels is not saved with it.
  D.dirty = false;
  const rest = atWork(pressed, 'Saving…');
  // What stands as it was stays out: the card, another window or a colleague may have saved a newer one.
  const record = { id, ...changedSince(D.stored, design) };
  const answer = await ask(saveRecord, { type: tableName(type), record, existing: true });
  rest();
  if (!answer.ok || !('record' in answer)) {
    D.dirty = true;
    const msg = ('error' in answer && answer.error) || 'could not save';
    return void on.showToast({ kind: 'error', title: 'Page design', msg });
  }
  const stored = answer.record as EventRecord;
  if (on._entityDetailState?.id === id) Object.assign(on._entityDetailState, { record: stored });
  if (D.id === id) Object.assign(D, { rec: stored, stored: design });
  const message = byId('epdMsg');
  if (message) message.textContent = 'Saved — press Update & republish on the card to put it on the page.';
  settleDraft(id, new Map([...typedList].filter(([key]) => key === 'epFields')));
  const list = byId<HTMLInputElement>('epFields');
  if (list) list.value = (stored.pageForm?.fields ?? []).map(({ label }) => label).join(', ');
  on._epPreviewRefresh();
  on.showToast({ kind: 'success', title: 'Page design saved', msg: 'Update & republish puts it live.' });
}

export function _epdClose(inside: Element): void {
  const dialog = inside.closest('dialog');
  if (dialog) void closeOrAsk(dialog, D.dirty);
}

/** A block is dragged by its line, and dropped on another's place. */
function letDrag(list: HTMLElement): void {
  let from = -1;
  const atOf = ({ target }: Event): number => Number((target as Element).closest<HTMLElement>('.epd-block')?.dataset['at'] ?? -1);
  list.addEventListener('dragstart', (event) => (from = atOf(event)));
  list.addEventListener('dragover', (event) => from !== -1 && atOf(event) !== -1 && event.preventDefault());
  list.addEventListener('drop', (event) => {
    if (from === -1) return;
    event.preventDefault();
    const to = atOf(event);
    if (to !== -1 && from !== to) _epdMove(from, to);
    from = -1;
  });
}

/** Opens the builder on the event whose page shows. */
export function openBuilder(type: string, rec: EventRecord): void {
  const list = draftOf(rec.id).get('epFields');
  const fields = list === undefined ? (rec.pageForm?.fields ?? []) : asked(list, rec);
  const blocks = normalizeBlocks(structuredClone(rec.pageBlocks?.length ? rec.pageBlocks : defaultBlocks()));
  Object.assign(D, {
    id: rec.id,
    type,
    rec,
    blocks,
    form: { fields: structuredClone(fields) },
    stored: { pageBlocks: structuredClone(blocks), pageForm: { fields: cleanFields(rec.pageForm?.fields ?? []) } },
    open: {},
    dirty: false,
  });
  const dialog = openDialog({
    id: 'epd',
    title: 'Design the page',
    width: 1240,
    body: html`<div class="epd"><div id="epdList"></div><iframe id="epdPrev" title="Preview" sandbox="allow-same-origin"></iframe></div>`,
    actions: html`${button({ label: 'Save', kind: 'primary', press: call('_epdKeep', element), more: { id: 'epdSave' } })}
      ${button({ label: 'Close', press: call('_epdClose', element) })}<span id="epdMsg" class="muted" role="status"></span>`,
  });
  dialog.addEventListener('submit', (sent) => sent.preventDefault());
  keepsTyped(dialog, () => D.dirty);
  letDrag(byId('epdList')!);
  draw();
  // Else the preview has the focus, and with it every key.
  byId('epdList')?.querySelector('button')?.focus();
  void _epHostsLoad(rec.id, false, () => byId('epdPrev') && paintPreview());
}
