import { html, type Html } from '#core/page/html.ts';
import { button, icon, openDialog, openList } from '#core/page/kit.ts';
import { typedSearch } from '#core/page/typing-pause.ts';
import { call, element } from '#core/page/handlers.ts';
import { holds } from '#core/shared/searched.ts';

/** What a picker lists; its other members belong to the caller and come back with the choice. */
export interface PickerOption {
  label: string;
  group?: string;
}

interface Entry<Option> {
  id: string;
  option: Option;
}

function rowsOf<Option extends PickerOption>(options: readonly Option[], words: string): Entry<Option>[] {
  const found = options.map((option, at) => ({ id: String(at), option }));
  return words ? found.filter(({ option }) => holds(`${option.label} ${option.group ?? ''}`, words)) : found;
}

function entryHtml({ label, group }: PickerOption, grouped: boolean): Html {
  return html`<span class="pick"><span class="cut">${label}</span>${grouped && html`<span class="muted">${group}</span>`}</span>`;
}

/**
 * Lets the user choose one of many: by the pointer, or by typing, the arrows and Enter. `options` may be a search, which is
 * asked for the first ones and again as the user types.
 */
export function _etShowPickerModal<Option extends PickerOption>(
  title: string,
  subtitle: string,
  options: readonly Option[] | ((words: string) => Promise<readonly Option[]>),
  choose: (option: Option) => unknown,
): void {
  let known = typeof options === 'function' ? [] : options;
  const dialog = openDialog({
    title,
    width: 460,
    body: html`<p class="muted">${subtitle}</p>
      <label class="find-in pick-search">${icon('search', 's')}<input type="search" aria-label="Find" placeholder="Find" autocomplete="off" autofocus /></label>
      <div class="picks" style="--rows:${typeof options === 'function' ? 10 : options.length}"></div>`,
    actions: button({ label: 'Cancel', press: call('_dialogClose', element) }),
  });
  // What all have in common tells nothing.
  const isGrouped = (): boolean => new Set(known.map(({ group }) => group)).size > 1;
  let grouped = isGrouped();
  /** Enter takes the first that was found. */
  const show = (words: string): void => {
    const found = rowsOf(known, words);
    view.show({ count: found.length, at: (index) => found[index], key: ({ id }) => id });
    view.goTo(0);
  };
  const place = dialog.querySelector<HTMLElement>('.picks') as HTMLElement;
  const view = openList<Entry<Option>>(place, {
    label: title,
    rows: { count: 0, at: () => undefined, key: ({ id }) => id },
    rowHeight: 32,
    empty: html`<span class="pick muted">Nothing of that name</span>`,
    write: ({ option }) => entryHtml(option, grouped),
    open({ option }) {
      dialog.close();
      void choose(option);
    },
  });
  show('');
  const asked =
    typeof options === 'function' &&
    typedSearch(150, options, (found) => {
      known = found;
      grouped = isGrouped();
      show('');
    });
  if (asked) asked.search('');
  const search = dialog.querySelector<HTMLInputElement>('.pick-search > input');
  search?.addEventListener('input', () => {
    const words = search.value.trim();
    if (asked) asked.search(words);
    else show(words.toLowerCase());
  });
  search?.addEventListener('keydown', (press) => {
    if (!['ArrowDown', 'ArrowUp', 'Enter'].includes(press.key)) return;
    press.preventDefault();
    if (press.key === 'Enter' && asked && !asked.answers(search.value.trim())) return;
    place.querySelector('[role=grid]')?.dispatchEvent(new KeyboardEvent('keydown', { key: press.key }));
  });
}
