import { rememberFocus } from './focus-again.ts';
import { drawRowsInView, fillRows } from './late-rows.ts';
import { on } from './handlers.ts';
import { rememberFolds } from './open-folds.ts';
import { type CardContext, SECTION_REGISTRY } from './sections.ts';

type RecordPage = NonNullable<typeof on._entityDetailState>;

function stillOpen({ type, id }: RecordPage): boolean {
  const now = on._entityDetailState;
  return now?.type === type && now.id === id;
}

/** Somebody types in it, or will at once, since its form is on the way: what is new shows once they are done. */
function isTypedIn(card: Element, type: string): boolean {
  return card.matches('.editing') || card.querySelector('.editing') !== null || on._cardEditing?.(type) !== undefined;
}

/** The dialog in which a card of the open record is shown large, out of its place on the page. */
export const largeCard = 'dialog:has(> .card[data-edkey])';

/** Where the record's page shows a section: on a card of its own, or as a tab of a combined one. */
export function partOf(root: ParentNode, section: string): HTMLElement | null {
  const name = CSS.escape(section);
  return root.querySelector(`.card[data-edkey="${name}"], .card [role=tabpanel][data-tab="${name}"]`);
}

/** The sections that the open record shows, those of a card that is open large included. */
export function sectionsShown(): string[] {
  const { mountEl } = on._entityDetailState ?? {};
  const places = mountEl ? [mountEl, ...document.querySelectorAll<HTMLElement>(largeCard)] : [];
  const parts = places.flatMap((place) => [...place.querySelectorAll<HTMLElement>('.card[data-edkey], .card [role=tabpanel][data-tab]')]);
  return [...new Set(parts.map(({ dataset }) => dataset['edkey'] ?? dataset['tab'] ?? ''))];
}

function placeOf({ mountEl }: RecordPage, section: string): ParentNode {
  const large = document.querySelector(largeCard);
  return large && partOf(large, section) ? large : (mountEl ?? document);
}

interface Drawn {
  root: ParentNode;
  /** The card itself, or one of its tabs. */
  part: HTMLElement;
  card: Element;
  scroller: Element;
}

/** Puts a section's new content in place; whoever reads there or has the focus stays where they are. */
function replaceContent({ root, part, card, scroller }: Drawn, content: string, context: CardContext, page: RecordPage): void {
  const body = part === card ? scroller : part;
  const { scrollTop } = scroller;
  const [focusAgain, unfoldAgain] = [rememberFocus(), rememberFolds(body)];
  body.innerHTML = content;
  unfoldAgain();
  if (part === card) on._edCardHead?.(card, context);
  on._edTabBadges?.(page.mountEl ?? document);
  if (scrollTop) fillRows(body);
  else drawRowsInView(body);
  scroller.scrollTop = scrollTop;
  focusAgain(root);
}

/** Draws one card of the page anew; false when it can't be done in place. */
async function redraw(page: RecordPage, type: string): Promise<boolean> {
  const root = placeOf(page, type);
  const part = partOf(root, type);
  const card = part?.closest('.card');
  const scroller = card?.lastElementChild;
  const isBusy = (): boolean => Boolean(card && isTypedIn(card, type));
  // A card that had nothing to show is not on the page; it may have now.
  if (isBusy() || (!card && !on._edEmptyCards?.[type])) return true;
  const section = SECTION_REGISTRY[type];
  if (!section?.renderEntity || !(card ? scroller : section.loadEntity)) return false;

  const { type: recordType, id, record } = page;
  const context: CardContext = { mode: 'entity', type: recordType, scope: recordType, id, record, docs: [], _primary: true, _idp: '' };
  const loaded = await section.loadEntity?.(context);
  if (!stillOpen(page) || isBusy()) return true;
  if (typeof loaded === 'object') Object.assign(context, loaded);
  const content = String(section.renderEntity(context));
  if (!part || !card || !scroller) return !content.trim();
  if (!content.trim()) return false;
  replaceContent({ root, part, card, scroller }, content, context, page);
  try {
    section.afterRender?.(context, root);
  } catch (error) {
    console.error(`[page] the card ${type}:`, error);
  }
  return true;
}

async function redrawAll(types: string[]): Promise<boolean> {
  const page = on._entityDetailState;
  if (!page || page.scope === 'room') return false;
  let whole = true;
  for (const type of types) {
    const done = await redraw({ ...page }, type).catch((error: unknown) => console.error(`[page] the card ${type}:`, error));
    whole &&= done === true;
  }
  return whole;
}

/** Draws the named cards of the open record page in place; when one can't be, it redraws the whole page and answers false. */
export async function _zvCardRefresh(types: string[]): Promise<boolean> {
  const inPlace = await redrawAll(types);
  if (!inPlace) await on._entityDetailRefresh?.();
  return inPlace;
}
