import { call, element } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { button, checkbox, empty, field } from '#core/page/kit.ts';
import { registerSection } from '#core/page/sections.ts';
import { displayName } from '#book/records/shared/record-name.ts';
import type { NewsFields } from '../../shared/news.ts';
import { _newsItemsHtml, _newsStatusLine } from './items.ts';

registerSection({
  type: 'news',
  label: 'News',
  desc: 'The latest headlines about the record, looked for once a day if you like',
  category: 'research',
  scope: 'record',
  provenance: 'core',
  defaultSize: { w: 6, h: 4 },
  fits: ['company', 'custom'],
  headerActions({ type, id, record, mode, _idp = '' }) {
    if (mode === 'room') return '';
    const { _newsCache } = record as NewsFields;
    const own = {
      id: `${_idp}newsFetch`,
      'data-type': type,
      'data-id': id,
      'data-mount': `${_idp}newsList`,
      'data-q': `${_idp}newsQ`,
      'data-name': displayName(type, record),
    };
    return button({ label: _newsCache?.at ? 'Refresh' : 'Fetch news', small: true, press: call('_newsCardFetch', element), more: own });
  },
  renderEntity(context) {
    const { type, id, record, _idp = '' } = context;
    const { newsQuery = '', newsWatch = false, _newsCache } = record as NewsFields;
    const own = { 'data-type': type, 'data-id': id, 'data-st': `${_idp}newsStatus`, 'data-fetch': `${_idp}newsFetch` };
    const list = _newsCache
      ? html`${_newsStatusLine(_newsCache)}${_newsItemsHtml(_newsCache)}`
      : empty({ text: 'No headlines have been fetched yet.' });
    const search = field({
      label: 'Search',
      value: newsQuery,
      change: call('_newsWatchSave', element, 'q'),
      more: { id: `${_idp}newsQ`, placeholder: displayName(type, record), ...own },
    });
    return html`<div class="news-search">${search}${checkbox({ label: 'Watch daily', checked: newsWatch, change: call('_newsWatchSave', element, 'watch'), more: own })}</div>
      <p class="news-line sm" id="${_idp}newsStatus" role="status"></p><div id="${_idp}newsList">${list}</div>`;
  },
  renderRoom({ record }) {
    const { _newsCache } = record as NewsFields;
    return _newsCache ? _newsItemsHtml(_newsCache) : '';
  },
});
