import { call, checked, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, checkbox, field, iconButton, movers, select, textArea, type Choice } from '#core/page/kit.ts';
import { mostOf, type Block, type Field, type Item, type Option, type PlainField } from '../../shared/website.ts';
import { S, valueAt } from './state.ts';

const choiceOf = (option: Option): Choice =>
  typeof option === 'string' ? { value: option, label: option } : { value: option[0], label: option[1] };
const textAt = (path: string): string => String(valueAt(path) ?? '');

/** Where the preview has a photo that was uploaded; others have an address of their own. */
const photoAddress = (src: string): string => (src.startsWith('img/') ? `/api/website/preview/${S.site?.id ?? ''}/assets/${src}` : src);

export function photoField(label: string, path: string): Html {
  const src = textAt(path);
  return html`<div class="ws-photo">
    <span class="over">${label}</span>
    ${src && html`<img src="${photoAddress(src)}" alt="" />`}
    <div class="row">
      ${button({ label: src ? 'Change photo' : 'Choose a photo', small: true, press: call('_wsPhoto', path) })}
      ${src && button({ label: 'Remove', kind: 'quiet', small: true, press: call('_wsDrop', path) })}
    </div>
  </div>`;
}

/** A link leads to one of the site's pages or to an address. */
function linkField(label: string, path: string): Html {
  const target = textAt(path);
  const pages = (S.site?.pages ?? []).map(({ id, title }) => ({ value: `page:${id}`, label: title }));
  const isGone = target.startsWith('page:') && !pages.some((page) => page.value === target);
  const choices = [{ value: '', label: 'An address' }, ...pages, ...(isGone ? [{ value: target, label: 'A page that was deleted' }] : [])];
  const isPage = choices.some((choice) => choice.value && choice.value === target);
  return html`${select({ label, value: isPage ? target : '', choices, over: true, full: true, change: call('_wsLink', path, value) })}
    ${!isPage && addressField('Its address', path)}`;
}

function plainField(of: PlainField, path: string): Html {
  const { label } = of;
  const written = { label, value: textAt(path), over: true, full: true, input: call('_wsSet', path, value) };
  if (of.type === 'longtext') return textArea({ ...written, rows: 4, more: { maxlength: of.max ?? 12_000 } });
  if (of.type === 'number') return field({ ...written, type: 'number', more: { min: of.min ?? 0, max: of.max } });
  if (of.type === 'select')
    return select({
      label,
      value: textAt(path),
      over: true,
      full: true,
      choices: of.options.map(choiceOf),
      change: call('_wsSet', path, value),
    });
  if (of.type === 'toggle') return checkbox({ label, checked: valueAt(path) === true, change: call('_wsSet', path, checked) });
  if (of.type === 'image') return photoField(label, path);
  if (of.type === 'link') return linkField(label, path);
  return field({ ...written, more: { maxlength: (of.type === 'text' && of.max) || 300 } });
}

function itemFields(block: Block, of: Field & { type: 'items' }, at: number, count: number): Html {
  const move = (to: number): ReturnType<typeof call> => call('_wsMoveItem', block.id, of.key, at, to);
  return html`<fieldset class="ws-item">
    <legend>${of.label} · ${at + 1} of ${count}</legend>
    <div class="row ws-move">
      ${movers({ list: `${block.id}-${of.key}`, what: `${of.label} ${at + 1}`, at, count, press: (by) => move(at + by) })}
      ${iconButton({ label: 'Remove', icon: 'trash', small: true, press: move(-1) })}
    </div>
    ${of.item.map((one) => plainField(one, `${block.id}|${of.key}|${at}|${one.key}`))}
  </fieldset>`;
}

function listField(block: Block, of: Field & { type: 'items' }): Html {
  const items = Array.isArray(block[of.key]) ? (block[of.key] as Item[]) : [];
  const holdsPhotos = of.item.some(({ type }) => type === 'image');
  const disabled = items.length >= mostOf(of);
  return html`<div class="ws-items">
    ${items.map((_, at) => itemFields(block, of, at, items.length))}
    <div class="row">
      ${holdsPhotos && button({ label: 'Add photos', icon: 'image', small: true, disabled, press: call('_wsPhotos', block.id, of.key) })}
      ${button({ label: `Add to ${of.label.toLowerCase()}`, icon: 'plus', small: true, disabled, press: call('_wsAddItem', block.id, of.key) })}
    </div>
  </div>`;
}

/** One control for each field that the block's kind has. */
export function blockFields(block: Block, fields: readonly Field[]): Html {
  return html`${fields.map((of) => (of.type === 'items' ? listField(block, of) : plainField(of, `${block.id}|${of.key}`)))}`;
}

/** A plain value of the site, of a page or of a post. */
export function textField(label: string, path: string, more: Record<string, unknown> = {}, type = 'text'): Html {
  return field({ label, value: textAt(path), type, over: true, full: true, input: call('_wsSet', path, value), more });
}
/** An address on the web; what leads there may be left out. */
export function addressField(label: string, path: string): Html {
  return field({
    label,
    value: textAt(path),
    over: true,
    full: true,
    input: call('_wsAddress', path, value),
    change: call('_wsAddressTyped', path, value),
    more: { placeholder: 'https://' },
  });
}
export function longField(label: string, path: string, rows: number, maxlength: number): Html {
  return textArea({ label, value: textAt(path), rows, over: true, full: true, input: call('_wsSet', path, value), more: { maxlength } });
}
