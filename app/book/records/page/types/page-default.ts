import { ask } from '#core/page/ask.ts';
import { call, checked, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { checkbox } from '#core/page/kit.ts';
import { savePageDefault, typeList, type PageDefault } from '../../shared/type-routes.ts';
import { customCardBoxes, customCards, type CustomCard } from './custom-cards.ts';
import { type CardOfType, editRelatedCards, type Target, targetsOf } from './related-cards.ts';

interface CardChoice {
  key: string;
  label: string;
}

/** What pages start with until the user chooses, and what the editor offers while no card has been registered. */
export const _EPD_CARDS: readonly CardChoice[] = [
  { key: 'entity_details', label: 'Details' },
  { key: 'contacts', label: 'Contacts' },
  { key: 'notes', label: 'Notes' },
  { key: 'activities', label: 'Activities' },
  { key: 'opportunities', label: 'Opportunities' },
  { key: 'documents', label: 'Documents' },
  { key: 'related_records', label: 'Related records' },
];

/** Cards that belong to one built-in type, or come with events by themselves. */
const notOffered = /^((company|contact|opportunity)_details|event_(page|preview|emails|invited|registered|attendees|performance))$/;

/** What the pages of new types start with, as it is being edited. */
export let _epdState: Omit<PageDefault, 'relatedCards'> & { relatedCards: CardOfType[] } = { pageCards: [], ccCards: [], relatedCards: [] };
export let _epdTypeOptions: Target[] = [];
let custom: { [id: string]: CustomCard } = {};
/** What was not read must not be saved over. */
let isRead = false;

/** The cards that the page of any new type may have. */
export function _epdAllCards(): CardChoice[] {
  const isOff = (key: string): boolean =>
    notOffered.test(key) || on._packHidesCard?.(key) === true || (on._RE_PACK_CARDS?.has(key) === true && !on._reZonesOn());
  const offered = on._SECTION_CATALOG
    .filter(({ type, fits }) => !isOff(type) && (!fits || fits.includes('custom')))
    .map(({ type, label }) => ({ key: type, label: label || type }));
  return offered.length ? offered : [..._EPD_CARDS];
}

function place(id: string): HTMLElement | null {
  return document.getElementById(id);
}

function say(text: string, tone = ''): void {
  const status = place('epdStatus');
  if (status) Object.assign(status, { textContent: text, className: tone });
}

export async function _epdRender(): Promise<void> {
  const [answer, cards] = await Promise.all([ask(typeList, {}), customCards()]);
  isRead = answer.ok;
  say(answer.ok ? '' : answer.error, 'failed');
  if (!answer.ok) return;
  const { pageCards, ccCards, relatedCards }: Partial<PageDefault> = answer.pageDefault ?? {};
  _epdTypeOptions = targetsOf(answer.types);
  _epdState = { pageCards: pageCards ?? _EPD_CARDS.map(({ key }) => key), ccCards: ccCards ?? [], relatedCards: relatedCards ?? [] };
  custom = cards;
  _epdRenderCards();
  _epdRenderCc();
  _epdRenderCustom();
}

export function _epdRenderCards(): void {
  const { pageCards } = _epdState;
  const box = ({ key, label }: CardChoice): unknown =>
    checkbox({ label, checked: pageCards.includes(key), change: call('_epdToggle', key, checked) });
  const boxes = place('epdCards');
  if (boxes) boxes.innerHTML = html`${_epdAllCards().map(box)}`.text;
}

export function _epdRenderCc(): void {
  const boxes = place('epdCc');
  const none = 'No custom cards yet. Create one on any record’s page and it appears here.';
  if (boxes)
    boxes.innerHTML = customCardBoxes(custom, _epdState.ccCards, (id) => ({ change: call('_epdToggleCc', id, checked) }), none).text;
}

export function _epdRenderCustom(): void {
  const rows = place('epdCustom');
  if (rows) editRelatedCards(rows, _epdState.relatedCards, _epdTypeOptions, 'No default custom cards.');
}

function toggle(list: string[], key: string, isOn: boolean): string[] {
  return isOn ? [...new Set([...list, key])] : list.filter((one) => one !== key);
}

export function _epdToggle(key: string, isOn: boolean): void {
  _epdState.pageCards = toggle(_epdState.pageCards, key, isOn);
}

export function _epdToggleCc(id: string, isOn: boolean): void {
  _epdState.ccCards = toggle(_epdState.ccCards, id, isOn);
}

export async function _epdSave(): Promise<void> {
  if (!isRead) return _epdRender();
  say('Saving...');
  const relatedCards = _epdState.relatedCards.flatMap(({ label = '', targetType }) => (targetType ? [{ label, targetType }] : []));
  const offered = new Set(_epdAllCards().map(({ key }) => key));
  const pageCards = _epdState.pageCards.filter((key) => offered.has(key));
  const answer = await ask(savePageDefault, { ..._epdState, pageCards, relatedCards });
  if (answer.ok) say('Saved.', 'ok');
  else say(answer.error || 'Save failed.', 'failed');
}
