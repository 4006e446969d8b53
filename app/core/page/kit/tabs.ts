import { attributes, type Call, html, type Html } from '../html.ts';
import { icon as draw, type IconKey } from '../icons/icon.ts';
import { badge } from './marks.ts';

export interface Tab {
  key: string;
  label: string;
  icon?: IconKey;
  news?: number;
}
export interface TabsOptions {
  label: string;
  tabs: Tab[];
  on: string;
  press(key: string): Call;
  /** Views are words on a line, the pages of a record are keys, tabs inside a card are capitals. */
  look?: 'views' | 'keys' | 'caps';
}

const classes = { views: ['view', 'view on'], keys: ['ed-page-tab', 'ed-page-tab ed-tab-on'], caps: ['cap', 'cap on'] } as const;

/** Arrow keys move along the tabs; Enter or a click opens one. */
export function tabs({ label, tabs: given, on, press, look = 'views' }: TabsOptions): Html {
  const one = ({ key, label: name, icon, news = 0 }: Tab): Html => {
    const chosen = key === on;
    const own = { type: 'button', role: 'tab', class: classes[look][chosen ? 1 : 0], 'aria-selected': String(chosen), tabindex: chosen ? 0 : -1, onclick: press(key) };
    return html`<button${attributes(own)}>${icon && draw(icon)}${name}${badge(news)}</button>`;
  };
  return html`<div class="tabs ${look}" role="tablist" aria-label="${label}">${given.map(one)}</div>`;
}
