// What the company does, as the About section of its accounts' pages opens with.
import { ask } from '#core/page/ask.ts';
import { call } from '#core/page/handlers.ts';
import type { Html } from '#core/page/html.ts';
import { button } from '#core/page/kit.ts';
import type { WorkZone } from '#zones/hub/shared/work-zone.ts';
import { MAX_TEXT } from '../../shared/overview.ts';
import { isForPartner } from '../../shared/rules.ts';
import { clearOverview, companyOverview, saveOverview, writeOverview, type OverviewView } from '../../shared/written.ts';
import { _wzUpdate } from '../panel/actions.ts';
import { state } from '../panel/state.ts';
import { byId } from '../tell.ts';
import { makeTextPanel } from './text-panel.ts';

const panel = makeTextPanel<OverviewView>({
  dialogId: 'zvCoAbout',
  textId: 'zvCoText',
  saveId: 'zvCoSave',
  title: 'About the company',
  rows: 7,
  most: MAX_TEXT,
  hint: ({ site }) => (site ? `It is written from ${site}.` : 'The company has no website on file that could be read.'),
  question: 'Write the overview again from the website? This replaces what you typed.',
  unread: 'Could not read the overview.',
  presses: { save: call('_zvCoSave'), write: call('_zvCoWrite'), clear: call('_zvCoClear'), typed: call('_zvCoDirty') },
  read: (companyId) => ask(companyOverview, { companyId }),
  act: {
    save: (companyId, text) => ask(saveOverview, { companyId, text }),
    write: (companyId) => ask(writeOverview, { companyId }),
    clear: (companyId) => ask(clearOverview, { companyId }),
  },
  // The page that is open shows it at once; one that was taken down stays so.
  done: () => byId('wzPage') && state.open?.live && _wzUpdate(),
});

/** A partner's page has no such section. */
export function _zvCompanyAboutLink(companyId: string, zone: WorkZone): Html | '' {
  if (isForPartner(zone)) return '';
  return button({
    label: 'About',
    small: true,
    press: call('_zvCompanyAbout', companyId),
    more: { title: 'What the page says of the company' },
  });
}
export const _zvCompanyAbout = (companyId: string): Promise<void> => panel.open(companyId);
export const _zvCoClose = (): void => panel.close();
export const _zvCoDirty = (): void => panel.typed();
export const _zvCoSave = (): Promise<void> => panel.run('save');
export const _zvCoWrite = (): Promise<void> => panel.run('write');
export const _zvCoClear = (): Promise<void> => panel.run('clear');
