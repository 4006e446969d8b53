/**
 * The cards of a record's page. A feature adds one by registering it from its `page/index.ts`; nothing else lists it:
 *
 *   declare module '#core/page/sections.ts' {
 *     interface CardContext { visits?: Visit[] }
 *   }
 *   registerSection({
 *     type: 'visits',
 *     label: 'Visits',
 *     desc: 'Who came by, and when',
 *     defaultSize: { w: 4, h: 3 },
 *     fits: ['company', 'contact'],
 *     tables: ['visit'],
 *     async loadEntity({ id }) {
 *       const answer = await ask(visitsOf, { id });
 *       return answer.ok ? { visits: answer.visits } : {};
 *     },
 *     count: ({ visits = [] }) => visits.length,
 *     headerActions: ({ id }) => iconButton({ label: 'Add a visit', icon: 'plus', small: true, press: call('_visitAdd', id) }),
 *     renderEntity: ({ visits }) =>
 *       visits ? html`${visits.map(({ who, day }) => row({ title: who, detailFigure: day }))}` : unread('The visits', 'visits'),
 *   });
 *
 * All loaders of a page run at once and know nothing of one another; a card is drawn when its own has ended. After a
 * change a card draws itself anew with `on._zvCardRefresh(['visits'])`. One that turns into a form says so with
 * `on._cardEditExpand(['visits'])` before it is drawn, and with `on._cardEditShrink` when it is none any more.
 * `app/book/companies/page/details/section.ts` is a whole card.
 */
import type { AnyRecord } from '#core/shared/records.ts';
import { expose } from './handlers.ts';
import type { Html } from './html.ts';

/** What a card knows while it is drawn. Each feature adds the keys that its loader returns. */
export interface CardContext {
  /** `room` in a shared view, where a card acts on the room and not on the user's own record. */
  mode: 'entity' | 'room';
  /** The record's type; `scope` says the same. */
  type: string;
  scope: string;
  id: string;
  record: AnyRecord;
  docs: unknown[];
  /** On the card's own page; not on one where it shows as well. */
  _primary?: boolean;
  /** Stands before the ids of a card's elements, so that a second drawing of it can't clash. */
  _idp?: string;
  /** The page of the record that the card is being drawn on. */
  _edPageId?: string;
  _pageId?: string;
  /** The card has its page to itself and may fill the window. */
  _fill?: boolean;
}

export interface Section {
  /** The key by which layouts and `_zvCardRefresh` name the card: lower-case words joined by underscores. */
  type: string;
  label: string;
  /** The title on a record's page, where it differs. */
  labelEntity?: string;
  /** One sentence for whoever chooses cards. */
  desc?: string;
  category?: string;
  scope?: string;
  provenance?: string;
  needs?: string[];
  /** Columns of twelve and rows of 88 px that the card takes when it is switched on. */
  defaultSize?: { w: number; h: number };
  /** The record types that may have it, or `custom`, `carried`, `place`, `event` for all such types; every type when absent. */
  fits?: string[];
  /** The tables whose records the card shows; when one changes while the page is up, the card is drawn anew. */
  tables?: string[];
  /** Fields of the page's own record that this card alone shows: when only they change, the rest of the page stays. */
  recordFields?: string[];
  /** Only offered in this mode. */
  only?: 'work' | 'life';

  /** Gives the keys that the card adds to the context. What fails adds nothing, and the card is drawn all the same. */
  loadEntity?(context: CardContext): Promise<Partial<CardContext> | void>;
  /** The card's content; empty when there is nothing to show, which leaves the card off the page. */
  renderEntity?(context: CardContext): Html | '';
  renderRoom?(context: CardContext): Html | '';
  /** The number beside the title. */
  count?(context: CardContext): number | undefined;
  /** Small buttons at the right end of the card's head. */
  headerActions?(context: CardContext): Html | '';
  /** Opens the card's form, or leaves it. The form's Cancel calls it, and for a details card the page's "Edit fields". */
  editFields?(): unknown;
  /** Saves the form that the card shows. */
  saveFields?(): unknown;
  /** For what needs the drawn elements: listeners, maps, charts. `root` is the whole page. */
  afterRender?(context: CardContext, root: ParentNode): void;
}

export const SECTION_REGISTRY: Record<string, Section> = {};

/** A later section of the same type takes the place of an earlier one. */
export function registerSection(section: Section): void {
  if (section?.type) SECTION_REGISTRY[section.type] = section;
}

declare module './handlers.ts' {
  interface Handlers {
    readonly SECTION_REGISTRY: typeof SECTION_REGISTRY;
    /** The cards in the order in which they are offered. */
    readonly _SECTION_CATALOG: Section[];
    registerSection: typeof registerSection;
  }
}
expose({ SECTION_REGISTRY, registerSection });
Object.defineProperty(window, '_SECTION_CATALOG', { get: () => Object.values(SECTION_REGISTRY) });
