import { loader } from '#core/page/handlers.ts';

export { _ownerGetSecret, _ownerSetSecret } from './console/owner-ask.ts';
export { _requestApiKey } from './key-request.ts';
export { _renderSystemMessage, _sysMsg, _sysMsgDismiss, _sysMsgOwner, _sysMsgSave } from './system-message.ts';

const screen = loader(() => import('./screen.ts'));

/** Draws the console of whoever looks after every install. */
export async function loadOwnerDashboard(): Promise<void> {
  await (await screen()).loadOwnerDashboard();
}
