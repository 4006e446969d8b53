import { call, expose, on } from '#core/page/handlers.ts';
import { addToHead } from '#core/page/head-actions.ts';
import { button } from '#core/page/kit.ts';
import { registerSection } from '#core/page/sections.ts';
import * as handlers from './handlers.ts';
import './partner-zones.css';

type Own = typeof handlers;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);

addToHead(({ type, id }) =>
  type === 'partner'
    ? button({
        label: 'Partner Zone',
        icon: 'handshake',
        small: true,
        press: call('_zvPartnerZone', id),
        more: { title: 'One page for each of their people, with every account that you work together' },
      })
    : '',
);

registerSection({
  type: 'partner_zone',
  label: 'Partner Zone',
  desc: 'The pages of a partner’s people',
  defaultSize: { w: 4, h: 2 },
  fits: ['partner'],
  tables: ['work_zone'],
  loadEntity: () => Promise.resolve({}),
  renderEntity: (context) => on._zvPartnerZoneEntry(context),
});
