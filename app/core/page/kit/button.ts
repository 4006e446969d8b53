import { attributes, type Call, html, type Html } from '../html.ts';
import { _GRID_GLYPH_ICON } from '../icons/button-glyphs.ts';
import { icon as draw, type IconKey } from '../icons/icon.ts';

export interface ButtonOptions {
  label: string;
  press?: Call;
  icon?: IconKey;
  /** `primary` is the filled one: one a screen, the thing to do next. */
  kind?: 'primary' | 'line' | 'quiet' | 'danger';
  small?: boolean;
  /** A mode that is on; pressing again leaves it. */
  on?: boolean;
  disabled?: boolean;
  /** Other attributes of the element, such as `id`, `title` or `data-…`. */
  more?: Record<string, unknown>;
}

function written(options: ButtonOptions, classes: string, content: Html, more: Record<string, unknown> = {}): Html {
  const { kind, small, on, disabled, press } = options;
  const names = ['btn', classes, kind, small && 'small', on && 'on'].filter(Boolean).join(' ');
  const all = {
    type: 'button',
    class: names,
    disabled,
    onclick: press,
    'aria-pressed': on === undefined ? undefined : String(on),
    ...more,
    ...options.more,
  };
  return html`<button${attributes(all)}>${content}</button>`;
}

/** What a button says. The mark that it begins with, as in `+ Add`, shows as an icon of the set; the button's name keeps it. */
export function caption({ label, icon, small }: Pick<ButtonOptions, 'label' | 'icon' | 'small'>): Html {
  const marked = !icon && label[1] === ' ' ? _GRID_GLYPH_ICON[label.charAt(0)] : undefined;
  const shown = icon ?? marked;
  const words = marked ? html`<span class="unseen">${label.slice(0, 2)}</span>${label.slice(2)}` : label;
  return html`${shown && draw(shown, small ? 's' : '')}${words}`;
}

export function button(options: ButtonOptions): Html {
  return written(options, '', caption(options));
}

/** A button that shows its icon alone; the label is its name and quick tip. */
export function iconButton(options: ButtonOptions & { icon: IconKey }): Html {
  const { label, icon, small } = options;
  return written(options, 'icon', draw(icon, small ? 's' : ''), { title: label, 'aria-label': label });
}
