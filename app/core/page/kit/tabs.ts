import { attributes, type Call, html, type Html } from '../html.ts';
import { icon as draw, type IconKey } from '../icons/icon.ts';
import { badge, steady } from './marks.ts';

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
    const own = {
      type: 'button',
      role: 'tab',
      class: classes[look][chosen ? 1 : 0],
      'aria-selected': String(chosen),
      tabindex: chosen ? 0 : -1,
      onclick: press(key),
    };
    return html`<button${attributes(own)}>${icon && draw(icon)}${steady(name)}${badge(news)}</button>`;
  };
  return html`<div class="tabs ${look}" role="tablist" aria-label="${label}">${given.map(one)}</div>`;
}

function moveAlong(press: KeyboardEvent): void {
  const tab = (press.target as Element).closest<HTMLElement>('[role=tab]');
  const all = [...(tab?.closest('[role=tablist]')?.querySelectorAll<HTMLElement>('[role=tab]') ?? [])];
  const steps: Record<string, number> = { ArrowRight: 1, ArrowLeft: -1, Home: -all.length, End: all.length };
  const step = steps[press.key];
  if (!tab || step === undefined) return;
  press.preventDefault();
  const at = all.indexOf(tab) + step;
  const next = Math.abs(step) === 1 ? (at + all.length) % all.length : Math.max(0, Math.min(at, all.length - 1));
  all[next]?.focus();
}
document.addEventListener('keydown', moveAlong);
