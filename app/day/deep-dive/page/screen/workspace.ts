/** The last column while no thread is open: what can be done with the record. */
import { type Call, html, type Html } from '#core/page/html.ts';
import { call, on } from '#core/page/handlers.ts';
import type { IconKey } from '#core/page/kit.ts';
import { partHead } from '#core/page/kit.ts';
import { _ddState } from '../state.ts';
import { _ddComposeExpand } from './columns.ts';
import { suggestInvite } from './invite.ts';
import { fill } from './place.ts';

interface WorkspaceAction {
  label: string;
  icon: IconKey;
  companiesOnly?: boolean;
  press: () => Call;
}

/** Other parts of the Deep Dive add theirs. */
export const workspaceActions: WorkspaceAction[] = [
  { label: 'Write an email', icon: 'mail', press: () => call('_ddWriteEmailEngine') },
  { label: 'Add a note', icon: 'note', press: () => call('_ddAddNote') },
  { label: 'Add a task', icon: 'task', press: () => call('_ddAddTask') },
  { label: 'Add an opportunity', icon: 'dollar', press: () => call('_ddAddOpp') },
  { label: 'Enroll in a sequence', icon: 'steps', press: () => call('_ddEnrollSeq') },
];

/** Shows what can be done with the chosen record. */
export function _ddWorkspace(): void {
  const isCompany = _ddState.entityType === 'company';
  const offered = workspaceActions.filter(({ companiesOnly }) => isCompany || !companiesOnly);
  const one = ({ label, icon, press }: WorkspaceAction): Html => on._zvRailBtn({ label, icon }, press());
  const isAsked = _ddState.section === 'notes' && suggestInvite('notes');
  const invite = isAsked && on._zvRailBtn({ label: 'Create invite (suggested)', icon: 'calendar' }, call('_ddCreateInviteFromRec'));
  fill('ddCol5', html`${partHead({ title: 'Actions' })}${offered.map(one)}${invite}`);
}

/** Leaves what was opened in the last column: the thread's own actions come back, else the record's. */
export function _ddWsBack(): void {
  _ddComposeExpand(false);
  if (_ddState.section === 'emails' && _ddState.threadSel >= 0) void on._ddPickThread(_ddState.threadSel);
  else _ddWorkspace();
}
