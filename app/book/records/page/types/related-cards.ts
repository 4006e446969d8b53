import { attributes, html, type Html } from '#core/page/html.ts';
import { button, icon, iconButton } from '#core/page/kit.ts';
import type { RelatedCard } from '../../shared/type-definition.ts';
import type { Types } from '../../shared/type-routes.ts';
import { listLabel } from '../types.ts';

/** A card on a record's page that lists linked records of one type; new ones have no id yet. */
export type CardOfType = Partial<RelatedCard>;
export type Target = readonly [type: string, label: string];

/** The types whose records such a card can list. */
export function targetsOf(types: Types): Target[] {
  const own = Object.entries(types).map(([type, { label }]): Target => [type, label || type]);
  return [
    ['opportunity', 'Opportunities'],
    ['contact', 'Contacts'],
    ...own.filter(([type]) => type !== 'contact' && type !== 'opportunity'),
  ];
}

function cardRow({ label, targetType = '' }: CardOfType, at: number, targets: readonly Target[]): Html {
  const choice = ([value, text]: Target): Html => html`<option${attributes({ value, selected: value === targetType })}>${text}</option>`;
  // A draft or a pack may list what nobody would choose here, such as companies.
  const isOffered = !targetType || targets.some(([type]) => type === targetType);
  const choices = [['', 'Type...'] as const, ...targets, ...(isOffered ? [] : [[targetType, listLabel(targetType)] as const])];
  return html`<div class="field related" data-at="${at}">
    <input data-part="label" aria-label="Card title" placeholder="Card title" autocomplete="off" value="${label}" />
    <select data-part="targetType" aria-label="What it lists">${choices.map(choice)}</select>${icon('down', 's')}
    ${iconButton({ label: 'Remove this card', icon: 'close', small: true, more: { 'data-remove': true } })}
  </div>`;
}

/** Lets the user change a list of such cards in place; `cards` is what they have chosen at any moment. */
export function editRelatedCards(
  place: HTMLElement,
  cards: CardOfType[],
  targets: readonly Target[],
  none: string,
  changed?: () => void,
): void {
  const draw = (): void => {
    const rows = cards.map((card, at) => cardRow(card, at, targets));
    place.innerHTML =
      html`${rows.length ? rows : html`<p class="hint">${none}</p>`}${button({ label: 'Add a card', icon: 'plus', small: true, more: { 'data-add': true } })}`.text;
  };
  place.oninput = ({ target }) => {
    const control = target as HTMLInputElement | HTMLSelectElement;
    const card = cards[Number(control.closest<HTMLElement>('[data-at]')?.dataset['at'])];
    if (card) card[control.dataset['part'] as 'label' | 'targetType'] = control.value;
    changed?.();
  };
  place.onclick = ({ target }) => {
    const pressed = (target as Element).closest('button');
    if (pressed?.dataset['add'] !== undefined) cards.push({});
    else if (pressed?.dataset['remove'] !== undefined) cards.splice(Number(pressed.closest<HTMLElement>('[data-at]')?.dataset['at']), 1);
    else return;
    changed?.();
    draw();
    if (pressed.dataset['add'] !== undefined) place.querySelector<HTMLElement>('.related:last-of-type input')?.focus();
  };
  draw();
}
