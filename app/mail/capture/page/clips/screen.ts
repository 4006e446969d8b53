/** The page of clips: what each page told, and what can be done with it. */
import { show } from '#core/page/form-lines.ts';
import { call, element, event, on } from '#core/page/handlers.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { button, icon, iconButton, pageHead, pill, waitingRows } from '#core/page/kit.ts';
import { onMac } from '#core/page/on-mac.ts';
import { rewrite } from '#core/page/rewrite.ts';
import { nearDay } from '#book/records/shared/near-day.ts';
import type { ListedClip } from '../../shared/clip-routes.ts';
import type { ClippedName } from '../../shared/clip.ts';
import { _captureBookmarkletStr, readClipperKey } from '../clipper.ts';

/** The clips that were drawn last. */
export let _clipsCache: ListedClip[] = [];

const clipper = {
  href: '#',
  id: 'clipsClipper',
  class: 'btn line',
  draggable: 'true',
  title: 'Drag this onto your bookmarks bar',
  onclick: call('_captureClipperClick', event),
  ondragstart: call('_captureClipperDrag', event),
};

export async function _clipsOpen(place: HTMLElement): Promise<void> {
  if (!place.querySelector('#clipsList')) {
    place.innerHTML = html`${pageHead({
      title: 'Clips',
      actions: html`${onMac && button({ label: 'Add to the Services menu', small: true, press: call('_zvSelCapInstall') })}<a${attributes(clipper)}>${icon('bookmark', 's')}Clip to zovira</a>`,
    })}
      <div id="clipsPair" class="clips-pair" hidden>
        <p>Nothing is clipped yet. Drag <b>Clip to zovira</b> onto your bookmarks bar. On any web page, press it to keep the page, or select some text first to keep that alone.</p>
        <p class="muted">Another clipper can be paired with this token: <code id="clipTok"></code>
          ${button({ label: 'Copy', small: true, press: call('_clipCopyToken') })}</p>
      </div>
      <div id="clipsList">${waitingRows({ rows: 4, marks: false })}</div>`.text;
  }
  const token = await readClipperKey();
  const shown = document.getElementById('clipTok');
  if (shown) rewrite(shown, html`${token}`);
  document.getElementById('clipsClipper')?.setAttribute('href', _captureBookmarkletStr());
  await on._clipsLoad();
}

/** Invites to pair the clipper while there are no clips. */
export function _clipsRenderPairHint(isEmpty: boolean): void {
  show('clipsPair', isEmpty);
}

function personRow(clip: ListedClip, { name, title, contactId }: ClippedName, index: number): Html {
  const ways = contactId
    ? html`<span class="ok">✓ In contacts</span>`
    : html`${button({ label: '+ Add contact', small: true, press: call('_clipAddPeople', clip.id, index, element) })}
      ${button({ label: 'Link to someone here', small: true, press: call('_clipLinkPerson', clip.id, index, element) })}`;
  return html`<div class="clip-person"><span class="grow"><b>${name}</b>${title && html` <span class="muted">${title}</span>`}</span>${ways}</div>`;
}

function oneClip(clip: ListedClip): Html {
  const { id, url, title, capturedAt = '', summary, gist, signals = [], aiError, people = [], company, offers } = clip;
  const file = company
    ? button({ label: `Filed under ${company}`, small: true, press: call('_clipFilePick', id), more: { title: 'File it elsewhere' } })
    : button({ label: 'File under an account', small: true, kind: 'line', press: call('_clipFilePick', id) });
  const unknown = people.filter(({ contactId }) => !contactId).length;
  const fields = offers.map(({ field, label, value }) =>
    button({
      label: `+ Add ${label === 'LinkedIn' ? label : label.toLowerCase()} ${value.length > 60 ? `${value.slice(0, 60)}…` : value}`,
      small: true,
      kind: 'line',
      press: call('_clipApplyFact', id, field, element),
    }),
  );
  return html`<article class="clip">
    <h2><a${attributes({ class: 'cut', href: url, target: '_blank', rel: 'noopener', title: url })}>${title || url}</a>${icon('external', 'xs')}
      <span class="grow"></span><span class="num muted">${nearDay(capturedAt)}</span>${file}
      ${iconButton({ label: 'Delete this clip', icon: 'trash', small: true, press: call('_clipDelete', id) })}</h2>
    ${gist && html`<p>${gist}</p>`}
    ${!summary && aiError && html`<p class="soon">Saved, but AI extraction failed — the text is still here and searchable.</p>`}
    ${signals.length > 0 && html`<div class="signals">${signals.map((signal) => pill(signal, 'amber'))}</div>`}
    ${people.map((person, index) => personRow(clip, person, index))}
    <div class="clip-facts">
      ${unknown > 1 && button({ label: `+ Add all ${unknown}`, small: true, press: call('_clipAddPeople', id, -1, element) })}
      ${fields}${fields.length > 1 && button({ label: 'Add all of these', small: true, press: call('_clipApplyFact', id, '__all', element) })}
    </div>
  </article>`;
}

export function _clipsRender(clips: ListedClip[]): void {
  _clipsCache = clips;
  const list = document.getElementById('clipsList');
  if (list) rewrite(list, html`${clips.map(oneClip)}`);
}
