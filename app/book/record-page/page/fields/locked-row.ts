import { copyText } from '#core/page/copy-text.ts';
import { call, element, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { icon } from '#core/page/icons/icon.ts';

const longest = 400;
const shortened = 120;
/** What a copied value may hold. */
const mostCopied = 200_000;

function summary(value: string): Html {
  const [, type] = /^data:([^;,]*)/i.exec(value) ?? [];
  if (type === undefined) return html`${value.slice(0, shortened)}…`;
  const size = Math.max(1, Math.round(value.length / 1024));
  const picture = /^image\//i.test(type) && html`<img src="${value}" alt="" />`;
  return html`${picture}${type || 'data'} · ${size}KB embedded`;
}

/** A field that the app sets itself, as it stands in a form. `span` is the style of its place there. */
export function _zvLockedRow(label: string, val: unknown, span = ''): Html {
  const value = String(val ?? '');
  const isShort = value.length <= longest && !/^data:/i.test(value);
  const copy = {
    type: 'button',
    class: 'btn small',
    title: 'Copy the full value',
    'data-full': value.slice(0, mostCopied),
    onclick: call('_zvLockedCopy', element),
  };
  return html`<div${attributes({ class: 'cell locked', style: span })}>
    <div class="over">${label}<span title="System field, set automatically and not editable">${icon('lock', 'xs')}</span></div>
    <div class="val">${isShort ? value : html`${summary(value)}<button${attributes(copy)}>Copy</button>`}</div>
  </div>`;
}

/** Puts the whole value of a locked field on the clipboard. */
export async function _zvLockedCopy(button: HTMLElement): Promise<void> {
  if (!(await copyText(button.dataset['full'] ?? '')))
    return void on.showToast({ kind: 'error', title: 'Could not copy', msg: 'The clipboard is not open to the app.' });
  button.textContent = 'Copied';
  setTimeout(() => (button.textContent = 'Copy'), 1500);
}
