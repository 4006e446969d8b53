import type { ServerEvents } from '#core/shared/events.ts';
import { call } from '#core/page/handlers.ts';
import { dismissToast, showToast } from '#core/page/toast.ts';

const told = new Map<string, string>();

/** Tells once, on whichever page the user is, that a CRM is not kept in step: else both books would drift apart unseen. */
export function showReach({ system, trouble }: ServerEvents['crm_reach']): void {
  const id = `crmReach-${system}`;
  if (trouble === told.get(system)) return;
  told.set(system, trouble);
  if (!trouble) return dismissToast(id);
  const toSettings = call('_handleCmdNavigation', { page: 'config', tab: 'integrations', sub: 'crm' });
  const title = `${system} is not kept in step`;
  showToast({ id, kind: 'error', title, msg: trouble, persistent: true, actionLabel: 'CRM settings', onclickJs: toSettings });
}
