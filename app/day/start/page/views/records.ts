/** Several records for one name, and none. */
import { call } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, card, chip, empty, row } from '#core/page/kit.ts';
import type { RecordHit } from '#book/search/shared/record-search.ts';
import type { UpdateHint } from '../../shared/ask.ts';
import type { ViewState } from '../../shared/view.ts';
import { addView, ST } from '../stage/state.ts';

export interface PickView extends ViewState {
  view: 'pick';
  term: string;
  rs: RecordHit[];
  /** What was asked of the one that is picked. */
  update?: UpdateHint;
}
export interface NoneView extends ViewState {
  view: 'none';
  term: string;
}

addView<PickView>('pick', {
  draw({ term, rs }) {
    const one = ({ entityType, id, name, sub, entityLabel }: RecordHit): ReturnType<typeof row> =>
      row({
        title: name || id,
        detail: sub,
        press: call('_zvsPicked', entityType, id),
        figure: html`<span class="zvs-tag">${entityLabel}</span>`,
      });
    return html`<h1 class="zvs-title">Which “${term}”?</h1>${card({ title: 'Records', count: rs.length, body: html`${rs.map(one)}` })}`;
  },
});
addView<NoneView>('none', {
  draw({ term, said = term }) {
    const action = button({ label: 'Ask the assistant', press: call('_zvsAi', said) });
    // One that ends in a blank waits for a name.
    const sample = (text: string): ReturnType<typeof chip> =>
      chip({ label: text.endsWith(' ') ? `${text}…` : text, press: text.endsWith(' ') ? call('_zvsFocus', text) : call('_zvsAsk', text) });
    const samples = ST.pack?.samples ?? [];
    return html`${empty({ text: `Nobody and nothing is called “${term}”.`, action })}
      ${samples.length > 0 && html`<p class="zvs-chips"><span class="muted">You can also type</span> ${samples.map(sample)}</p>`}`;
  },
});
