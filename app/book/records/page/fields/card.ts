import { attributes, type Call, html, type Html } from '#core/page/html.ts';
import { button, card } from '#core/page/kit.ts';

interface FieldCard {
  title: string;
  rows: Html;
  /** Of the box that a new field is typed into. */
  inputId: string;
  add: Call;
  below?: Html;
}

/** The fields of one type, with a line to type another. */
export function fieldCard({ title, rows, inputId, add, below }: FieldCard): Html {
  const input = {
    id: inputId,
    placeholder: 'New field',
    'aria-label': `New field of ${title}`,
    autocomplete: 'off',
    'data-new-field': true,
  };
  return card({
    title,
    body: html`${rows}<div class="field"><input${attributes(input)} />${button({ label: 'Add', small: true, press: add })}</div>${below}`,
  });
}

/** Enter adds what is typed. */
export function addByEnter(press: KeyboardEvent): void {
  const input = press.target as HTMLElement;
  if (press.key !== 'Enter' || input.dataset['newField'] === undefined) return;
  press.preventDefault();
  input.closest('.field')?.querySelector('button')?.click();
}
