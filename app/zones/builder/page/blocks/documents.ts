// Documents to read: with a cover, as pages to turn, from the account's files or from the organization's shelf.
import { ask } from '#core/page/ask.ts';
import { atWork } from '#core/page/at-work.ts';
import { call, element, on, value } from '#core/page/handlers.ts';
import { html, type Html } from '#core/page/html.ts';
import { button, field, iconButton, pill } from '#core/page/kit.ts';
import { counted } from '#core/shared/counted.ts';
import type { Refused } from '#core/shared/route.ts';
import { listDocuments, nameOf, orgShelf, shelfDocuments, type ListedDocument } from '#book/documents/shared/document.ts';
import { localDayOf } from '#book/records/shared/calendar-day.ts';
import type { BlockRow } from '#zones/hub/shared/blocks.ts';
import { zoneBudget } from '#zones/hub/shared/payload.ts';
import { _RB_ZONE_BUDGET_KB, deckNotice, fitDeck, longestPicture, type Deck } from '../../shared/deck.ts';
import { editors } from '../kinds.ts';
import { _rbFind, _roomBlocks, _roomState, drawing, tell } from '../state.ts';
import { _pdfBackfillThumbs, _pdfPagesFromBuf, _pdfThumbFromBuf, bytesOf, isPdf } from './pdf.ts';
import { _rbPickFile, _rbShrinkImage } from './pictures.ts';

/** A cover from this size on takes a part of the zone worth naming. */
const heavyCoverKb = 40;
const kilobytes = (size: number): number => Math.round(size / 1024);
const tooHeavy = (picture: string): void =>
  tell('warn', 'Preview too heavy', `${kilobytes(picture.length)} KB after resizing — try a simpler image.`);

/** Shows on a button that it works, and gives it back its label however that ends. */
async function whileBusy(
  pressed: HTMLButtonElement | undefined,
  label: string,
  work: () => Promise<unknown>,
  failed: (reason: string) => void,
): Promise<void> {
  const done = atWork(pressed, label);
  try {
    await work();
  } catch (error) {
    failed((error as Error).message);
  } finally {
    done();
  }
}

/** The pages of a PDF, small enough for a zone. */
export function _rbPagesRender(bytes: ArrayBuffer): Promise<Deck | undefined> {
  // The library takes the bytes over, so each try has a copy.
  return fitDeck((most, width, quality) => _pdfPagesFromBuf(bytes.slice(0), most, width, quality));
}

const rowAt = (id: string, at: number): BlockRow | undefined => _rbFind(id)?.rows?.[at];

/** A row may have moved while a file was read, or be gone. */
const isThere = (row: BlockRow): boolean => _roomBlocks.some(({ rows }) => rows?.includes(row));

async function drawSlides(row: BlockRow | undefined, bytes: ArrayBuffer): Promise<boolean> {
  const zone = _roomState;
  const deck = await _rbPagesRender(bytes);
  if (!deck) tell('error', 'Could not render that PDF');
  if (!deck || !row) return false;
  if (!isThere(row)) {
    const title = `${row.label || 'The document'} has no pages yet`;
    if (zone !== _roomState) tell('warn', title, 'Another zone was opened while they were being drawn. Add the document there again.');
    return false;
  }
  row.pages = deck.pages;
  row.image ||= deck.pages[0];
  const { title, msg } = deckNotice(deck);
  tell(deck.trimmed ? 'warn' : 'success', title, msg);
  return true;
}

function setSlides(row: BlockRow | undefined, bytes: ArrayBuffer): Promise<boolean> {
  const work = drawSlides(row, bytes).finally(() => {
    if (row) drawing.delete(row);
    on._rbRender();
  });
  if (row) drawing.set(row, work);
  on._rbRender();
  return work;
}

export function _rbSlidesApply(id: string, at: number, bytes: ArrayBuffer): Promise<boolean> {
  return setSlides(rowAt(id, at), bytes);
}

export async function _rbDocSlidesPick(id: string, at: number, pressed: HTMLButtonElement): Promise<void> {
  const row = rowAt(id, at);
  const file = await _rbPickFile('.pdf');
  if (!file) return;
  if (!isPdf(file))
    return tell(
      'warn',
      'Slides need a PDF',
      'PowerPoint cannot be rendered in-app — in PowerPoint or Keynote use File → Export as PDF, then pick that. Keep the original file on the row URL for download.',
    );
  await whileBusy(
    pressed,
    'Rendering…',
    async () => setSlides(row, await file.arrayBuffer()),
    (reason) => {
      console.warn(`[zone] slides pick: ${reason}`);
      tell('error', 'Slides failed', reason);
    },
  );
}

async function coverOf(file: File): Promise<string | undefined> {
  if (isPdf(file)) return _pdfThumbFromBuf(await file.arrayBuffer());
  return file.type.startsWith('image/') ? _rbShrinkImage(file) : undefined;
}

export async function _rbDocPreviewPick(id: string, at: number, pressed: HTMLButtonElement): Promise<void> {
  const row = rowAt(id, at);
  const file = await _rbPickFile('.pdf,image/*');
  if (!file) return;
  const apply = async (): Promise<void> => {
    const cover = await coverOf(file);
    if (cover === undefined) return tell('warn', 'Not a previewable file', 'Pick a PDF (its first page becomes the preview) or an image.');
    if (!cover) return tell('error', 'Could not read that file');
    if (cover.length > longestPicture) return tooHeavy(cover);
    if (!row || !isThere(row)) return;
    row.image = cover;
    on._rbRender();
    const size = kilobytes(cover.length);
    if (size < heavyCoverKb) return;
    const share = Math.round((cover.length / zoneBudget) * 100);
    const budget = `A zone can hold about ${Math.round(_RB_ZONE_BUDGET_KB)} KB in total, so this is roughly ${share}% of it.`;
    tell('warn', `That cover is ${size} KB`, `${budget} Fine on its own; watch it if you add several.`);
  };
  await whileBusy(pressed, '…', apply, (reason) => {
    console.warn(`[zone] preview pick: ${reason}`);
    tell('error', 'Preview failed', reason);
  });
}

/** The documents of the shelf that was shown last, in the order shown, and the block that it is for. */
export let _rbRepoDocs: ListedDocument[] = [];
export let _rbOrgBlock = '';

const extensionOf = (document: ListedDocument): string => /\.(\w{1,5})$/.exec(nameOf(document))?.[1]?.toUpperCase() ?? 'FILE';
const isPicture = ({ mimeType = '' }: ListedDocument): boolean => mimeType.startsWith('image/');
const isPdfFile = (document: ListedDocument): boolean => isPdf({ type: document.mimeType, name: nameOf(document) });

function whatBecomes(document: ListedDocument): Html {
  if (isPdfFile(document)) return html`<span class="ok">renders as in-zone slides</span>`;
  return isPicture(document) ? html`becomes the cover image` : html`label only — add a link, or export a PDF`;
}

/** Documents to choose one from, each with what a zone makes of it. */
export function choiceOf(documents: ListedDocument[], press: (at: number) => ReturnType<typeof call>): Html {
  const rows = documents.map((document, at) => {
    const [name, { size, uploadedAt }] = [nameOf(document), document];
    const facts = [size && `${kilobytes(size)} KB`, uploadedAt && localDayOf(uploadedAt)].filter(Boolean).join(' · ');
    return html`<button type="button" class="rb-entry" title="${name}" onclick="${press(at)}">${pill(extensionOf(document), 'muted')}
      <span class="grow"><span class="cut">${name}</span><br /><span class="sm muted">${facts && `${facts} · `}${whatBecomes(document)}</span></span></button>`;
  });
  return html`<div class="rb-shelf">${rows}</div>`;
}

export function _rbDocPickRows(id: string, documents: ListedDocument[]): Html {
  return choiceOf(documents, (at) => call('_rbRepoAttach', id, at, element));
}

/** The files of the record that the zone is about, and those that its own page shows beside them: a deal's quote is filed on its account. */
export function accountFiles(): Promise<NonNullable<typeof listDocuments.answer> | Refused> {
  const { entityType, companyId: entityId } = _roomState;
  return ask(listDocuments, { entityType, entityId, includeRelated: true });
}

export async function _rbRepoPick(id: string, pressed: HTMLButtonElement): Promise<void> {
  if (!_roomState.companyId) return tell('warn', 'No account bound to this zone yet');
  const show = async (): Promise<void> => {
    const answer = await accountFiles();
    if (!answer.ok) return tell('error', 'Could not load the account files', answer.error);
    if (!answer.documents.length)
      return tell('info', 'No files on this account yet', 'File email attachments or upload documents on the record — they show up here.');
    _rbRepoDocs = answer.documents;
    on._roomMiniModal('Add from account files', _rbDocPickRows(id, _rbRepoDocs));
    void _pdfBackfillThumbs(answer.documents);
  };
  await whileBusy(pressed, 'Loading…', show, (reason) => tell('error', 'Could not load the account files', reason));
}

async function showOrgShelf(id: string): Promise<void> {
  const answer = await ask(shelfDocuments, {});
  if (!answer.ok) return tell('error', 'Could not load the org resources', answer.error);
  [_rbRepoDocs, _rbOrgBlock] = [answer.documents, id];
  const { length } = _rbRepoDocs;
  const nothing =
    'Nothing on the org shelf yet. Add the files you send to every account — the deck, the one-pager, a case study — and they are one click away in every zone you build after this.';
  const foot = html`<div class="rb-choices">${button({ label: '⊕ Add a file to the org shelf', kind: 'line', small: true, press: call('_rbOrgAdd', element), more: { id: 'rbOrgAddBtn' } })}
    <span class="grow"></span><span class="sm muted">${length > 0 && html`${counted(length, 'file')} on this shelf<br />`}Filed on this Mac — the shelf is not synced to other seats.</span></div>`;
  on._roomMiniModal(
    'Add from org resources',
    html`${length ? _rbDocPickRows(id, _rbRepoDocs) : html`<p class="hint">${nothing}</p>`}${foot}`,
  );
}

export async function _rbOrgPick(id: string, pressed: HTMLButtonElement): Promise<void> {
  await whileBusy(
    pressed,
    'Loading…',
    () => showOrgShelf(id),
    (reason) => tell('error', 'Could not load the org resources', reason),
  );
}

export async function _rbOrgAdd(pressed: HTMLButtonElement): Promise<void> {
  const file = await _rbPickFile('');
  if (!file) return;
  const add = async (): Promise<void> => {
    await on._zvDocFile(file, orgShelf.entityType, orgShelf.entityId);
    tell('success', 'On the org shelf', file.name);
    await showOrgShelf(_rbOrgBlock);
  };
  await whileBusy(pressed, 'Filing…', add, (reason) => tell('error', 'Could not file that', reason || 'upload failed'));
}

/** Adds a document of the shelf as a row, and makes of it what a zone can carry. */
export async function _rbRepoAttach(id: string, at: number, shown?: HTMLElement): Promise<void> {
  const document = _rbRepoDocs[at];
  if (document) await attach(id, document, shown);
}

export async function attach(id: string, document: ListedDocument, shown?: HTMLElement): Promise<void> {
  const block = _rbFind(id);
  if (!block) return;
  const name = nameOf(document);
  const isOwn = document.entityType === orgShelf.entityType;
  const row: BlockRow = { label: name || 'Document', url: '', ...(!isOwn && { ofAccount: true }) };
  (block.rows ??= []).push(row);
  if (shown) Object.assign(shown, { inert: true }).style.opacity = '0.5';
  const done = (): void => {
    on._roomCloseMini();
    on._rbRender();
  };
  try {
    if (isPdfFile(document)) {
      const bytes = await (await bytesOf(document.id)).arrayBuffer();
      done();
      await setSlides(row, bytes);
    } else if (isPicture(document)) {
      const cover = await _rbShrinkImage(await bytesOf(document.id));
      if (cover && cover.length <= longestPicture) row.image = cover;
      done();
      if (!cover) tell('error', 'Could not read that file');
      else if (!row.image) tooHeavy(cover);
      else tell('success', `Added ${name}`, 'The image is the row cover — add a link on the row if a click should go somewhere.');
    } else {
      done();
      const advice = `A raw ${extensionOf(document)} cannot travel inside the zone. Paste a shareable link on the row, or export it as a PDF and it becomes an in-zone slide viewer.`;
      tell('info', `Added ${name} as a row`, advice);
    }
  } catch (error) {
    tell('error', `Could not attach ${name}`, (error as Error).message);
    on._rbRender();
  }
}

/** Gives a row the pages of a newer document of its name. A cover that was its first page goes along; another stays. */
export async function renewPages(row: BlockRow, document: ListedDocument): Promise<void> {
  if (!isPdfFile(document)) return;
  try {
    const bytes = await (await bytesOf(document.id)).arrayBuffer();
    if (row.image === row.pages?.[0]) row.image = '';
    await setSlides(row, bytes);
  } catch (error) {
    tell('error', `Could not attach ${nameOf(document)}`, (error as Error).message);
  }
}

export function _rbDocClear(id: string, at: number): void {
  const row = rowAt(id, at);
  if (!row) return;
  delete row.pages;
  row.image = '';
  on._rbRender();
}

/** A price finds its quote among the documents by this name. */
export function _rbDocName(id: string, at: number, typed: string): void {
  const before = rowAt(id, at)?.label ?? '';
  for (const block of _roomBlocks) if (block['quoteDocId'] && block.quoteLabel === before) block.quoteLabel = typed;
  on._rbRow(id, at, 'label', typed);
}

function documentRow(id: string, row: BlockRow, at: number): Html {
  const { label, url, image, pages = [] } = row;
  const pagesNow = drawing.has(row) ? 'Drawing its pages…' : pages.length > 0 && `${counted(pages.length, 'page')} to turn`;
  const held = pagesNow && html`<span class="sm muted">${pagesNow}</span>`;
  return html`<div class="rb-row"><div class="grow">${field({ label: 'Name', value: label, input: call('_rbDocName', id, at, value) })}
      ${field({ label: 'Link', value: url, input: call('_rbRow', id, at, 'url', value), more: { placeholder: 'Opens or downloads the file' } })}
      <div class="rb-choices">${image && html`<img class="rb-cover" src="${image}" alt="" />`}${held}
        ${button({ label: 'Cover…', small: true, press: call('_rbDocPreviewPick', id, at, element) })}
        ${button({ label: 'Slides…', small: true, press: call('_rbDocSlidesPick', id, at, element), more: { title: 'The pages of a PDF, to turn in the zone' } })}
        ${(image || pages.length > 0) && button({ label: 'Clear', small: true, kind: 'quiet', press: call('_rbDocClear', id, at) })}</div></div>
    ${iconButton({ label: 'Remove row', icon: 'close', small: true, press: call('_rbRowDel', id, at) })}</div>`;
}

editors.set('docs', {
  draw: ({ rows = [] }, id) => html`${rows.map((row, at) => documentRow(id, row, at))}
    <div class="rb-choices">${button({ label: 'From the account’s files', icon: 'folder', small: true, press: call('_rbRepoPick', id, element) })}
    ${button({ label: 'From org resources', icon: 'building', small: true, press: call('_rbOrgPick', id, element) })}
    ${button({ label: 'Add a document by its address', icon: 'plus', small: true, press: call('_rbRowAdd', id, { label: '', url: '' }) })}</div>`,
});
