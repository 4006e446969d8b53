import { ask } from '#core/page/ask.ts';
import { expose, on } from '#core/page/handlers.ts';
import { html } from '#core/page/html.ts';
import { registerSection } from '#core/page/sections.ts';
import { firstText } from '#book/records/shared/first-text.ts';
import { oneRecord } from '#book/records/shared/record-routes.ts';
import type { Property } from '#packs/homes/shared/home-records.ts';
import { packCards } from '#packs/homes/shared/pack-cards.ts';
import { isCarried } from '#book/records/shared/carried.ts';
import { isOfHere } from '../shared/of-here.ts';
import { _liHtml, holdReading } from './around.ts';
import * as handlers from './handlers.ts';
import './around.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
declare module '#core/page/sections.ts' {
  interface CardContext {
    /** Whether there is a home to look around. */
    li?: boolean;
    liHome?: string;
    /** The home as it is stored. */
    liRecord?: Property;
  }
}
expose(handlers);

const section = 'local_insights';
packCards.add(section);
registerSection({
  type: section,
  label: 'Around the home',
  desc: 'Schools, what is near, the air and reported crime, from public services',
  category: 'core',
  provenance: 'core',
  defaultSize: { w: 7, h: 5 },
  fits: ['property', 'custom'],
  recordFields: ['localInsights'],
  async loadEntity({ type, id, record }) {
    if (!id) return { li: false };
    if (type === 'property') return { li: true, liHome: id, liRecord: record as unknown as Property };
    const home = firstText(record, 'propertyRef', 'property').replace(/^property:/, '');
    const definition = on._edtDef(type);
    if (!home) return definition && isCarried(definition) ? { li: true } : { li: false };
    const answer = await ask(oneRecord, { type: 'property', id: home });
    return { li: true, liHome: home, ...(answer.ok && { liRecord: answer.record as unknown as Property }) };
  },
  renderEntity({ type, id, li, liHome = '', liRecord, _idp = '' }) {
    if (!li) return '';
    const key = `${_idp}${type}_${id}`;
    holdReading(key, type, id, liHome, liRecord?.localInsights ?? null, liRecord && !isOfHere(liRecord));
    return html`<div id="liBody_${key}">${_liHtml(key)}</div>`;
  },
});
