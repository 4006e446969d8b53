import { call, expose, on } from '#core/page/handlers.ts';
import { addToHead } from '#core/page/head-actions.ts';
import { button } from '#core/page/kit.ts';
import * as handlers from './handlers.ts';
import * as inside from './inside.ts';

type Own = typeof handlers & typeof inside;
declare module '#core/page/handlers.ts' {
  interface Handlers extends Own {}
}
expose(handlers);
expose(inside);

/** The pack for contractors brings the type. */
const isInstalled = (): boolean => on._edtDef('project') !== undefined;

addToHead(({ type, id }) => {
  if (type !== 'project' || !isInstalled()) return '';
  const title = 'A page for the customer: schedule, approvals, daily log, punch list and permits';
  return button({ label: 'Project Zone', icon: 'hardhat', small: true, press: call('_zvProjectZoneOpen', id), more: { title } });
});

on._zvZoneKinds.push({
  k: 'project',
  hosted: true,
  name: 'Project Zone',
  color: '#ca8a04',
  icon: 'hardhat',
  who: 'For a customer on a job',
  what: 'One page per project: where the job stands, what is next, and what is waiting on them. They approve change orders and estimates right on the page.',
  get: ['Schedule and progress', 'Change orders approved on the page', 'Daily log, punch list and permits'],
  call: '_zvProjectZonePick',
  offered: isInstalled,
});
