import { ask } from '#core/page/ask.ts';
import { attributes, html, type Html } from '#core/page/html.ts';
import { empty, icon, pill } from '#core/page/kit.ts';
import { registerSection } from '#core/page/sections.ts';
import { unread } from '#core/page/unread-card.ts';
import { _cfDayOf } from '#book/records/shared/calendar-day.ts';
import { gistOf, recordClips, type Clip } from '../shared/clip.ts';

declare module '#core/page/sections.ts' {
  interface CardContext {
    /** Absent when they could not be read. */
    clips?: Clip[];
  }
}

const most = { clips: 12, signals: 4 };

function oneClip(clip: Clip): Html {
  const { url, title, capturedAt = '', summary, signals = [], aiError } = clip;
  const gist = gistOf(clip);
  const failed = !summary && aiError && html`<p class="soon">Saved, but AI extraction failed — the text is still here and searchable.</p>`;
  return html`<article class="clip">
    <h3><a${attributes({ class: 'cut', href: url, target: '_blank', rel: 'noopener', title: url })}>${title || url}</a>${icon('external', 'xs')}<span class="grow"></span><span class="num">${_cfDayOf(capturedAt)}</span></h3>
    ${gist && html`<p>${gist}</p>`}${failed}
    ${signals.length > 0 && html`<div class="signals">${signals.slice(0, most.signals).map((signal) => pill(signal, 'amber'))}</div>`}
  </article>`;
}

const none = {
  contact: [
    'Nothing clipped about this person yet.',
    'Clip their LinkedIn profile — the read lands here and as an intel note on this card.',
  ],
  account: [
    'Nothing clipped for this account yet.',
    'Use the zovira Clipper on their site, a LinkedIn profile or a news story — it files itself here by domain.',
  ],
};

registerSection({
  type: 'clips',
  label: 'Clips',
  desc: 'Web pages that were clipped about the record',
  category: 'core',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 4, h: 3 },
  tables: ['clip'],
  async loadEntity({ mode, type, id }) {
    if (mode === 'room' || !id) return {};
    const answer = await ask(recordClips, { type, id });
    return answer.ok ? { clips: answer.clips } : {};
  },
  count: ({ clips }) => clips?.length || undefined,
  renderEntity({ mode, type, clips }) {
    if (mode === 'room') return '';
    if (!clips) return unread('Clips', 'clips');
    const [text, hint] = none[type === 'contact' ? 'contact' : 'account'];
    if (!clips.length) return empty({ text: html`<span>${text}<br /><small>${hint}</small></span>` });
    const more = clips.length - most.clips;
    return html`${clips.slice(0, most.clips).map(oneClip)}${more > 0 && html`<p class="clip muted">+ ${more} more in Clips</p>`}`;
  },
});
