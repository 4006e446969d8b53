import { type Call, html, type Html } from '../html.ts';
import { iconButton } from './button.ts';

type Step = -1 | 1;

export interface MoversOptions {
  /** Tells the list from others on the page. */
  list: string;
  /** What is moved, as in "Move up: Agenda". */
  what: string;
  at: number;
  count: number;
  press(by: Step): Call;
}

const idOf = (list: string, at: number, by: Step): string => `${list}-${at}-${by}`;

/** The buttons that move an entry of a list up and down. */
export function movers({ list, what, at, count, press }: MoversOptions): Html {
  const mover = (words: string, icon: 'up' | 'down', by: Step): Html =>
    iconButton({
      label: words,
      icon,
      small: true,
      disabled: at + by < 0 || at + by >= count,
      press: press(by),
      more: { id: idOf(list, at, by), 'aria-label': `${words}: ${what}`, 'aria-description': `${at + 1} of ${count}` },
    });
  return html`${mover('Move up', 'up', -1)}${mover('Move down', 'down', 1)}`;
}

/** Once the list is drawn anew, the keyboard stays with the entry that was moved to a place, so that it can be moved on. */
export function stayWithMoved(list: string, at: number, by: Step): void {
  const [on, back] = [by, -by as Step].map((way) => document.getElementById(idOf(list, at, way)) as HTMLButtonElement | null);
  (on?.disabled ? back : on)?.focus();
}

/** The way that Alt with an arrow moves an entry; undefined for any other key. */
export function wayOf({ key, altKey }: KeyboardEvent): Step | undefined {
  return altKey ? ({ ArrowUp: -1, ArrowDown: 1 } as const)[key] : undefined;
}

/** What a screen reader says of a line that Alt with an arrow moves among the others. */
export function placeNote(at: number, count: number): string {
  return `${at + 1} of ${count}, Alt+↑ or Alt+↓ moves it`;
}
