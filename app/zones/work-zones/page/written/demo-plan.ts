// How to show the product to an account, on the pages of consultants.
import { ask } from '#core/page/ask.ts';
import { call } from '#core/page/handlers.ts';
import type { Html } from '#core/page/html.ts';
import { button } from '#core/page/kit.ts';
import type { WorkZone } from '#zones/hub/shared/work-zone.ts';
import { isForPartner } from '../../shared/rules.ts';
import { roleFor } from '../../shared/sections/readers.ts';
import { demoPlan, saveDemoPlan, writeDemoPlan } from '../../shared/written.ts';
import { tell } from '../tell.ts';
import { makeTextPanel } from './text-panel.ts';

const panel = makeTextPanel({
  dialogId: 'zvDemoPlan',
  textId: 'zvDpText',
  saveId: 'zvDpSave',
  title: 'Demo plan',
  rows: 18,
  hint: () => 'It is written from the account’s calls and its brief. The reader can edit it on their page.',
  question: 'Write the plan again from the call notes? This replaces what you typed.',
  unread: 'Could not read the plan.',
  presses: { save: call('_zvDpSave'), write: call('_zvDpWrite'), typed: call('_zvDpTyped') },
  read: (companyId) => ask(demoPlan, { companyId }),
  act: {
    save: (companyId, text) => ask(saveDemoPlan, { companyId, text }),
    write: (companyId) => ask(writeDemoPlan, { companyId }),
  },
  done: (action) => action === 'save' && tell('success', 'Demo plan saved', 'It is on the page after the next update.'),
});

export function _zvDemoPlanLink(companyId: string, zone: WorkZone): Html | '' {
  if (isForPartner(zone) || roleFor(zone.title, zone.role) !== 'consultant') return '';
  return button({ label: 'Demo plan', small: true, press: call('_zvDemoPlan', companyId) });
}
export const _zvDemoPlan = (companyId: string): Promise<void> => panel.open(companyId);
export const _zvDpTyped = (): void => panel.typed();
export const _zvDpSave = (): Promise<void> => panel.run('save');
export const _zvDpWrite = (): Promise<void> => panel.run('write');
