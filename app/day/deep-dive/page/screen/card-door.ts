/**
 * Any card of a record's page as a section. Its buttons act on the record page that is open, so the Deep Dive is that page
 * for as long as it shows; the one before is put back when the user leaves.
 */
import { on, wrap } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { rememberFocus } from '#core/page/focus-again.ts';
import { drawRowsInView, fillRows } from '#core/page/late-rows.ts';
import { rememberFolds } from '#core/page/open-folds.ts';
import { empty, waitingRows } from '#core/page/kit.ts';
import { followPages, shownPanel } from '#core/page/panels.ts';
import { wasTouched } from '#core/page/rewrite.ts';
import { type CardContext, type Section, SECTION_REGISTRY } from '#core/page/sections.ts';
import type { AnyRecord } from '#core/shared/records.ts';
import { _ddState } from '../state.ts';
import { native } from './native.ts';
import { drawContent, sayInDetails } from './place.ts';
import type { Subject } from './section.ts';

type RecordPage = NonNullable<typeof on._entityDetailState>;

export function _ddIsCardSection(key: string): boolean {
  return native.every((section) => section.key !== key) && Boolean(SECTION_REGISTRY[key]?.renderEntity);
}

let hosted: RecordPage | undefined;
let before: RecordPage | null = null;

const isOwn = (): boolean => hosted !== undefined && on._entityDetailState === hosted;

/** Makes the chosen record the open one, with this card, if any, as all of its page. */
export function hostRecord({ type, id, record }: Subject, card?: string): void {
  if (shownPanel() !== 'deepdive') return;
  const mountEl = document.getElementById('ddCol3') ?? undefined;
  if (!isOwn()) before = on._entityDetailState;
  hosted = { type, id, record: { ...record, id }, scope: '', mountEl, layout: card ? [{ type: card, enabled: true, alone: true }] : [] };
  on._entityDetailState = hosted;
}

followPages(() => {
  if (shownPanel() !== 'deepdive' && isOwn()) on._entityDetailState = before;
});

// A record page that is drawn anew would take the place of the columns.
wrap('_entityDetailRefresh', 'deep dive', (refresh) => async () => {
  if (!isOwn()) return refresh();
  _ddState.record = hosted?.record;
  await on._ddLoadSection(_ddState.section);
});

async function contextFor({ loadEntity }: Section, { type, id, record }: Subject): Promise<CardContext> {
  const context: CardContext = { mode: 'entity', type, scope: type, id, record: record as AnyRecord, docs: [], _primary: true, _idp: '' };
  // What fails adds nothing, and the card is drawn all the same.
  const loaded = await loadEntity?.(context).catch((error: unknown) => console.error('[deep dive] a card:', error));
  return Object.assign(context, loaded);
}

function bodyOf({ renderEntity }: Section, context: CardContext): Html {
  try {
    const body = renderEntity?.(context);
    return body && String(body).trim() ? body : empty({ text: 'Nothing on this record yet.' });
  } catch (error) {
    return empty({ text: `That card could not be drawn here: ${error instanceof Error ? error.message : String(error)}`, alert: true });
  }
}

/** Draws a card as the open section; `isOpen` tells whether the user is still there once its data has come. */
export async function _ddLoadCardSection(key: string, card: string = key, isOpen: () => boolean = () => true): Promise<void> {
  const section = SECTION_REGISTRY[card];
  if (!section) return drawContent(key, empty({ text: 'That card is not available on this install.' }));
  const subject: Subject = { type: _ddState.entityType, id: _ddState.companyId ?? '', record: _ddState.record ?? {} };
  hostRecord(subject, card);
  if (!document.querySelector(`#ddCol3 .card[data-edkey="${CSS.escape(card)}"]`)) drawContent(key, waitingRows({ rows: 6 }));
  const context = await contextFor(section, subject);
  if (!isOpen()) return;
  const body = bodyOf(section, context);
  const column = document.getElementById('ddCol3');
  const [scrollTop, focusAgain, unfoldAgain] = [column?.scrollTop ?? 0, rememberFocus(), rememberFolds(column)];
  // What the card adds to its elements belongs to new ones.
  wasTouched(column);
  drawContent(key, html`<section class="card" data-edkey="${card}"><header></header><div data-cardbody="1">${body}</div></section>`);
  const drawn = column?.querySelector('.card');
  if (!column || !drawn) return;
  unfoldAgain();
  on._edCardHead(drawn, context);
  if (scrollTop) fillRows(column);
  else drawRowsInView(column);
  const own = native.find((one) => one.key === key);
  if (own?.drawn) own.drawn(context);
  else sayInDetails('This section is the card itself — everything it does is in column 3.');
  try {
    section.afterRender?.(context, column);
  } catch (error) {
    console.error(`[deep dive] the card ${card}:`, error);
  }
  column.scrollTop = scrollTop;
  focusAgain(column);
}
