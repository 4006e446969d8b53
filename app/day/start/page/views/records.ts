/** Several records for one name, and none. */
import { call } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, empty } from '#core/page/kit.ts';
import type { RecordHit } from '#book/search/shared/record-search.ts';
import type { ViewState } from '../../shared/view.ts';
import { rowsView } from '../home/pieces.ts';
import { addView } from '../stage/state.ts';

export interface PickView extends ViewState {
  view: 'pick';
  term: string;
  rs: RecordHit[];
}
export interface NoneView extends ViewState {
  view: 'none';
  term: string;
}

addView<PickView>('pick', {
  draw: ({ term, rs }) =>
    rowsView(
      `Which “${term}”?`,
      rs.map(({ entityType, id, name, sub, entityLabel }) => ({ type: entityType, id, name: name || id, sub, tag: entityLabel })),
    ),
});
addView<NoneView>('none', {
  draw: ({ term, said = term }) =>
    html`${empty({ text: `Nobody and nothing is called “${term}”.`, action: button({ label: 'Ask the assistant', press: call('_zvsAi', said) }) })}`,
});
