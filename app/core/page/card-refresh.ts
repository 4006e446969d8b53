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

/** A card of the open record's page that is open large, out of its place there. */
export const largeCard = 'dialog > .card[data-edkey]';

/** What holds a card of the page. */
function placeOf({ mountEl }: RecordPage, type: string): ParentNode {
  return document.querySelector(`${largeCard}[data-edkey="${CSS.escape(type)}"]`)?.parentElement ?? mountEl ?? document;
}

/** Draws one card of the page anew; false when it can't be done in place. */
async function redraw(page: RecordPage, type: string): Promise<boolean> {
  const root = placeOf(page, type);
  const card = root.querySelector(`.card[data-edkey="${CSS.escape(type)}"]`);
  // A card that had nothing to show is not on the page; it may have now.
  if (!card && !on._edEmptyCards?.[type]) return true;
  const section = SECTION_REGISTRY[type];
  if (card && isTypedIn(card, type)) return true;
  const body = card?.lastElementChild;
  if (!section?.renderEntity || (card ? !body : !section.loadEntity)) return false;
  const { type: recordType, id, record } = page;
  const context: CardContext = { mode: 'entity', type: recordType, scope: recordType, id, record, docs: [], _primary: true, _idp: '' };
  const loaded = await section.loadEntity?.(context);
  if (!stillOpen(page) || (card && isTypedIn(card, type))) return true;
  if (typeof loaded === 'object') Object.assign(context, loaded);
  const content = String(section.renderEntity(context));
  if (!card || !body) return !content.trim();
  if (!content.trim()) return false;
  const { scrollTop } = body;
  const [focusAgain, unfoldAgain] = [rememberFocus(), rememberFolds(body)];
  body.innerHTML = content;
  unfoldAgain();
  on._edCardHead?.(card, context);
  on._edTabBadges?.(page.mountEl ?? document);
  if (scrollTop) fillRows(body);
  else drawRowsInView(body);
  body.scrollTop = scrollTop;
  focusAgain(root);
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
