import { on } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { checkbox } from '#core/page/kit/field.ts';
import { fieldLabel } from '../core/core-types.ts';
import { isHiddenForType } from '../core/extra-fields.ts';
import { _cardHide } from './hide.ts';

/** A field that a card may show, or leave out on every record of its type. */
export interface CardChoice {
  key: string;
  label: string;
}

/** Each field once, the first one of a key. */
export function _cardChoices(all: readonly CardChoice[]): CardChoice[] {
  return [...Map.groupBy(all, ({ key }) => key).values()].map(([first]) => first!);
}

/** The list in which people choose what the cards of a type show. */
export function _cardChoiceList(type: string, choices: readonly CardChoice[]): Html {
  const one = ({ key, label }: CardChoice): Html =>
    checkbox({ label: label === key ? fieldLabel(type, key) : label, name: key, checked: !isHiddenForType(type, key) });
  return html`<div class="choices">${choices.map(one)}</div>`;
}

/** Saves the list of a card: what isn't ticked is hidden on every record of the type. */
export async function _cardChoiceSave(type: string, section: string): Promise<void> {
  const boxes = [...document.querySelectorAll<HTMLInputElement>(`.card[data-edkey="${CSS.escape(section)}"] .choices input`)];
  on._cardEditSay(section, 'Saving…');
  const failed = await _cardHide(type, () => boxes.filter((box) => !box.checked).map(({ name }) => name));
  if (failed) return on._cardEditSay(section, 'Save failed', true);
  on._cardEditShrink([section]);
  await on._entityDetailRefresh();
}
