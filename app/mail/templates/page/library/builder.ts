/** The template editor's other way to write a body: from blocks, in the colours of the organization's brand. */
import { ask } from '#core/page/ask.ts';
import { show } from '#core/page/form-lines.ts';
import { call, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, field, iconButton, movers, select, stayWithMoved } from '#core/page/kit.ts';
import { showConfirm } from '#core/page/questions.ts';
import { offerBack } from '#core/page/way-back.ts';
import { capital } from '#core/shared/capital.ts';
import { _ebHex, _ebSummary, blockNames, newBlock, noBrand, presetBlocks, presetNames } from '../../shared/blocks.ts';
import type { Block, BlockKind, Brand, Occasion, Preset } from '../../shared/blocks.ts';
import type { Followup } from '../../shared/template.ts';
import { byId } from '../forms.ts';
import { brandKitOf, brandKits } from '#insight/reports/shared/brand-kit.ts';
import { _ebRender, _ebSafeHtml } from './render.ts';

/** The template that is open in the editor. Its blocks stay while block mode is off. */
export const _eb: { on: boolean; blocks: Block[]; brand: Brand } = { on: false, blocks: [], brand: noBrand };
/** The block whose fields show. */
let opened: Block | undefined;
/** What of the rich editor stands in the blocks too. While nobody writes in it, it follows them. */
let built = '';
/** What stood in the rich editor when the blocks were left for it. */
let left = '';
let context: ReturnType<typeof _ebContext> | undefined;

export async function _ebContext(): Promise<{ ctx: Occasion; brand: Brand }> {
  const page = on._entityDetailState;
  const from = page && on._evEmailEditFrom?.id === page.id ? page : undefined;
  const kind = capital((from && on._evWordsOf(from.type)['kind']) ?? '');
  const ctx = { ...on._evOccasion(from?.record ?? {}), kind };
  const answer = await ask(brandKits, {});
  const kit = brandKitOf(answer.ok ? answer.kits : [], page?.record['brandKitId']);
  const colours = { primary: _ebHex(kit?.primaryColor, noBrand.primary), accent: _ebHex(kit?.accentColor, noBrand.accent) };
  return { ctx, brand: { ...colours, logo: kit?.logoBase64 ?? '', footer: kit?.footerText ?? '' } };
}

/** Asked once for each template, when it is first built from blocks. */
async function readContext(): Promise<{ ctx: Occasion; brand: Brand }> {
  const read = await (context ??= _ebContext());
  _eb.brand = read.brand;
  return read;
}

export function _ebNew(kind: BlockKind): Block {
  return newBlock(kind, _eb.brand);
}

export function _ebEnsureDom(): void {
  const editor = byId('fuBodyRteWrap');
  if (!editor || byId('ebWrap')) return;
  const mode = (id: string, label: string, isOn: boolean): Html =>
    button({ label, small: true, press: call('_ebToggle', isOn), more: { id } });
  const adders = Object.entries(blockNames).map(([kind, label]) =>
    button({ label, icon: 'plus', small: true, kind: 'quiet', press: call('_ebAdd', kind as BlockKind) }),
  );
  editor.insertAdjacentHTML(
    'beforebegin',
    html`<div class="block-bar">${mode('ebModeRte', 'Write', false)}${mode('ebModeBlocks', 'Build from blocks', true)}</div>`.text,
  );
  editor.insertAdjacentHTML(
    'afterend',
    html`<div id="ebWrap" hidden><div id="ebPresets" class="block-bar"></div><div id="ebList"></div><div class="block-bar">${adders}</div></div>`
      .text,
  );
  byId('ebList')?.addEventListener(
    'rte-change',
    () => opened && _ebSet(_eb.blocks.indexOf(opened), 'html', byId('ebText')?.innerHTML ?? ''),
  );
}

export function _ebLoad(template: Followup | null): void {
  _eb.blocks = Array.isArray(template?.blocks) ? structuredClone(template.blocks) : [];
  _eb.brand = noBrand;
  [opened, context] = [undefined, undefined];
  left = byId('fuBodyRte')?.innerHTML ?? '';
  built = _eb.blocks.length ? left : '';
  void _ebToggle(_eb.blocks.length > 0);
}

const isBlank = (editor: HTMLElement | null): boolean => !editor?.textContent.trim() && !editor?.querySelector('img');

/** The blocks know nothing of what was written beside them, and a save takes one of the two. */
const hasWrittenBeside = (): boolean => !_eb.on && _eb.blocks.length > 0 && byId('fuBodyRte')?.innerHTML !== left;
const mayReturn = (): Promise<boolean> =>
  showConfirm('Go back to the blocks?', ['They are without what you wrote here since.'], 'Back to the blocks');

export async function _ebToggle(isOn: boolean): Promise<void> {
  if (isOn && hasWrittenBeside() && !(await mayReturn())) return;
  _ebEnsureDom();
  _eb.on = isOn;
  show('fuBodyRteWrap', !isOn);
  show('ebWrap', isOn);
  byId('ebModeBlocks')?.setAttribute('aria-pressed', String(isOn));
  byId('ebModeRte')?.setAttribute('aria-pressed', String(!isOn));
  if (isOn) {
    void readContext();
    return _ebDraw();
  }
  const editor = byId('fuBodyRte');
  if (_eb.blocks.length && (isBlank(editor) || editor?.innerHTML === built)) {
    on._rteSetHtml('fuBodyRte', _ebRender(_eb.blocks));
    built = editor?.innerHTML ?? '';
  }
  left = editor?.innerHTML ?? '';
  on.refreshFollowupPreview();
}

export function _ebPresetsDraw(): void {
  const place = byId('ebPresets');
  if (!place) return;
  const isBegun = _eb.blocks.length > 0;
  const presets = Object.entries(presetNames).map(([key, label]) =>
    button({ label, small: true, kind: 'line', press: call('_ebStart', key as Preset) }),
  );
  const title = 'Keep what is written now as one text piece and build around it';
  const written = !isBegun && button({ label: 'Use what’s written', small: true, press: call('_ebFromBody'), more: { title } });
  place.innerHTML = html`<span class="muted sm">${isBegun ? 'Start over from' : 'Start from'}</span>${presets}${written}`.text;
}

export async function _ebStart(preset: Preset): Promise<void> {
  if (_eb.blocks.length && !(await showConfirm('Start over?', ['The preset takes the place of the blocks that are here.'], 'Start over')))
    return;
  const { ctx, brand } = await readContext();
  _eb.blocks = presetBlocks(preset, brand, ctx);
  _ebDraw();
}

export function _ebFromBody(): void {
  const editor = byId('fuBodyRte');
  opened = newBlock('text', _eb.brand, isBlank(editor) ? {} : { html: _ebSafeHtml(editor?.innerHTML) });
  _eb.blocks = [opened];
  built = editor?.innerHTML ?? '';
  _ebDraw();
}

function fieldsOf(block: Block, at: number): Html | Html[] {
  const held = (key: string): string => String(Reflect.get(block, key) ?? '');
  const line = (label: string, key: string, type = 'text'): Html =>
    field({ label, type, value: type === 'color' ? _ebHex(held(key), noBrand.primary) : held(key), input: call('_ebSet', at, key, value) });
  const choice = (label: string, key: string, labels: { [value: string]: string }): Html => {
    const choices = Object.entries(labels).map(([one, words]) => ({ value: one, label: words }));
    return select({ label, value: held(key), choices, change: call('_ebSet', at, key, value) });
  };
  switch (block.t) {
    case 'bar':
      return [line('Left', 'c1', 'color'), line('Right', 'c2', 'color')];
    case 'logo':
      return [line('Address', 'url'), line('Height', 'h', 'number')];
    case 'image':
      return [line('Address', 'url'), line('Alt text', 'alt')];
    case 'heading':
      return [
        line('Text', 'text'),
        choice('Size', 'size', { s: 'Small', m: 'Medium', l: 'Large' }),
        choice('Align', 'align', { left: 'Left', center: 'Center' }),
      ];
    case 'text':
      return on._rteEditorHtml({ id: 'ebText', label: 'Text', source: 'apart', allVariables: true });
    case 'details': {
      // One more than it has, to be typed into.
      const rows = [...(block.rows ?? []), { l: '', v: '' }].map(
        (
          { l, v },
          row,
        ) => html`<div class="field"><input class="row-label" value="${l}" placeholder="Label" aria-label="Label" oninput="${call('_ebSetRow', at, row, 'l', value)}" />
          <input value="${v}" aria-label="${l || 'Value'}" oninput="${call('_ebSetRow', at, row, 'v', value)}" /></div>`,
      );
      return [line('Eyebrow', 'eyebrow'), line('Title', 'title'), ...rows, line('Note', 'note'), line('Color', 'color', 'color')];
    }
    case 'button':
      return [
        line('Text', 'text'),
        line('Address', 'url'),
        line('Color', 'color', 'color'),
        choice('Look', 'style', { fill: 'Filled', line: 'Outlined' }),
        html`<p class="hint">A button without an address is left out of the email.</p>`,
      ];
    case 'spacer':
      return line('Height', 'h', 'number');
    case 'footer':
      return line('Text', 'text');
    default:
      return html`<p class="hint">This piece has nothing to set.</p>`;
  }
}

function blockRow(block: Block, at: number): Html {
  const isOpen = block === opened;
  const what = blockNames[block.t] ?? 'Piece';
  const moves = [
    movers({ list: 'ebList', what, at, count: _eb.blocks.length, press: (by) => call('_ebMove', at, by) }),
    iconButton({ label: 'Remove', icon: 'close', small: true, press: call('_ebRemove', at), more: { 'aria-label': `Remove: ${what}` } }),
  ];
  return html`<div class="block-row">
    <div class="row"><button type="button" class="row grow" aria-expanded="${String(isOpen)}" onclick="${call('_ebOpen', at)}">
      <b>${what}</b><span class="muted cut" data-summary="${at}">${_ebSummary(block)}</span></button>${moves}</div>
    ${isOpen && html`<div class="block-fields">${fieldsOf(block, at)}</div>`}
  </div>`;
}

/** Draws the blocks; `focused` finds what has the focus afterwards. */
export function _ebDraw(focused = ''): void {
  const list = byId('ebList');
  if (!list) return;
  _ebPresetsDraw();
  list.innerHTML = html`${_eb.blocks.map(blockRow)}`.text;
  const text = byId('ebText');
  if (text && opened?.t === 'text') text.innerHTML = _ebSafeHtml(opened.html);
  if (focused) list.querySelector<HTMLElement>(focused)?.focus();
  on.refreshFollowupPreview();
}

const headOf = (at: number): string => `.block-row:nth-child(${at + 1}) [aria-expanded]`;

export function _ebOpen(at: number): void {
  opened = opened === _eb.blocks[at] ? undefined : _eb.blocks[at];
  _ebDraw(headOf(at));
}

export function _ebAdd(kind: BlockKind): void {
  opened = _ebNew(kind);
  _eb.blocks.push(opened);
  _ebDraw('.block-fields :is(input, [contenteditable])');
}

export function _ebRemove(at: number): void {
  const { blocks } = _eb;
  const [entry] = blocks.splice(at, 1);
  _ebDraw(headOf(Math.min(at, blocks.length - 1)));
  // A template that was opened since has blocks of its own.
  const list = (): Block[] | undefined => (_eb.blocks === blocks && byId('ebList')?.checkVisibility() ? blocks : undefined);
  if (entry) offerBack(`${blockNames[entry.t] ?? 'Piece'} removed`, { list, at, entry, redrawn: _ebDraw });
}

export function _ebMove(at: number, step: -1 | 1): void {
  _eb.blocks.splice(at + step, 0, ..._eb.blocks.splice(at, 1));
  _ebDraw();
  stayWithMoved('ebList', at + step, step);
}

export function _ebSet(at: number, key: string, typed: string): void {
  const block = _eb.blocks[at];
  if (!block) return;
  Reflect.set(block, key, key === 'html' ? _ebSafeHtml(typed) : typed);
  document.querySelector(`#ebList [data-summary="${at}"]`)?.replaceChildren(_ebSummary(block));
  on.refreshFollowupPreview();
}

export function _ebSetRow(at: number, row: number, key: 'l' | 'v', typed: string): void {
  const block = _eb.blocks[at];
  if (block?.t !== 'details') return;
  ((block.rows ??= [])[row] ??= { l: '', v: '' })[key] = typed;
  on.refreshFollowupPreview();
}
